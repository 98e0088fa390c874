#include "formats/opendrive/odr_export.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <filesystem>
#include <functional>
#include <glm/trigonometric.hpp>

#include "drive/drive_world.h"
#include "services/files.h"
#include "support/geometry_checks.h"
#include "support/maps.h"
#include "support/odr_document.h"
#include "support/odr_gaps.h"
#include "support/random_edits.h"
#include "topology/lane_operations.h"

namespace {

namespace fs = std::filesystem;

struct Exported {
    GeoCache cache;
    OdrStats stats;
    std::string text;
    OdrMap file;
    size_t connections = 0, signals = 0;

    explicit Exported(const Network& map, const OdrOptions& options = {}) : cache(builtFrom(map)) {
        const std::string path = (fs::temp_directory_path() / "korvantis_opendrive_test.xodr").string();
        std::string error;
        EXPECT_TRUE(exportOpenDrive(map, cache, path, &error, &stats, options)) << error;
        readFile(path, text);
        EXPECT_TRUE(readOpenDrive(path, file, error)) << error;
        fs::remove(path);
        for (const auto& [id, junction] : file.junctions) connections += junction.connections.size();
        for (const auto& [id, road] : file.roads) signals += road.signals.size();
    }

    const OdrRoad& road(uint32_t mapRoad) const { return file.roads.at(std::to_string(stats.roadRefs.at(mapRoad).id)); }
    bool has(const std::string& part) const { return text.find(part) != text.npos; }
};

// Streets over hills, their outer lanes tapering right up to the junction, some of them banked.
Network hillyMap() {
    Network map = crossingMap(4);
    for (size_t i = 0; i < map.roads.size(); ++i) {
        Road& road = map.roads[i];
        map.node(road.a)->pos.y = 4.0f * i;
        road.ctrl = {map.node(road.a)->pos * 0.5f + glm::vec3(10, 3, 15)};
        if (i % 2) {
            road.bankMode = Road::Bank::Fixed;
            road.bank = 6;
        }
        const int lanes = int(road.profile.lanes.size());
        road.profile.addRamp(lanes, lanes, 80, 25, 0, 2, TaperShape::Smooth);
    }
    return map;
}

// A street goes on over a dip, and another one leaves it there at a sharp angle.
Network forkMap() {
    Network map = crossingMap(2);
    map.addRoad(map.nodes.front().id, map.addNode({100, 0, 30}), builtinProfiles().front());
    for (Node& node : map.nodes) node.pos.y = 0.06f * std::abs(node.pos.x);
    return map;
}

// With as different slopes as towns on hills have.
Network sloped(Network map) {
    for (size_t i = 0; i < map.nodes.size(); ++i) map.nodes[i].pos.y = 2.5f * (i % 5);
    return map;
}

// How many places that wheels take along a road lie over 5 cm over or under the ground.
struct Wheels {
    int places = 0, off = 0;

    void follow(const OdrRoad& road, const World& world) {
        for (const OdrLane& lane : road.sections[0].lanes)
            for (double s = 0.1; s < road.length && lane.id; s += 0.5)
                for (const double aside : {-0.8, 0.8}) {
                    const glm::dvec3 at = road.point(s, road.laneMiddle(road.sections[0], lane.id, s) + aside, 0);
                    const auto surface = world.surface({at.x, -at.y}, float(at.z));
                    ++places;
                    off += !surface || std::abs(surface->height - at.z) > 0.05;
                }
    }
};

// Two lanes each way at a ring of four.
Network wideRingMap() {
    Network map = roundaboutMap(4);
    for (Road& road : map.roads) road.profile = lanesProfile({-1, -1, 1, 1});
    map.nodes.front().islandRadius = 20;
    map.nodes.front().roundaboutRadius = 42;
    return map;
}

// One road in a bend of 600 m radius, where the curve's chords are longest and lie farthest off the bend.
Network bendMap() {
    Network map;
    const auto onArc = [](float degrees) {
        const float a = glm::radians(degrees);
        return glm::vec3(600 * std::sin(a), 0.05f * 600 * a, 600 * (1 - std::cos(a)));
    };
    const uint32_t a = map.addNode(onArc(0)), b = map.addNode(onArc(60));
    const uint32_t road = map.addRoad(a, b, builtinProfiles().front());
    for (int degrees = 5; degrees < 60; degrees += 5) map.road(road)->ctrl.push_back(onArc(float(degrees)));
    return map;
}

}  // namespace

