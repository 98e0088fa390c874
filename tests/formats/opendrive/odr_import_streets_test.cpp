/*
 * Writes small OpenDRIVE files, imports them and checks the streets that come out. A test
 * describes its roads as RoadText, fileOf turns them into one text, OdrImported reads that, and
 * the checks look at roads, nodes, signs and curves of the resulting map; the last test fills an
 * OdrMap by hand and calls joinDirections itself. In the file y grows to the left of a road along
 * x, while the map has z = -y, so expected positions change their sign in between. Checks that
 * index map.roads count on the order of the file's roads, without the connecting ones and with
 * joined directions as one.
 */
#include "formats/opendrive/odr_import_streets.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <glm/geometric.hpp>
#include <numbers>

#include "support/odr_text.h"

// What programs write that make OpenDRIVE files from towns.

namespace {

// So many lanes of 3 m to each side of a line that lies `t` metres to the left of the road's.
std::string lanesAt(int t, int left, int right, const std::string& type = "driving") {
    const auto lane = [&](int id) {
        return "<lane id='" + std::to_string(id) + "' type='" + type + "'><width sOffset='0' a='3'/></lane>";
    };
    // The offset moves lane 0, and the other lanes are counted outwards from there: lanesAt(-20,
    // 1, 1) covers t from -23 to -17.
    std::string text = "<laneOffset s='0' a='" + std::to_string(t) + "'/><laneSection s='0'><left>";
    // Ids fall on this side and go on falling on the other, so that lanes are written from left to
    // right: lanesAt(0, 2, 1) gives 2, 1, 0, -1.
    for (int id = left; id > 0; --id) text += lane(id);
    text += "</left><center><lane id='0'/></center><right>";
    for (int id = 1; id <= right; ++id) text += lane(-id);
    return text + "</right></laneSection>";
}

// Inside the junction j, which begins at 100 m.
RoadText connecting(const char* id, const char* from, const char* to, const std::string& lanes) {
    const std::string link = linkTo("predecessor", "road", from) + linkTo("successor", "road", to);
    // Ends at x = 120, so roads that go on from the junction begin there. A connecting road that
    // lies further to the side says so by the offset in its lanes, as no y is set here.
    return {.id = id, .x = 100, .length = 20, .link = link, .junction = "j", .lanes = lanes};
}

RoadText fromLanelet(const char* id, double x, const char* junction, const char* from, const char* to) {
    // The second "end" contradicts the geometry on purpose: in the first test road 2 stops at x =
    // 120, where road 3 has its start. The importer has to find the end that really lies there.
    const std::string link = linkTo("predecessor", "road", from, "end") + linkTo("successor", "road", to, "end");
    return {.id = id, .x = x, .length = 20, .link = link, .junction = junction};
}

}  // namespace

// Files that come from lanelets leave out where roads begin, and say "end" of any end that a connecting road leads to.
TEST(OdrStreets, ConnectingRoadsTellWhichRoadsMeet) {
    // Along x, road 1 covers 0 to 100, 2 crosses j up to 120, 3 goes on to 220, 4 crosses k up to
    // 240, and 5 follows. Road 6 starts at 120 like road 3, but no link names it.
    const Network map = OdrImported(fileOf({{.id = "1", .link = linkTo("successor", "junction", "j")},
                                            fromLanelet("2", 100, "j", "1", "3"),
                                            {.id = "3", .x = 120},
                                            fromLanelet("4", 220, "k", "3", "5"),
                                            {.id = "5", .x = 240, .link = linkTo("predecessor", "road", "4", "end")},
                                            {.id = "6", .x = 120, .length = 50}}))
                            .map;
    // Roads 1, 3, 5 and 6 remain, in this order. The connecting roads 2 and 4 turn into the nodes
    // between them.
    ASSERT_EQ(4u, map.roads.size());
    EXPECT_EQ(map.roads[0].b, map.roads[1].a);
    EXPECT_EQ(map.roads[1].b, map.roads[2].a);
    EXPECT_EQ(1, map.degree(map.roads[3].a)) << "it only touches the others";
}

