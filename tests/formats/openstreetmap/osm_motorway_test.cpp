/*
 * Writes small street maps as OpenStreetMap text, imports them and measures the lanes of the
 * resulting network. Each case fills a fresh OsmText with nodes, given in metres east and north of
 * the middle, and ways over them; imported() turns it into a Network, and the helpers reduce that
 * to one figure to compare: the tightest bend of a lane, the side on which a lane appears, or the
 * width of a strip. Many cases are mirrored, reversed or drawn against the traffic, because the
 * result must depend on how people drive and not on how the way was drawn.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <glm/geometric.hpp>
#include <glm/vec2.hpp>

#include "formats/openstreetmap/osm_import.h"
#include "model/move_stations.h"
#include "model/plane.h"
#include "support/osm_text.h"
#include "topology/keep_joins.h"

namespace {

// A failed import is reported with its error text but does not stop the test, so callers then go
// on with whatever the map holds.
Network imported(const OsmText& file) {
    Network map;
    std::string error;
    EXPECT_TRUE(importOsm(map, file.save(), {}, &error)) << error;
    return map;
}

// The middle of the leftmost lane, every metre from west to east, along roads that run on from one another that way.
std::vector<glm::vec2> innerLane(const Network& map, const std::string& profile, bool eastward) {
    std::vector<glm::vec2> line;
    for (const Road& road : map.roads) {
        const Curve curve = map.roadCurve(road);
        // A road's direction is read from the first and last samples of its curve, so a road that
        // bends back on itself would be put under the wrong heading.
        if (road.profile.name != profile || (curve.samples.back().pos.x > curve.samples[0].pos.x) != eastward) continue;
        // Starting half a metre in keeps the shared end of two roads from being sampled twice.
        for (float s = 0.5f; s < curve.length; ++s) {
            const std::vector<float> edges = edgesAt(road.profile, s);
            // Lane i lies between edges i and i + 1. The profile must have a driving lane, or the
            // index runs past the edges.
            const auto lane = std::ranges::find(road.profile.lanes, LaneType::Driving, &Lane::type) - road.profile.lanes.begin();
            line.push_back(inPlan(curve.pointAt(s, (edges[lane] + edges[lane + 1]) / 2, 0)));
        }
    }
    // The roads come in the map's order, so sorting by x joins them into one line. This holds only
    // while the line never doubles back in x; a westbound lane comes out reversed, which leaves
    // its radii unchanged.
    std::ranges::sort(line, {}, &glm::vec2::x);
    return line;
}

// Of the circle through three places so many metres apart.
float tightestRadius(const std::vector<glm::vec2>& line) {
    // Counted in points, which innerLane sets a metre apart. A line of 16 points or fewer has no
    // full triple and yields infinity, which would pass any lower limit.
    constexpr size_t kApart = 8;
    float tightest = INFINITY;
    for (size_t i = kApart; i + kApart < line.size(); ++i) {
        const glm::vec2 a = line[i] - line[i - kApart], b = line[i + kApart] - line[i];
        // The cross product is twice the triangle's area, and the radius is the product of the
        // sides over four times the area, hence the 2 below. On a straight line the area is 0, and
        // the floor of 1e-6 gives a huge radius instead of a division by zero.
        const float area = std::abs(a.x * b.y - a.y * b.x);
        tightest = std::min(tightest, glm::length(a) * glm::length(b) * glm::length(a + b) / std::max(2 * area, 1e-6f));
    }
    return tightest;
}

// Its carriageways are drawn nearer to each other than they are wide, and have to part.
TEST(OsmMotorway, TrafficThatPassesAnExitDrivesStraightOn) {
    for (const char* road : {"motorway", "trunk"})
        for (const auto& [apart, beside] : {std::pair{5., 12.}, {8., 12.}, {12., 12.}, {8., 6.}}) {
            OsmText file;
            file.bounds(-900, -300, 900, 300);
            const OsmTags main = {{"highway", road}, {"oneway", "yes"}, {"lanes", "2"}};
            const OsmTags ramp = {{"highway", std::string(road) + "_link"}, {"oneway", "yes"}};
            for (const int side : {-1, 1}) {  // driven to the east south of the middle, and back
                // Turns a place seen by the driver into one on the map. With 5 m apart, at(-250,
                // 0) is 250 m west and 2.5 m south for side -1, and 250 m east and 2.5 m north for
                // side 1.
                const auto at = [&](double ahead, double right) { return file.node(-side * ahead, side * (apart / 2 + right)); };
                const int exit = at(-250, 0), entrance = at(250, 0);
                file.way({at(-900, 0), exit, entrance, at(900, 0)}, main);
                file.way({exit, at(-150, beside), at(-50, 60), at(0, 150)}, ramp);
                file.way({at(0, 150), at(50, 60), at(150, beside), entrance}, ramp);
            }
            const Network map = imported(file);
            // One exit and one entrance on each of the two carriageways.
            EXPECT_EQ(std::ranges::count(map.nodes, true, &Node::split), 4);
            for (const bool eastward : {false, true}) {
                const std::vector<glm::vec2> lane = innerLane(map, std::string("OSM ") + road, eastward);
                // The carriageway is 1800 m long with a point per metre. Without this check a
                // missing or short lane would pass the radius test below.
                EXPECT_GT(lane.size(), 1700u);
                EXPECT_GT(tightestRadius(lane), 100) << road << ", " << apart << " m apart, ramps " << beside << " m beside it";
            }
        }
}

TEST(OsmMotorway, AStraightRoadKeepsItsLineBesideALink) {
    for (const bool leaves : {true, false}) {
        OsmText file;
        file.bounds(-600, -300, 600, 300);
        const int junction = file.node(0, 0);
        file.way({file.node(-600, 0), junction, file.node(600, 0)}, {{"highway", "trunk"}, {"lanes", "2"}});
        // The first two stretches have the same slope, 14 in 99 and 42 in 297, so the link stays
        // within about 8 degrees of the road for 300 m before it turns away.
        std::vector<int> link{junction, file.node(99, -14), file.node(297, -42), file.node(350, -150)};
        if (!leaves) std::ranges::reverse(link);
        file.way(link, {{"highway", "trunk_link"}, {"oneway", "yes"}});
        const Network map = imported(file);
        for (const Road& road : map.roads) {
            if (road.profile.name != "OSM trunk") continue;
            // The trunk road is drawn due east, so any sideways shift towards the link shows up in
            // z.
            for (const CurveSample& sample : map.roadCurve(road).samples) EXPECT_NEAR(sample.pos.z, 0, 0.1f) << sample.pos.x;
        }
    }
}

// The side on which a lane of 1 m or more begins or ends, as its drivers see it: -1 left, 1 right; 0 where none does.
int sideOfNewLane(const Network& map) {
    for (const Road& road : map.roads) {
        const float length = map.roadCurve(road).length;
        for (const float s : {0.f, length})
            for (const int dir : {1, -1}) {
                std::vector<float> widths;
                for (int i = 0; i < laneCount(road.profile); ++i)
                    if (trafficLane(road.profile.lanes[i]) && road.profile.lanes[i].dir == dir)
                        widths.push_back(road.profile.laneWidthAt(i, s == 0 ? length : 0) - road.profile.laneWidthAt(i, s));
                // Lanes are stored from left to right along the road, so those driven against it
                // are turned round to put the driver's left first.
                if (dir < 0) std::ranges::reverse(widths);
                // A lone lane is leftmost and rightmost at once and could not tell a side, so two
                // are needed. A change in a middle lane is not looked at.
                if (widths.size() > 1 && std::abs(widths.front()) > 1) return -1;
                if (widths.size() > 1 && std::abs(widths.back()) > 1) return 1;
            }
    }
    return 0;
}

// Ways lie along the middle of the street, so nothing in them tells which lane is new.
TEST(OsmMotorway, ANewLaneLeadsToItsExitOrComesFromItsEntrance) {
    for (const bool entrance : {false, true})
        for (const bool drawnBack : {false, true})
            for (const double widens : {100., 300.})  // m from the ramp: the longer of two roads has the taper
                for (const int side : {-1, 1}) {      // of the ramp, +1 on the right
                    OsmText file;
                    file.bounds(-700, -300, 700, 300);
                    const int ahead = entrance ? -1 : 1;
                    const auto at = [&](double along, double right) { return file.node(ahead * along, -side * right); };
                    const auto way = [&](std::vector<int> nodes, std::string highway, const char* lanes) {
                        // Traffic runs east in all four combinations. An entrance mirrors the
                        // places, so its nodes are listed against the traffic and get reversed;
                        // drawing back undoes or adds one reversal, which oneway=-1 makes up for.
                        if (entrance != drawnBack) std::ranges::reverse(nodes);
                        file.way(nodes, {{"highway", highway}, {"oneway", drawnBack ? "-1" : "yes"}, {"lanes", lanes}});
                    };
                    // At 100 m the two-lane road before the joint is 400 m long and the three-lane
                    // one 100 m; at 300 m they are 200 m and 300 m, so the taper falls on the
                    // other road.
                    const int joint = at(-widens, 0), ramp = at(0, 0);
                    way({at(-500, 0), joint}, "motorway", "2");
                    way({joint, ramp}, "motorway", "3");
                    way({ramp, at(600, 0)}, "motorway", "2");
                    way({ramp, at(200, 20), at(400, 120)}, "motorway_link", "1");
                    const Network map = imported(file);
                    EXPECT_EQ(sideOfNewLane(map), side) << entrance << drawnBack << ' ' << widens;
                    for (const float by : {-15.f, 15.f}) {
                        Network edited = map;
                        for (Node& node : edited.nodes)
                            if (!node.split && map.degree(node.id) == 2) node.pos.x += by;
                        keepPlaces(edited, map);
                        keepJoins(edited);
                        EXPECT_EQ(sideOfNewLane(edited), side) << "moved by " << by;
                    }
                }
}

// Beside the centre line, for those who turn across the traffic. Where nobody can, it is one for those who turn off at the kerb.
TEST(OsmMotorway, ATurnLaneOpensWhereItsTurnIs) {
    const struct {
        std::vector<double> streets;  // m to the north
        bool drivesLeft;
        int side;
    } cases[] = {{{150, -150}, false, -1}, {{150}, false, -1}, {{-150}, false, 1},
                 {{150, -150}, true, 1},   {{150}, true, -1},  {{-150}, true, 1}};
    for (const auto& c : cases)
        for (const bool narrowBack : {false, true})
            for (const bool wideBack : {false, true})
                for (const double widens : {60., 160.}) {
                    OsmText file;
                    file.bounds(-300, -200, 300, 200);
                    const auto way = [&](std::vector<int> nodes, bool back, OsmTags tags) {
                        if (back) std::ranges::reverse(nodes);
                        tags["highway"] = "primary";
                        file.way(nodes, tags);
                    };
                    const int joint = file.node(-widens, 0), crossing = file.node(0, 0);
                    way({file.node(-250, 0), joint}, narrowBack, {{"lanes", "2"}});
                    // Reversing the way swaps forward and backward, so the two lanes still lead
                    // east to the crossing.
                    way({joint, crossing}, wideBack,
                        {{"lanes:forward", wideBack ? "1" : "2"}, {"lanes:backward", wideBack ? "2" : "1"}});
                    way({crossing, file.node(250, 0)}, false, {{"lanes", "2"}});
                    for (const double north : c.streets) way({crossing, file.node(0, north)}, false, {});
                    for (const int x : {200, 250}) {  // their traffic tells which side it keeps to
                        // Listed clockwise, as traffic that keeps left goes round; for traffic
                        // that keeps right the ring is reversed.
                        std::vector<int> ring{file.node(x, 100), file.node(x + 15, 115), file.node(x + 30, 100),
                                              file.node(x + 15, 85)};
                        ring.push_back(ring.front());
                        way(ring, !c.drivesLeft, {{"junction", "roundabout"}});
                    }
                    EXPECT_EQ(sideOfNewLane(imported(file)), c.side) << c.streets.size() << " streets, " << c.streets[0] << ' '
                                                                     << c.drivesLeft << narrowBack << wideBack << widens;
                }
}

// How far the inner shoulder's edge lies from the lane beside it, at most.
float widestInnerShoulder(const Network& map, const Road& road) {
    float widest = 0;
    const float length = map.roadCurve(road).length;
    for (float s = 0; s < length; ++s) {
        const std::vector<float> edges = edgesAt(road.profile, s);
        // Measures the first strip of the profile whatever its type, which is the inner shoulder
        // only where the profile starts with one.
        widest = std::max(widest, std::abs(edges[1] - edges[0]));
    }
    return widest;
}

TEST(OsmMotorway, NothingPartsTheLanesOfACarriageway) {
    // Four lanes match the two each way beyond the divide, while two are fewer than the halves
    // have, so the lane count changes there.
    for (const char* lanes : {"2", "4"})
        for (const bool drawnBack : {false, true}) {
            OsmText file;
            file.bounds(-500, -200, 600, 200);
            const int divides = file.node(0, 0);
            std::vector<int> street{file.node(-400, 0), divides};
            if (drawnBack) std::ranges::reverse(street);
            file.way(street, {{"highway", "trunk"}, {"lanes", lanes}});
            const OsmTags half = {{"highway", "trunk"}, {"oneway", "yes"}, {"lanes", "2"}};
            file.way({divides, file.node(100, -6), file.node(500, -10)}, half);
            file.way({file.node(500, 10), file.node(100, 6), divides}, half);
            const Network map = imported(file);
            for (const Road& road : map.roads) {
                const bool oneWay = std::ranges::none_of(road.profile.lanes, [](const Lane& lane) { return lane.dir < 0; });
                const auto medians = std::ranges::count(road.profile.lanes, LaneType::Median, &Lane::type);
                // Only the undivided street, with lanes both ways, has a median; in a one-way half
                // it would separate lanes that run together.
                EXPECT_EQ(medians, oneWay ? 0 : 1) << lanes << " lanes, " << drawnBack;
                EXPECT_LT(widestInnerShoulder(map, road), 1.01f) << lanes << " lanes, " << drawnBack;
            }
        }
}

}  // namespace