TEST(OpenDrive, LanesMeetWhereRoadsDo) {
    const struct {
        const char* name;
        Network map;
    } cases[] = {{"crossing", crossingMap(5)}, {"roundabout", roundaboutMap(4)},
                 {"split", splitMap()},        {"hills", hillyMap()},
                 {"city", cityMap(3)},         {"bend", bendMap()},
                 {"wide ring", wideRingMap()}};
    for (const auto& each : cases)
        for (const bool left : {false, true}) {
            const Exported out(left ? mirrored(each.map) : each.map);
            const OdrGap gap = worstGap(out.file);
            EXPECT_LT(gap.plan, 0.05) << each.name << left << ": roads " << gap.road << " and " << gap.next;
            EXPECT_LT(gap.height, 0.05) << each.name << left;
            EXPECT_LT(gap.angle, 1) << each.name << left << ": road " << gap.turned;
        }
}

TEST(OpenDrive, CarsStandOnTheRoadInsideJunctions) {
    const struct {
        const char* name;
        Network map;
    } cases[] = {{"crossing", sloped(crossingMap(4))}, {"hills", hillyMap()},           {"roundabout", sloped(roundaboutMap(4))},
                 {"split", sloped(splitMap())},        {"streets", sloped(cityMap(3))}, {"fork", forkMap()}};
    for (const auto& each : cases)
        for (const bool left : {false, true}) {
            const Network map = left ? mirrored(each.map) : each.map;
            const Exported out(map);
            const World world(map, out.cache);
            Wheels wheels;
            for (const auto& [id, road] : out.file.roads)
                if (!road.junction.empty()) wheels.follow(road, world);
            EXPECT_GT(wheels.places, 40);
            EXPECT_LE(wheels.off, wheels.places / 200) << each.name << left << ": of " << wheels.places << " places";
        }
}

TEST(OpenDrive, LightsStandWhereTheMapShowsThem) {
    Network street = crossingMap(4), parking = street;
    for (Road& road : parking.roads) {
        road.profile = lanesProfile({-1, -1, 1, 1});
        road.profile.lanes.front().type = road.profile.lanes.back().type = LaneType::Parking;
    }
    for (Network& drawn : {std::ref(street), std::ref(parking)})
        for (const bool left : {false, true}) {
            drawn.nodes.front().control = JunctionControl::Signals;
            drawn.reverseRoad(drawn.roads[1].id);
            const Exported out(left ? mirrored(drawn) : drawn);
            const std::vector<Instance>& lights = out.cache.nodes.at(drawn.nodes.front().id).mesh.instances;
            ASSERT_EQ(lights.size(), 4);
            for (const auto& [id, road] : out.file.roads)
                for (const OdrSignal& signal : road.signals) {
                    const glm::dvec3 at = road.point(signal.s, signal.t, 0);
                    const auto isThere = [&](const Instance& light) {
                        return std::hypot(light.transform[3].x - at.x, light.transform[3].z + at.y) < 0.01;
                    };
                    EXPECT_EQ(std::ranges::count_if(lights, isThere), signal.type == "1000001") << "road " << id;
                }
        }
}