// They also put a street into the junction where it begins.
TEST(OdrStreets, AStreetBetweenJunctionsLiesInNone) {
    // Road 2 claims to be part of j but runs for 200 m, from 100 to 300, where the connecting road
    // 3 of junction k takes over. It has to survive as a street although its junction attribute
    // looks like that of a connecting road.
    const Network map =
        OdrImported(fileOf({{.id = "1", .link = linkTo("successor", "junction", "j")},
                            {.id = "2", .x = 100, .length = 200, .link = linkTo("predecessor", "road", "1"), .junction = "j"},
                            fromLanelet("3", 300, "k", "2", "4"),
                            {.id = "4", .x = 320}}))
            .map;
    ASSERT_EQ(3u, map.roads.size());
    EXPECT_EQ(map.roads[0].b, map.roads[1].a);
    EXPECT_EQ(map.roads[1].b, map.roads[2].a);
}

// Where several roads lead on from one junction into the next, these can name one of them at most.
TEST(OdrStreets, AConnectingRoadIsNoStreet) {
    // Road 3 is reached by both 2 and 5, but a road has room for one predecessor. So the file
    // either leaves it out or names road 2 alone, and both ways of writing are tried.
    const std::string in = linkTo("predecessor", "junction", "k"), on = linkTo("successor", "road", "4", "start");
    for (const bool namesOne : {false, true}) {
        const std::string link = namesOne ? linkTo("predecessor", "road", "2", "end") + on : on;
        // Road 3 fills k from 120 to 140 m. When it names road 2, road 4 has no link at all, and
        // the connection to it is told by road 3 alone.
        const Network map = OdrImported(fileOf({{.id = "1", .link = linkTo("successor", "junction", "j")},
                                                fromLanelet("2", 100, "j", "1", "3"),
                                                fromLanelet("5", 100, "j", "1", "3"),
                                                {.id = "3", .x = 120, .length = 20, .link = link, .junction = "k"},
                                                {.id = "4", .x = 140, .link = namesOne ? "" : in}}))
                                .map;
        // Just roads 1 and 4 are left, and they share a node: both junctions have become one, with
        // no 20 m street between them.
        ASSERT_EQ(2u, map.roads.size()) << namesOne;
        EXPECT_EQ(map.roads[0].b, map.roads[1].a);
    }
}

// Files that come from towns part one-way streets by junctions of a few centimetres, and count their lanes from the left edge.
TEST(OdrStreets, AStreetGoesStraightOnThroughATinyJunction) {
    // One lane of 10 m to the right of the line puts the middle of the street 5 m beside that
    // line. Any disagreement about this between the roads would have to be made up for within the
    // 0.2 m of the junction, and show as a sharp swerve.
    const std::string lanes =
        "<laneSection s='0'><right><lane id='-1' type='driving'><width sOffset='0' a='10'/></lane></right></laneSection>";
    const Network map =
        OdrImported(fileOf({{.id = "1", .link = linkTo("successor", "junction", "j"), .lanes = lanes},
                            {.id = "2", .x = 100, .length = 0.2, .junction = "j", .lanes = lanes},
                            {.id = "3", .x = 100.2, .link = linkTo("predecessor", "junction", "j"), .lanes = lanes}}))
            .map;
    ASSERT_EQ(2u, map.roads.size());
    // 0.99 is the cosine of about 8 degrees, the most that a sample may turn away from the x axis.
    for (const Road& road : map.roads)
        for (const CurveSample& sample : map.roadCurve(road).samples)
            EXPECT_GT(sample.dir.x, 0.99f) << "road " << road.id << " at " << sample.s;
}

// What comes from the side swerves to the motorway, not the motorway to it.
TEST(OdrStreets, WideRoadsGoStraightOnThroughAJunction) {
    const std::string out = linkTo("successor", "junction", "j"), in = linkTo("predecessor", "junction", "j");
    // Roads 1 and 2 are 24 m wide and in line with each other. Road 3 is 6 m wide and lies 20 m to
    // the right, at z = 20 in the map. Connecting road 5 runs half way between, at 10 m.
    const Network map = OdrImported(fileOf({{.id = "1", .link = out, .lanes = lanesAt(0, 4, 4)},
                                            {.id = "2", .x = 120, .link = in, .lanes = lanesAt(0, 4, 4)},
                                            {.id = "3", .x = 120, .link = in, .lanes = lanesAt(-20, 1, 1)},
                                            connecting("4", "1", "2", lanesAt(0, 4, 4)),
                                            connecting("5", "1", "3", lanesAt(-10, 1, 1)),
                                            connecting("6", "2", "3", lanesAt(-20, 1, 0))}))
                            .map;
    ASSERT_EQ(3u, map.roads.size());
    // The node must stay on the line of the wide roads. The plain mean of the three road ends
    // would lie at z = 20 / 3, nearly 7 m off.
    EXPECT_NEAR(0, map.node(map.roads[0].b)->pos.z, 1);
}