TEST(OpenDrive, CrossesTheLanesOfAWideRoundaboutSlowly) {
    Network map = roundaboutMap(4);
    Node& node = map.nodes.front();
    node.islandRadius = 20;
    node.roundaboutRadius = 42;
    const Exported out(map);
    const NodeGeo& ring = out.cache.nodes.at(node.id);
    ASSERT_GE(ring.ringLanes, 4);
    for (const auto& [id, road] : out.file.roads) {
        if (road.name != "connection") continue;
        EXPECT_GT(road.length, ring.ringRadius - ring.islandRadius) << "road " << id;
    }
}

// Many lanes side by side that turn off a small ring at once.
TEST(OpenDrive, NoLaneRunsBackwardsOffARing) {
    Network map = roundaboutMap(5);
    for (Road& road : map.roads) road.profile = lanesProfile({-1, -1, -1, -1, 1, 1, 1});
    Node& node = map.nodes.front();
    node.islandRadius = 2;
    node.roundaboutRadius = 24;
    const Exported out(map);
    for (const auto& [id, road] : out.file.roads)
        for (const OdrLane& lane : road.sections[0].lanes) {
            if (lane.id == 0 || road.junction.empty()) continue;
            double backwards = 0;
            for (double s = 0.1; s <= road.length; s += 0.1) {
                const OdrPose a = laneCentre(road, lane.id, s - 0.1), b = laneCentre(road, lane.id, s);
                const double along = (b.x - a.x) * std::cos(road.line(s).hdg) + (b.y - a.y) * std::sin(road.line(s).hdg);
                backwards -= std::min(along, 0.0);
            }
            EXPECT_LT(backwards, 0.2) << "road " << id << ", lane " << lane.id;
        }
}

// CARLA takes a link to a junction for one to a road when a road has that number.
TEST(OpenDrive, NoJunctionHasTheNumberOfARoad) {
    for (const Network& map : {cityMap(3), roundaboutMap(), splitMap()}) {
        const Exported out(map);
        EXPECT_FALSE(out.file.junctions.empty());
        for (const auto& [id, junction] : out.file.junctions) EXPECT_FALSE(out.file.roads.count(id)) << id;
    }
}

// Also where the roundabout covers most of the road.
TEST(OpenDrive, RoadsBeginOutsideAWideRoundabout) {
    Network map = roundaboutMap();
    map.nodes[0].roundaboutRadius = 60;
    map.nodes[0].islandRadius = 50;
    for (Road& road : map.roads) std::swap(road.a, road.b);
    const GeoCache geo = geometryOf(map);
    OdrStats stats;
    openDriveText(map, geo, stats);
    for (const Road& road : map.roads) {
        ASSERT_GT(geo.road(road.id)->trimStart, 60);
        EXPECT_NEAR(geo.road(road.id)->trimStart, stats.roadRefs.at(road.id).s0, 1e-3);
    }
}

// Traffic would have to turn round on its way onto the ring.
TEST(OpenDrive, NoRoadRunsIntoARoundaboutNearTheNextJunction) {
    Network map = roundaboutMap();
    map.nodes[0].roundaboutRadius = 25;
    const uint32_t crossing = map.addNode({0, 0, 36});
    map.roads[0].a = crossing;
    for (const float x : {-100.f, 100.f}) map.addRoad(crossing, map.addNode({x, 0, 36}), map.roads[0].profile);
    for (const bool turned : {false, true}) {
        if (turned) map.reverseRoad(map.roads[0].id);
        const Exported out(map);
        const OdrRoad& street = out.road(map.roads[0].id);
        const OdrPose end = street.line(turned ? 0 : street.length);
        EXPECT_GT(std::hypot(end.x, end.y), 25) << turned;
        EXPECT_LT(worstGap(out.file).plan, 0.05) << turned;
    }
}

// As after an import, where a street was drawn twice.
TEST(OpenDrive, LanesMeetWhereRoadsLieOnTopOfEachOther) {
    for (const float aside : {0.f, 0.2f}) {
        Network map;
        const uint32_t node = map.addNode({0, 0, 0});
        for (const float z : {0.f, aside}) map.addRoad(node, map.addNode({100, 0, z}), lanesProfile({-1, 1}));
        EXPECT_LT(worstGap(Exported(map).file).plan, 0.05) << aside;
        map.reverseRoad(map.roads[1].id);
        EXPECT_LT(worstGap(Exported(map).file).plan, 0.05) << aside;
    }
}