// A shoulder that leads round from one carriageway to the other makes no crossing of it.
TEST(OdrStreets, ADividedRoadPartsWithoutACrossing) {
    const std::string out = linkTo("successor", "junction", "j"), in = linkTo("predecessor", "junction", "j");
    // Road 2 has the two left lanes of road 1 and road 3 the two right ones. Road 6 joins the
    // carriageways to each other, but with nothing except a shoulder, so it must not count as a
    // way for traffic between them.
    const Network map = OdrImported(fileOf({{.id = "1", .link = out, .lanes = lanesAt(0, 2, 2)},
                                            {.id = "2", .x = 120, .link = in, .lanes = lanesAt(0, 2, 0)},
                                            {.id = "3", .x = 120, .link = in, .lanes = lanesAt(0, 0, 2)},
                                            connecting("4", "1", "2", lanesAt(0, 2, 0)),
                                            connecting("5", "1", "3", lanesAt(0, 0, 2)),
                                            connecting("6", "2", "3", lanesAt(0, 0, 1, "shoulder"))}))
                            .map;
    // Counts the nodes whose split flag is set. The place where the road parts has to be one of
    // them, and the outer ends of the three roads must not.
    EXPECT_EQ(1, std::ranges::count(map.nodes, true, &Node::split));
}

// Where the middle of a junction lies beside a short road, that turns to it instead of starting again before its own start.
TEST(OdrStreets, NoShortRoadTurnsBackToAJunctionBesideIt) {
    // The ends at the junction are (112, 0), (100, -10) and (108, -10). Their middle has an x
    // between 100 and 112, which is beside road 1 and not ahead of it.
    const Network map =
        OdrImported(fileOf({{.id = "1", .x = 100, .length = 12, .link = linkTo("successor", "junction", "j")},
                            {.id = "2", .link = linkTo("successor", "junction", "j"), .line = linePiece(0, 0, -10, 0, 100)},
                            {.id = "3", .length = 8, .junction = "j", .line = linePiece(0, 100, -10, 0, 8)},
                            {.id = "4", .link = linkTo("predecessor", "junction", "j"), .line = linePiece(0, 108, -10, 0, 100)}}))
            .map;
    ASSERT_EQ(3u, map.roads.size());
    // Zero would mean square across. The small negative limit lets the road turn about 6 degrees
    // further than that, but not run back along x.
    for (const CurveSample& sample : map.roadCurve(map.roads[0]).samples) EXPECT_GT(sample.dir.x, -0.1f) << sample.s;
}

TEST(OdrStreets, TwoRoadsMeetHalfWayRoundTheirBend) {
    // Road 1 ends at (100, 0) heading along x, and road 3 starts at (110, -10) heading towards
    // negative y. A quarter circle of radius 10 around (100, -10) fits both.
    const Network map = OdrImported(fileOf({{.id = "1", .link = linkTo("successor", "junction", "j")},
                                            {.id = "2", .x = 100, .length = 10, .junction = "j"},
                                            {.id = "3",
                                             .link = linkTo("predecessor", "junction", "j"),
                                             .line = linePiece(0, 110, -10, -std::numbers::pi / 2, 100)}}))
                            .map;
    // Half way round that circle is x = 100 + 10 sin 45° = 107.07 and y = -10 + 10 cos 45° =
    // -2.93, so z is close to 3. The corner at (110, 0) would be more than 4 m away.
    EXPECT_LT(glm::distance(glm::vec3(107, 0, 3), map.node(map.roads[0].b)->pos), 0.5f);
}