// The roundabout covers all but a few centimetres of them.
TEST(OpenDrive, HasTheShortEntriesOfRoundabouts) {
    for (const bool turned : {false, true}) {
        Network map = roundaboutMap(3);
        const uint32_t fork = map.addNode({-20, 0, 0}), trunk = map.roads[0].id;
        map.road(trunk)->b = fork;
        map.node(fork)->split = true;
        map.node(fork)->trunk = trunk;
        for (const int dir : {1, -1}) {
            const uint32_t branch = map.addRoad(fork, map.nodes[0].id, lanesProfile({dir}));
            map.road(branch)->offA = 1.75f * dir;
            map.road(branch)->ctrl = {{-10, 0, 6 * dir}};
            if (turned) map.reverseRoad(branch);
        }
        for (const bool left : {false, true}) {
            const Exported out(left ? mirrored(map) : map);
            EXPECT_EQ(out.stats.roadRefs.size(), map.roads.size()) << turned << left;
            EXPECT_LT(worstGap(out.file).plan, 0.05) << turned << left;
        }
    }
}

// A shoulder that begins just where the roads inside the junction end.
TEST(OpenDrive, NoLaneHasLessThanNoWidth) {
    Network map = splitMap();
    Profile& profile = map.roads[1].profile;
    profile = lanesProfile({1, 1});
    profile.lanes[1].type = LaneType::Shoulder;
    profile.addRamp(2, 2, 5.6f, 20, -profile.lanes[1].width, 0, TaperShape::Straight);
    const Exported out(map);
    for (const auto& [id, road] : out.file.roads)
        for (const OdrLane& lane : road.sections[0].lanes)
            for (double s = 0; s <= road.length; s += 0.25)
                EXPECT_GE(valueAt(lane.widths, s), -1e-6) << "road " << id << ", lane " << lane.id << " at " << s;
}

// Readers refuse a junction without connections.
TEST(OpenDrive, WritesNoJunctionWithoutTraffic) {
    Network map = splitMap();
    for (Road& road : map.roads)
        for (Lane& lane : road.profile.lanes) lane.type = LaneType::Sidewalk, lane.dir = 0;
    const Exported out(map);
    EXPECT_TRUE(out.file.junctions.empty());
    EXPECT_EQ(out.file.roads.size(), 3u);
    for (const auto& [id, road] : out.file.roads) EXPECT_TRUE(road.pred.type.empty() && road.succ.type.empty());
}

TEST(OpenDrive, ReferenceLinesFollowTheMap) {
    for (const Network& map : {hillyMap(), bendMap()}) {
        const Exported out(map);
        EXPECT_LE(out.stats.maxDeviation, 0.02);
        for (const Road& road : map.roads) {
            const OdrRoad& written = out.road(road.id);
            const Curve& curve = out.cache.road(road.id)->curve;
            for (double s = 0; s <= written.length; s += 0.5) {
                const OdrPose p = written.line(s);
                float away;
                const float station = curve.closest({p.x, p.z, -p.y}, &away);
                EXPECT_LT(away, 0.021) << "road " << road.id << " at " << s;
                EXPECT_NEAR(curve.at(station).pos.y, p.z, 0.03) << "road " << road.id << " at " << s;
            }
        }
    }
}