TEST(OdrStreets, ABendThatGoesOnThroughAJunctionStaysInPlace) {
    constexpr double kRadius = 20, kEnd = 0.8, kOn = 1;  // m; rad, where the road ends and the next one begins
    // Gives the point on the circle after a turn in radians. The circle leaves the x axis at x =
    // 80 and bends to the left around (80, 20).
    const auto along = [&](double turn) { return std::pair(80 + kRadius * std::sin(turn), kRadius * (1 - std::cos(turn))); };
    const auto [x, y] = along(kOn);
    std::string arc = linePiece(80, 80, 0, 0, kRadius * kEnd);
    // linePiece writes a straight piece, which is changed to an arc here. The curvature is 1 /
    // kRadius and has to change with it; the 7 is the length of "<line/>".
    arc.replace(arc.find("<line/>"), 7, "<arc curvature='0.05'/>");
    // The arc goes on for 16 m in road 1, up to 0.8 rad. The junction takes the next 4 m, and road
    // 3 starts straight on from 1 rad.
    const Network map =
        OdrImported(fileOf({{.id = "1",
                             .length = 80 + kRadius * kEnd,
                             .link = linkTo("successor", "junction", "j"),
                             .line = linePiece(0, 0, 0, 0, 80) + arc},
                            {.id = "2", .x = along(kEnd).first, .length = 4, .junction = "j"},
                            {.id = "3", .link = linkTo("predecessor", "junction", "j"), .line = linePiece(0, x, y, kOn, 100)}}))
            .map;
    const Curve curve = map.roadCurve(map.roads[0]);
    // From 80 m on the road must keep its distance of 20 m from the centre of the arc. The loop
    // stops short of 96 m, where the road ended in the file.
    for (float s = 80; s < 95; ++s) EXPECT_NEAR(kRadius, glm::distance(glm::vec3(80, 0, -kRadius), curve.at(s).pos), 0.05) << s;
}

// Files that come from towns have a road for each direction of a street, and close service roads and paths to most vehicles.
TEST(OdrStreets, DirectionsOfAStreetBecomeOneRoad) {
    constexpr double kBack = std::numbers::pi;
    const auto laneOf = [](const char* type, const char* width) {
        return std::string("<laneSection s='0'><right><lane id='-1' type='") + type + "'><width sOffset='0' a='" + width +
               "'/></lane></right></laneSection>";
    };
    const auto through = [](const char* from, const char* to) {
        return linkTo("predecessor", "road", from, "end") + linkTo("successor", "road", to, "start");
    };
    const std::string toJ = linkTo("successor", "junction", "j"), fromJ = linkTo("predecessor", "junction", "j");
    const std::string street = laneOf("driving", "3");
    const struct {
        std::string lanes;
        LaneType type;
    } cases[] = {
        {street, LaneType::Driving}, {laneOf("restricted", "3"), LaneType::Driving}, {laneOf("restricted", "1"), LaneType::Bike}};
    for (const auto& c : cases) {
        // Roads 1 and 3 lead along x, with 5 between them from 100 to 110. Roads 4, 6 and 2 lead
        // back on the same line, but part at 98 instead of 100, so the two directions need not end
        // at exactly the same place.
        const OdrImported result(fileOf(
            {{.id = "1", .link = toJ, .lanes = street},
             {.id = "2", .length = 98, .link = fromJ, .lanes = street, .line = linePiece(0, 98, 0, kBack, 98)},
             {.id = "3", .x = 110, .link = fromJ, .lanes = c.lanes},
             {.id = "4", .link = toJ, .lanes = c.lanes, .line = linePiece(0, 210, 0, kBack, 100)},
             {.id = "5", .x = 100, .length = 10, .link = through("1", "3"), .junction = "j"},
             {.id = "6", .length = 12, .link = through("4", "2"), .junction = "j", .line = linePiece(0, 110, 0, kBack, 12)}}));
        ASSERT_EQ(2u, result.map.roads.size());
        EXPECT_EQ(0, result.stats.skipped);
        EXPECT_EQ(result.map.roads[0].b, result.map.roads[1].a);
        for (const Road& road : result.map.roads) {
            ASSERT_EQ(2u, road.profile.lanes.size());
            // Lanes stand from left to right, so the one that runs against the road comes first.
            // The first street keeps its driving lanes in each case; the second has the type of
            // the case.
            for (const int lane : {0, 1}) {
                EXPECT_EQ(&road == &result.map.roads[0] ? LaneType::Driving : c.type, road.profile.lanes[lane].type);
                EXPECT_EQ(lane ? 1 : -1, road.profile.lanes[lane].dir);
            }
            // Both directions share one line with their lanes on either side of it, so the middle
            // of the joined street has no reason to leave z = 0.
            for (const CurveSample& sample : result.map.roadCurve(road).samples) EXPECT_NEAR(0, sample.pos.z, 0.01) << sample.s;
        }
    }
}