// Only the steep parts of a road are longer than on a plan.
TEST(OpenDrive, StationsKeepTheirPlaceOnHills) {
    Network map;
    const uint32_t road = map.addRoad(map.addNode({0, 0, 0}), map.addNode({600, 0, 0}), builtinProfiles().front());
    map.road(road)->ctrl = {{100, 0, 0}, {200, 25, 0}, {300, 0, 0}, {450, 0, 0}};
    const Exported out(map);
    const OdrStats::RoadRef& ref = out.stats.roadRefs.at(road);
    const Curve& curve = out.cache.road(road)->curve;
    for (float station = 0; station <= curve.length; station += 10) {
        const OdrPose there = out.road(road).line(ref.sOf(station));
        EXPECT_NEAR(curve.at(station).pos.x, there.x, 0.1) << station;
    }
    EXPECT_GT(std::abs(ref.length * 300 / curve.length - ref.sOf(300)), 1);  // which it would be if all of it were
}

TEST(OpenDrive, LeftHandTrafficIsTheMirrorImage) {
    for (const Network& map : {crossingMap(4), roundaboutMap(4), splitMap(), cityMap(3)}) {
        const Exported right(map), left(mirrored(map));
        EXPECT_EQ(right.file.roads.size(), left.file.roads.size());
        EXPECT_EQ(right.file.junctions.size(), left.file.junctions.size());
        EXPECT_EQ(right.connections, left.connections);
        EXPECT_EQ(right.signals, left.signals);
        double lengthLeft = 0, lengthRight = 0;
        for (const auto& [id, road] : left.file.roads) {
            const OdrRoad& other = right.file.roads.at(id);
            EXPECT_TRUE(road.leftHand && !other.leftHand) << "road " << id;
            lengthLeft += road.length;
            lengthRight += other.length;
        }
        EXPECT_NEAR(lengthLeft, lengthRight, 0.01);
    }
}

TEST(OpenDrive, SaysWhereOnEarthItLies) {
    Network map = crossingMap(3);
    map.geoOrigin.lat = 43.73;
    map.geoOrigin.lon = 7.42;
    EXPECT_FALSE(Exported(map).has("geoReference"));

    map.geoOrigin.set = true;
    EXPECT_TRUE(Exported(map).has("+lon_0=7.420000000 +k=1 "));
    EXPECT_FALSE(Exported(map).has("<offset"));

    using Crs = GeoOrigin::Crs;
    // The offsets are what PROJ makes of the origin with the projection written.
    const struct {
        Crs crs;
        double scale, north;
        const char* projection;
        const char* offset;
    } cases[] = {
        {Crs::Local, 0.9996, 90, "+k=1.00040016006 ", "x=\"0.0000\" y=\"0.0000\" z=\"0.0000\" hdg=\"-1.570796327\""},
        {Crs::Utm, 1, 0, "+proj=utm +zone=32 +datum", "x=\"372751.1228\" y=\"4843098.2362\""},
        {Crs::Utm, 2, 0, "+proj=tmerc +lat_0=0 +lon_0=9 +k=0.4998 +x_0=250000 +y_0=0 ", "x=\"186375.5614\" y=\"2421549.1181\""},
        {Crs::WebMercator, 2, 0, "+b=6378137 +lon_0=0 +x_0=0 +y_0=0 +k=0.5 ", "x=\"412995.3108\" y=\"2711876.8458\""},
    };
    for (const auto& each : cases) {
        map.geoOrigin.crs = each.crs;
        map.geoOrigin.scale = each.scale;
        map.geoOrigin.north = each.north;
        const Exported out(map);
        EXPECT_TRUE(out.has(each.projection) && out.has(each.offset)) << out.text.substr(0, 900);
    }
}

TEST(OpenDrive, HasAHeaderForEveryRevision) {
    for (const auto& [asked, written] : {std::pair{5, 6}, {6, 6}, {7, 7}, {8, 8}, {11, 8}})
        EXPECT_TRUE(Exported(crossingMap(3), {asked, ""}).has("revMinor=\"" + std::to_string(written) + "\""));

    Network map = crossingMap(3);
    map.attribution = "A & B <c> --- \x01http://d-";
    EXPECT_TRUE(Exported(map).has("<!-- A &amp; B &lt;c&gt; - - - http://d-  -->"));

    Network tiny;
    tiny.addRoad(tiny.addNode({0, 0, 0}), tiny.addNode({0.08f, 0, 0}), lanesProfile({1}));
    const Exported empty(tiny);
    EXPECT_TRUE(empty.has("north=\"0\" south=\"0\" east=\"0\" west=\"0\""));
    EXPECT_TRUE(empty.file.roads.empty() && empty.stats.roadRefs.empty());
}