TEST(OdrStreets, DirectionsKeepTheirSpeedAndTheirLevel) {
    const std::string lanes = lanesAt(0, 0, 1);
    const auto more = [](const char* speed, const char* height, const char* bank) {
        return std::string("<type s='0' type='town'><speed unit='km/h' max='") + speed +
               "'/></type><elevationProfile><elevation s='0' a='" + height +
               "'/></elevationProfile><lateralProfile><superelevation s='0' a='" + bank + "'/></lateralProfile>";
    };
    // Both directions get the same bank, but only the second gets the height. The same bank tilts
    // them opposite ways in the map, because they head opposite ways.
    const auto directions = [&](const char* height, const char* bank = "0") {
        return OdrImported(
                   fileOf(
                       {{.id = "1", .link = linkTo("successor", "junction", "j"), .lanes = lanes, .more = more("50", "0", bank)},
                        {.id = "2",
                         .link = linkTo("predecessor", "junction", "j"),
                         .lanes = lanes,
                         .more = more("100", height, bank),
                         .line = linePiece(0, 100, 0, std::numbers::pi, 100)}}))
            .map;
    };
    const Network street = directions("0");
    ASSERT_EQ(1u, street.roads.size());
    // Lane 0 runs against the street and comes from road 2, lane 1 comes from road 1. Each must
    // keep the limit of the road that it was in.
    EXPECT_EQ(100, street.roads[0].profile.lanes[0].speed);
    EXPECT_EQ(50, street.roads[0].profile.lanes[1].speed);
    EXPECT_EQ(2u, directions("5").roads.size()) << "one above the other";
    // One street cannot fall to both sides from its middle, so joining them would change the slope
    // of a lane.
    EXPECT_EQ(2u, directions("0", "0.02").roads.size()) << "both lean outwards";
}

// Also where the file says that a sign is for both ways: there is only one. Some files of places where traffic keeps to the left
// don't say so, but their roads' lines run along the outer edges of most streets.
TEST(OdrStreets, EachDirectionHasItsSideAndItsSigns) {
    const struct {
        const char* rule;
        int apart, sign, streets;  // m between both lines; from a line to the left
        bool left;
    } cases[] = {{"RHT", 0, -4, 1, false}, {"LHT", 0, 4, 1, true}, {"RHT", 6, 1, 5, true}};
    for (const auto& c : cases)
        for (const std::string orientation : {"+", "none"}) {
            SCOPED_TRACE(c.rule + orientation + std::to_string(c.apart));
            // Under LHT the lane in the road's own direction is the one on the left, so it needs a
            // positive id.
            const std::string lanes = *c.rule == 'L' ? lanesAt(0, 1, 0) : lanesAt(0, 0, 1);
            const auto sign = [&](const char* s) {
                return std::string("<signals><signal id='") + s + "' s='" + s + "' t='" + std::to_string(c.sign) +
                       "' type='206' orientation='" + orientation + "'/></signals>";
            };
            std::vector<RoadText> roads;
            // Streets are 200 m apart, so that a road finds its partner 0 or 6 m away and no other
            // nearby. The first street alone has signs, one for each direction.
            for (int street = 0; street < c.streets; ++street) {
                const std::string junction = "j" + std::to_string(street);
                roads.push_back({.id = "1" + junction,
                                 .link = linkTo("successor", "junction", junction),
                                 .lanes = lanes,
                                 .more = street ? "" : sign("30"),
                                 .rule = c.rule,
                                 .line = linePiece(0, 0, 200 * street, 0, 100)});
                roads.push_back({.id = "2" + junction,
                                 .link = linkTo("predecessor", "junction", junction),
                                 .lanes = lanes,
                                 .more = street ? "" : sign("40"),
                                 .rule = c.rule,
                                 .line = linePiece(0, 100, 200 * street - c.apart, std::numbers::pi, 100)});
            }
            const Network map = OdrImported(fileOf(roads)).map;
            EXPECT_EQ(c.left ? "JP" : "", map.country);
            ASSERT_EQ(size_t(c.streets), map.roads.size());
            ASSERT_EQ(2u, map.roads[0].profile.lanes.size());
            EXPECT_EQ(c.left ? 1 : -1, map.roads[0].profile.lanes[0].dir);
            ASSERT_EQ(2u, map.signs.size());
            EXPECT_NE(map.signs[0].facing, map.signs[1].facing);
            for (const Sign& each : map.signs) {
                // Road 2 begins at x = 100 and runs back, so its sign at 40 m stands at 60 m of
                // the joined street.
                EXPECT_NEAR(each.facing > 0 ? 30 : 60, each.s, 0.1);
                // Lateral is positive to the right of the street here. A sign that faces the other
                // way is on the other side, so its sign flips with facing, and once more where
                // traffic keeps to the left.
                EXPECT_NEAR(each.facing * (c.left ? -4 : 4), each.lateral, 0.01);
            }
        }
}

// One-way roads also change sides within some interchanges, between others that don't.
TEST(OdrStreets, AFewStreetsTellTheSideOnlyWhereLittleElseIs) {
    for (const int ramps : {0, 3}) {
        std::vector<RoadText> roads;
        const std::string lanes = lanesAt(0, 0, 1);
        // The lines of a street are 6 m apart, with 3 m lanes between them as in the last case
        // above, which points to traffic on the left.
        for (const char* street : {"1", "2", "3"}) {
            const double y = 200 * std::stoi(street);
            roads.push_back({.id = street,
                             .link = linkTo("successor", "junction", street),
                             .lanes = lanes,
                             .line = linePiece(0, 0, y, 0, 100)});
            roads.push_back({.id = std::string("back") + street,
                             .link = linkTo("predecessor", "junction", street),
                             .lanes = lanes,
                             .line = linePiece(0, 100, y - 6, std::numbers::pi, 100)});
        }
        for (int i = 0; i < ramps; ++i)
            roads.push_back({.id = "ramp" + std::to_string(i), .lanes = lanes, .line = linePiece(0, 0, -50 * i, 0, 100)});
        const Network map = OdrImported(fileOf(roads)).map;
        EXPECT_EQ(ramps ? "" : "JP", map.country);
        // Without ramps the six roads join into three streets. With them the country stays open
        // and nothing is joined: six roads and three ramps.
        EXPECT_EQ(ramps ? 9u : 3u, map.roads.size());
    }
}

// There one edge of the street is longer, and counted from that the middle would run back.
TEST(OdrStreets, DirectionsWhereTrafficKeepsLeftMeetInBends) {
    constexpr double kNorth = std::numbers::pi / 2;
    const std::string lanes = R"(<laneSection s="0"><right><lane id="-1" type="driving"><width sOffset="0" a="2"/></lane>
        <lane id="-2" type="sidewalk"><width sOffset="0" a="1"/></lane></right></laneSection>)";
    std::vector<RoadText> roads;
    for (int street = 0; street < 5; ++street) {
        const std::string junction = "j" + std::to_string(street);
        const double y = 200 * street;
        // This road follows the outer edge of the bend, 206 m long, and the next one the inner
        // edge, 194 m long. The middle between them goes from (0, y) to a corner at (100, y) and
        // on to (100, y + 100), which is 200 m.
        roads.push_back({.id = "1" + junction,
                         .length = 206,
                         .link = linkTo("predecessor", "junction", junction),
                         .lanes = lanes,
                         .line = linePiece(0, 103, y + 100, -kNorth, 103) + linePiece(103, 103, y - 3, 2 * kNorth, 103)});
        roads.push_back({.id = "2" + junction,
                         .length = 194,
                         .link = linkTo("successor", "junction", junction),
                         .lanes = lanes,
                         .line = linePiece(0, 0, y + 3, 0, 97) + linePiece(97, 97, y + 3, kNorth, 97)});
    }
    const Network map = OdrImported(fileOf(roads)).map;
    ASSERT_EQ(5u, map.roads.size());
    const std::vector<Lane>& all = map.roads[0].profile.lanes;
    ASSERT_EQ(4u, all.size());
    // Read from the lines, the sidewalks would touch each other in the middle of the street, as
    // each lies beyond its driving lane. Once joined they have to be at the outer edges.
    EXPECT_EQ(LaneType::Sidewalk, all.front().type);
    EXPECT_EQ(LaneType::Sidewalk, all.back().type);
    const std::vector<glm::vec3> points = map.roadPoints(map.roads[0]);
    // The middle goes along x first and then towards negative z, so neither may turn round. A
    // point set against the wrong distance on the other edge would show as a step back near the
    // corner; 0.1 m is left for rounding.
    for (size_t i = 1; i < points.size(); ++i) {
        EXPECT_GT(points[i].x, points[i - 1].x - 0.1f) << i;
        EXPECT_LT(points[i].z, points[i - 1].z + 0.1f) << i;
    }
}