TEST(OpenDrive, TheBoundsHoldAllRoads) {
    Network street;
    street.addRoad(street.addNode({0, 0, 0}), street.addNode({300, 0, 0}), lanesProfile({1}));
    for (const Network& map : {street, roundaboutMap(3), bendMap()}) {
        const Exported out(map);
        const OdrDocument document(map);
        const pugi::xml_node header = document.all("//header").at(0);
        const auto bound = [&](const char* name) { return header.attribute(name).as_double(); };
        double east = -1e9;
        for (const auto& [id, road] : out.file.roads)
            for (double s = 0; s <= road.length; s += 0.5) {
                const OdrPose at = road.line(s);
                EXPECT_TRUE(at.x > bound("west") - 0.1 && at.x < bound("east") + 0.1) << "road " << id << " at " << s;
                EXPECT_TRUE(at.y > bound("south") - 0.1 && at.y < bound("north") + 0.1) << "road " << id << " at " << s;
                east = std::max(east, at.x);
            }
        EXPECT_NEAR(bound("east"), east, 0.5);
    }
}

TEST(OpenDrive, FailsWithOneSentence) {
    OdrStats stats;
    stats.roads = 7;
    std::string error;
    EXPECT_FALSE(exportOpenDrive({}, {}, "/no/such/folder/map.xodr", &error, &stats));
    EXPECT_EQ(error, "cannot write /no/such/folder/map.xodr");
    EXPECT_EQ(stats.roads, 7);
}

TEST(OpenDrive, PutsTheCentreBetweenTheDirections) {
    const struct {
        std::vector<int> dirs;
        const char* country;
        std::vector<int> ids;
        bool lht;
    } cases[] = {
        {{-1, 1}, "", {1, -1}, false}, {{-1, 1, 1, 1}, "", {1, -1, -2, -3}, false},
        {{1, 1}, "", {-1, -2}, false}, {{-1, -1}, "", {2, 1}, false},
        {{1, 1}, "GB", {2, 1}, true},  {{1, 1, -1}, "", {2, 1, -1}, true},  // the lanes themselves say that traffic keeps left
    };
    for (const auto& each : cases) {
        Network map;
        map.country = each.country;
        const uint32_t road = map.addRoad(map.addNode({0, 0, 0}), map.addNode({50, 0, 0}), lanesProfile(each.dirs));
        const Exported out(map);
        EXPECT_EQ(out.stats.roadRefs.at(road).laneIds, each.ids);
        EXPECT_EQ(out.road(road).leftHand, each.lht);
    }
}

// Two lanes of equal width where one is a two-way street and the other runs one way: no lane may lead into oncoming traffic.
TEST(OpenDrive, LeavesNoLaneAgainstTraffic) {
    Network map;
    const uint32_t west = map.addNode({0, 0, 0}), middle = map.addNode({80, 0, 0}), east = map.addNode({160, 0, 0});
    map.addRoad(west, middle, lanesProfile({-1, 1}));
    map.addRoad(middle, east, lanesProfile({1, 1}));
    const Exported out(map);
    EXPECT_EQ(out.file.junctions.size(), 1u);
    EXPECT_EQ(out.connections, 1u);
    EXPECT_LT(worstGap(out.file).plan, 0.05);
}

TEST(OpenDrive, ALaneThatEndsAtASplitDoesNotGoOnAsASidewalk) {
    Network map = splitMap();
    map.roads[0].profile.lanes[1].type = LaneType::Sidewalk;
    map.roads[0].profile.lanes[1].dir = 0;
    for (const bool left : {false, true}) EXPECT_EQ(Exported(left ? mirrored(map) : map).connections, 1u);
}