TEST(OdrStreets, TrafficTurnsIntoServiceRoads) {
    const std::string out = linkTo("successor", "junction", "j"), in = linkTo("predecessor", "junction", "j");
    const std::string closed = lanesAt(0, 0, 1, "restricted");
    // Road 5 is the way from 1 to 3, and its single lane is restricted. If just driving lanes
    // counted as a way through, this turn would look forbidden.
    std::string file =
        fileOf({{.id = "1", .link = out},
                {.id = "2", .x = 120, .link = in},
                {.id = "3", .link = in, .lanes = closed, .line = linePiece(0, 110, -10, -std::numbers::pi / 2, 100)},
                connecting("4", "1", "2", lanesAt(0, 0, 1)),
                connecting("5", "1", "3", closed)});
    // The connections have to stand inside the root element, so they go in before its closing tag.
    // Without that tag, insert would throw.
    file.insert(file.find("</OpenDRIVE>"),
                "<junction id='j'><connection id='0' incomingRoad='1' connectingRoad='4'/>"
                "<connection id='1' incomingRoad='1' connectingRoad='5'/></junction>");
    const Network map = OdrImported(file).map;
    ASSERT_EQ(3u, map.roads.size());
    for (const Node& node : map.nodes) EXPECT_TRUE(node.banned.empty());
}

// Their lines are those of mappers, who draw a hairpin with one corner.
TEST(OdrStreets, CarsCanFollowTheBendsOfAStreet) {
    constexpr double kBack = std::numbers::pi, kTurn = 2.2;  // rad
    const double x = 60 + 60 * std::cos(kTurn), y = 60 * std::sin(kTurn);
    const std::string lanes = lanesAt(0, 0, 1);
    // Road 1 runs 60 m to a corner at (60, 0), turns left by 2.2 rad, about 126 degrees, and goes
    // on for 60 m. Road 2 takes the same way back.
    const Network map = OdrImported(fileOf({{.id = "1",
                                             .length = 120,
                                             .link = linkTo("successor", "junction", "j"),
                                             .lanes = lanes,
                                             .more = "<signals><signal id='1' s='110' t='-4' type='206'/></signals>",
                                             .line = linePiece(0, 0, 0, 0, 60) + linePiece(60, 60, 0, kTurn, 60)},
                                            {.id = "2",
                                             .length = 120,
                                             .link = linkTo("predecessor", "junction", "j"),
                                             .lanes = lanes,
                                             .line = linePiece(0, x, y, kTurn + kBack, 60) + linePiece(60, 60, 0, kBack, 60)}}))
                            .map;
    ASSERT_EQ(1u, map.roads.size());
    const Curve curve = map.roadCurve(map.roads[0]);
    // The lateral -3 is the inside of this left bend. Each metre of the middle must take that edge
    // at least 0.2 m forward, or it would fold over itself: on a radius r it gets 1 - 3 / r, which
    // asks for more than 3.75 m.
    for (float s = 1; s < curve.length; ++s)
        EXPECT_GT(glm::dot(curve.pointAt(s, -3, 0) - curve.pointAt(s - 1, -3, 0), curve.at(s).dir), 0.2f) << s;
    // The sign stands 50 m past the corner and 4 m to the right of the second leg. Rounding the
    // corner changes distances along the street, so the place is compared and not s.
    const glm::vec3 sign(60 + 50 * std::cos(kTurn) + 4 * std::sin(kTurn), 0, 4 * std::cos(kTurn) - 50 * std::sin(kTurn));
    ASSERT_EQ(1u, map.signs.size());
    EXPECT_LT(glm::distance(sign, curve.pointAt(map.signs[0].s, map.signs[0].lateral, 0)), 0.5f);
}

// Nor do such files leave room where a street bends at a place that parts it in two.
TEST(OdrStreets, CarsCanFollowTheBendBetweenTwoStreets) {
    constexpr double kNorth = std::numbers::pi / 2;
    const std::string out = linkTo("successor", "junction", "j"), in = linkTo("predecessor", "junction", "j");
    for (const int count : {1, 3}) {  // lanes of each direction
        const std::string lanes = lanesAt(0, 0, count);
        const float width = 3.f * float(count);
        const double x = 100 + width;
        // The streets stop one width before and after a corner at (x, 0). A quarter circle that
        // just fills this gap has the radius of the width itself, 9 m for three lanes, and its
        // inner edge would stand still. So the streets must give up some of their own length.
        const Network map =
            OdrImported(fileOf({{.id = "1", .link = out, .lanes = lanes},
                                {.id = "2", .link = in, .lanes = lanes, .line = linePiece(0, 100, 0, 2 * kNorth, 100)},
                                {.id = "3", .link = in, .lanes = lanes, .line = linePiece(0, x, width, kNorth, 100)},
                                {.id = "4", .link = out, .lanes = lanes, .line = linePiece(0, x, width + 100, -kNorth, 100)},
                                {.id = "5", .x = 100, .length = width, .junction = "j", .lanes = lanes}}))
                .map;
        ASSERT_EQ(2u, map.roads.size());
        for (const Road& road : map.roads) {
            const Curve curve = map.roadCurve(road);
            for (float s = 0.5f; s < curve.length; s += 0.5f)
                EXPECT_GT(glm::dot(curve.pointAt(s, -width, 0) - curve.pointAt(s - 0.5f, -width, 0), curve.at(s).dir), 0)
                    << count << " lanes, road " << road.id << " at " << s;
        }
    }
}