TEST(OpenDrive, TurnsVehiclesRoundInALoop) {
    Network map = crossingMap(3);
    const uint32_t road = map.roads[0].id;
    for (Lane& lane : map.roads[0].profile.lanes) lane.turns = kTurnU;
    const Exported out(map);
    const std::string id = out.road(road).id;
    int loops = 0;
    for (const auto& [number, each] : out.file.roads) {
        if (each.junction.empty() || each.pred.id != id || each.succ.id != id) continue;
        ++loops;
        EXPECT_GT(each.length, 3);
        EXPECT_GT(each.line(each.length / 2).x - each.line(0).x, 1);
    }
    EXPECT_EQ(loops, 1);
}

TEST(OpenDrive, WritesMarksFromTheCentreOutwards) {
    Profile profile = lanesProfile({-1, -1, 1, 1});
    profile.marks = {Marking::SolidWhite, Marking::SolidDashedWhite, Marking::DoubleYellow, Marking::SolidDashedWhite,
                     Marking::None};
    Network map;
    const uint32_t road = map.addRoad(map.addNode({0, 0, 0}), map.addNode({100, 0, 0}), profile);
    map.road(road)->profile.paintMark(4, 40, 70, Marking::SolidYellow);
    const Exported out(map);
    const auto lane = [&](const char* id) {
        const size_t start = out.text.find("<lane id=\"" + std::string(id) + "\"");
        return out.text.substr(start, out.text.find("</lane>", start) - start);
    };
    EXPECT_NE(lane("1").find("type=\"broken solid\""), std::string::npos);
    EXPECT_NE(lane("-1").find("type=\"solid broken\""), std::string::npos);
    EXPECT_NE(lane("-2").find("sOffset=\"40\" type=\"solid\" weight=\"standard\" color=\"yellow\""), std::string::npos);
    EXPECT_NE(lane("-2").find("sOffset=\"70\" type=\"none\""), std::string::npos);
}

TEST(OpenDrive, StaysWholeThroughRandomEdits) {
    for (uint32_t seed = 1; seed <= 20; ++seed) {
        Network map = seed % 2 ? cityMap(3) : splitMap();
        RandomEdits edits(map, seed);
        std::string last;
        for (int step = 0; step < 12; ++step) {
            last = edits.next().what;
            if (step % 3) continue;
            const Exported out(map);
            const OdrGap gap = worstGap(out.file);
            EXPECT_LT(gap.plan, 0.05) << "seed " << seed << ", " << last << ": roads " << gap.road << " and " << gap.next;
            EXPECT_LT(gap.angle, 1) << "seed " << seed << ", " << last << ": road " << gap.turned;
            EXPECT_LE(out.stats.maxDeviation, 0.02) << "seed " << seed << ", " << last;
        }
    }
}

// White dashes ran inside the centre line up to where a pocket opens.
TEST(OpenDrive, APocketHasItsLineWhereItIsOpen) {
    Network map;
    Profile profile = lanesProfile({-1, 1, 1});
    profile.marks = {Marking::None, Marking::DoubleWhite, Marking::DashedWhite, Marking::SolidWhite};
    collapseLanes(profile, 1, 1, 1, 50, 20, true);
    map.addRoad(map.addNode({0, 0, 0}), map.addNode({100, 0, 0}), profile);
    const OdrDocument document(map);
    EXPECT_EQ(document.values("//lane[@id='-1']/roadMark/@type"), (std::vector<std::string>{"none", "broken"}));
    EXPECT_EQ(document.values("//lane[@id='-2']/roadMark/@type"), std::vector<std::string>{"solid"});
    const float from = std::stof(document.values("//lane[@id='-1']/roadMark/@sOffset").back());
    EXPECT_GT(from, 50);
    EXPECT_LT(from, 60);
}