// A round bend would take most of long streets there, and find no room in short ones.
TEST(OdrStreets, AHairpinBetweenTwoStreetsStaysNearItsCorner) {
    constexpr double kBack = std::numbers::pi, kTurn = 2.7;  // rad
    const std::string out = linkTo("successor", "junction", "j"), in = linkTo("predecessor", "junction", "j");
    const std::string lanes = lanesAt(0, 0, 1);
    for (const int length : {60, 200}) {
        // Road ends lie 1 m from the corner, which leaves next to no room for a turn of 2.7 rad,
        // about 155 degrees.
        const double end = length + 1, x = std::cos(kTurn), y = std::sin(kTurn);  // the corner lies at 0, 0
        const Network map =
            OdrImported(
                fileOf(
                    {{.id = "1", .length = double(length), .link = out, .lanes = lanes, .line = linePiece(0, -end, 0, 0, length)},
                     {.id = "2",
                      .length = double(length),
                      .link = in,
                      .lanes = lanes,
                      .line = linePiece(0, -1, 0, kBack, length)},
                     {.id = "3", .length = double(length), .link = in, .lanes = lanes, .line = linePiece(0, x, y, kTurn, length)},
                     {.id = "4",
                      .length = double(length),
                      .link = out,
                      .lanes = lanes,
                      .line = linePiece(0, end * x, end * y, kTurn + kBack, length)},
                     {.id = "5", .x = -1, .length = 2, .junction = "j", .lanes = lanes}}))
                .map;
        ASSERT_EQ(2u, map.roads.size());
        // A bend of radius 5 that touches both legs would have its middle about 18 m from the
        // corner and start 22 m before it. The node has to stay closer than that, however long the
        // streets are.
        EXPECT_LT(glm::length(map.node(map.roads[0].b)->pos), 15) << length;
        for (const Road& road : map.roads) {
            const Curve curve = map.roadCurve(road);
            for (float s = 1; s < curve.length; ++s)
                EXPECT_GT(glm::dot(curve.pointAt(s, -1.5f, 0) - curve.pointAt(s - 1, -1.5f, 0), curve.at(s).dir), 0)
                    << length << " m, road " << road.id << " at " << s;
        }
    }
}

// Somebody's file with a town's worth of them took minutes.
TEST(OdrStreets, StreetsBetweenTwoJunctionsAreComparedInTime) {
    OdrMap file;
    // Roads lie 1 m apart and take turns in direction, all between the same two junctions. With
    // 15,000 each way, comparing each road with each opposite one would make 225 million pairs.
    for (int i = 0; i < 30'000; ++i) {
        OdrRoad road;
        road.id = std::to_string(i);
        road.length = 100;
        const bool back = i % 2;
        road.geometry = {{.x = back ? 100. : 0, .y = double(i), .hdg = back ? std::numbers::pi : 0, .length = 100}};
        OdrLane& lane = road.sections.emplace_back().lanes.emplace_back();
        lane.id = -1;
        lane.widths = {{.a = 3}};
        road.pred = {"junction", back ? "b" : "a", {}};
        road.succ = {"junction", back ? "a" : "b", {}};
        // The key is still readable here, because std::move by itself moves nothing; the road is
        // emptied when the assignment runs, after the lookup.
        file.roads[road.id] = std::move(road);
    }
    // The clock starts after the roads are made, so the limit applies to joinDirections alone. It
    // is wide enough to allow for slow machines.
    const auto start = std::chrono::steady_clock::now();
    EXPECT_FALSE(joinDirections(file));
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(20));
}
