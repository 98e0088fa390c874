#include "model/country.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "model/profile.h"
#include "model/sign_catalogue.h"
#include "support/maps.h"
#include "topology/lane_joins.h"
#include "topology/ramps.h"

namespace {

Profile twoWay(float width, LaneType left, Marking centre) {
    Profile profile;
    profile.lanes = {{.type = left, .width = width, .dir = -1}, {.width = width, .dir = 1}};
    profile.marks = {Marking::None, centre, Marking::None};
    return profile;
}

}  // namespace

TEST(Country, UnknownCodesGetTheDefault) {
    EXPECT_STREQ(countryProfile("US").name, "United States (MUTCD)");
    for (const char* key : {"", "us", "USA"}) EXPECT_STREQ(countryProfile(key).name, "Germany / Austria") << key;
}

TEST(Country, TrafficChangesSidesWhereItKeepsLeft) {
    Profile street = twoWay(3.5f, LaneType::Driving, Marking::DashedWhite);
    street.lanes[0].speed = 30;
    const Profile british = adaptProfile(street, countryProfile("GB"));
    EXPECT_EQ(british.lanes[0].dir, 1);
    EXPECT_EQ(british.lanes[1].dir, -1);
    EXPECT_FLOAT_EQ(british.lanes[1].speed, 30) << "the lane moved, not its direction";
}

TEST(Country, OnlyStandardLanesAndCentreLinesAdapt) {
    const struct {
        float width;
        LaneType left;
        Marking centre;
        float newWidth;
        Marking newCentre;
    } cases[] = {
        {2.7f, LaneType::Driving, Marking::DashedWhite, 2.7f, Marking::DashedYellow},
        {2.75f, LaneType::Driving, Marking::ShortDashWhite, 3.65f, Marking::DashedYellow},
        {4, LaneType::Driving, Marking::DashedSolidWhite, 3.65f, Marking::DashedSolidYellow},
        {4.1f, LaneType::Driving, Marking::None, 4.1f, Marking::None},
        {3.5f, LaneType::Bus, Marking::DoubleWhite, 3.5f, Marking::DoubleYellow},
        {3.5f, LaneType::Parking, Marking::SolidWhite, 3.5f, Marking::SolidWhite},
    };
    for (const auto& c : cases) {
        const Profile adapted = adaptProfile(twoWay(c.width, c.left, c.centre), countryProfile("US"));
        EXPECT_FLOAT_EQ(adapted.lanes[0].width, c.newWidth) << c.width;
        EXPECT_EQ(adapted.marks[1], c.newCentre) << c.width;
    }
}

TEST(Country, SignsShowTheSameLimitInAnotherUnit) {
    Network map = crossingMap();
    for (const float limit : {30.f, 50.f, 130.f}) {
        Sign& sign = map.signs.emplace_back();
        sign.kind = signIndex("speed_limit");
        sign.value = limit;
    }
    const auto values = [&] { return std::vector<float>{map.signs[0].value, map.signs[1].value, map.signs[2].value}; };
    map.setCountry("GB");
    EXPECT_EQ(values(), (std::vector<float>{20, 30, 80}));
    map.setCountry("US");
    EXPECT_EQ(values(), (std::vector<float>{20, 30, 80}));
    map.setCountry("JP");
    EXPECT_EQ(values(), (std::vector<float>{30, 50, 130}));
}

TEST(Country, WhatStandsOnALaneChangesSidesWithIt) {
    Network map = crossingMap();
    const uint32_t road = map.roads[0].id;
    furnish(map, road);
    map.roads[0].profile = lanesProfile({-1, 1, 1, 1});
    map.roads[0].profile.lanes[1].turns = kTurnLeft;
    map.roads[0].profile.lanes[3].turns = kTurnStraight | kTurnRight;
    map.decals[0].kind = DecalKind::ArrowLeft;
    map.decals[0].t = 1.75f;
    map.signs[0].kind = signIndex("turn_left");
    map.routes[0].points[0] = {road, 1, 50, 0.5f};
    ScenarioEvent& aside = map.scenarios[0].events.emplace_back();
    aside.action = ScenarioEvent::Action::MoveSideways;
    aside.offset = 1.5f;
    const std::string field = "event." + std::to_string(map.scenarios[0].events.size() - 1) + ".offset";
    map.scenarios[0].params.emplace_back().value = 1.5f;
    map.scenarios[0].bindings = {{field, int(map.scenarios[0].params.size()) - 1}};

    Network before = map;
    map.swapDrivingSide();
    const std::vector<Lane>& lanes = map.roads[0].profile.lanes;
    EXPECT_EQ(lanes[3].dir, -1);
    EXPECT_EQ(lanes[2].turns, kTurnRight) << "the lane in the middle of the road turns off across the others";
    EXPECT_EQ(lanes[0].turns, kTurnStraight | kTurnLeft);
    EXPECT_EQ(map.decals[0].kind, DecalKind::ArrowRight);
    EXPECT_EQ(map.decals[0].t, -1.75f);
    EXPECT_EQ(map.signs[0].lateral, -before.signs[0].lateral);
    EXPECT_EQ(map.signs[0].kind, signIndex("turn_right"));
    EXPECT_EQ(map.routes[0].points[0], (ScenarioPoint{road, 2, 50, -0.5f}));
    EXPECT_EQ(map.scenarios[0].events.back().offset, -1.5f);
    EXPECT_EQ(map.scenarios[0].params.back().value, -1.5f);
    map.swapDrivingSide();
    EXPECT_EQ(map.decals, before.decals);
    EXPECT_EQ(map.signs, before.signs);
    EXPECT_EQ(map.routes[0].points, before.routes[0].points);
}

TEST(Country, BarriersAmongTheLanesChangeSidesWithThem) {
    Network map = crossingMap();
    map.roads[0].profile = builtinProfile("Avenue 4-lane divided");
    const struct {
        Barrier before, after;
    } cases[] = {{{.line = BarrierLine::Median, .shift = 1}, {.line = BarrierLine::Median, .shift = -1}},
                 {{.line = BarrierLine::Offset, .shift = 3}, {.line = BarrierLine::Offset, .shift = -3}},
                 {{.line = BarrierLine::LeftCurb, .shift = 1}, {.line = BarrierLine::RightCurb, .shift = -1}},
                 {{.line = BarrierLine::RightEdge, .shift = -0.5f}, {.line = BarrierLine::RightEdge, .shift = -0.5f}}};
    for (const auto& c : cases) map.barriers.push_back(c.before), map.barriers.back().road = map.roads[0].id;
    map.swapDrivingSide();
    for (size_t i = 0; i < std::size(cases); ++i) {
        EXPECT_EQ(map.barriers[i].line, cases[i].after.line) << i;
        EXPECT_EQ(map.barriers[i].shift, cases[i].after.shift) << i;
    }
}

// Mirrored like a street, a motorway left its ramps on the other carriageway.
TEST(Country, LanesStayInPlaceWhereTheyPart) {
    Network map;
    const uint32_t west = map.addNode({0, 0, 0}), east = map.addNode({800, 0, 0});
    const uint32_t road = map.addRoad(west, east, builtinProfile("Highway 3+3"));
    const uint32_t ramp = addRampRoad(map, road, 9, 400, {});
    ASSERT_TRUE(ramp);
    const uint32_t split = map.road(ramp)->a;
    map.road(ramp)->stopLineB = false;  // on purpose
    const Network before = map;
    const auto laneOf = [&](const Road& on, int lane, float s) {
        const CurveSample at = map.roadCurve(on).at(s);
        return at.pos + at.side * on.profile.laneMiddle(lane, s);
    };

    EXPECT_EQ(map.swapDrivingSide(), std::vector<uint32_t>{ramp});
    for (size_t i = 0; i < map.roads.size(); ++i) {
        const Road &was = before.roads[i], &is = map.roads[i];
        EXPECT_LT(joinMismatch(map, split, is.id), 0.02f) << is.profile.name;
        for (int lane = 0; lane < laneCount(is.profile); ++lane) {
            EXPECT_EQ(is.profile.lanes[lane].dir, -was.profile.lanes[lane].dir);
            EXPECT_EQ(laneOf(was, lane, 20), laneOf(is, lane, 20));
        }
    }
    map.swapDrivingSide();
    for (size_t i = 0; i < map.roads.size(); ++i) {
        EXPECT_EQ(map.roads[i].profile.lanes, before.roads[i].profile.lanes);
        EXPECT_EQ(map.roads[i].stopLineA, before.roads[i].stopLineA);
        EXPECT_EQ(map.roads[i].stopLineB, before.roads[i].stopLineB);
    }
}

// It ends at a junction then, like the exits that were drawn.
TEST(Country, AnEntranceHasAStopLineAsAnExit) {
    Network map;
    const uint32_t road = map.addRoad(map.addNode({0, 0, 0}), map.addNode({800, 0, 0}), builtinProfile("Highway 3+3"));
    const uint32_t ramp = addRampRoad(map, road, 9, 400, {.kind = RampSpec::Kind::Entrance});
    ASSERT_TRUE(ramp);
    map.swapDrivingSide();
    EXPECT_TRUE(map.road(ramp)->stopLineA);
}

TEST(Country, WhatStandsOnAOneWayStreetFollowsItsTraffic) {
    Network map;  // through a junction from west to east, past a street from the north
    const uint32_t middle = map.addNode({0, 0, 0}), west = map.addNode({-100, 0, 0}), east = map.addNode({200, 0, 0});
    const uint32_t in = map.addRoad(west, middle, lanesProfile({1, 1})), out = map.addRoad(middle, east, lanesProfile({1, 1}));
    map.addRoad(map.addNode({0, 0, -100}), middle, lanesProfile({-1, 1}));
    map.signs = {{.id = map.nextId++, .road = in, .s = 90, .lateral = 4}};
    map.decals = {{.id = map.nextId++, .kind = DecalKind::ArrowLeft, .road = in, .s = 80, .t = -1.75f}};
    Node& node = map.nodes[0];
    node.phases = {{.roads = {in}}};
    node.program.detectors = {{.name = "D1", .road = in, .lane = 0}};
    const Network before = map;

    EXPECT_EQ(map.swapDrivingSide(), (std::vector<uint32_t>{in, out}));
    EXPECT_NEAR(map.signs[0].s, 10, 0.01f) << "ten metres before the end, as its traffic sees it";
    EXPECT_EQ(map.signs[0].facing, -1);
    EXPECT_EQ(map.signs[0].lateral, 4);
    EXPECT_NEAR(map.decals[0].s, 20, 0.01f);
    EXPECT_EQ(map.decals[0].kind, DecalKind::ArrowRight);
    EXPECT_EQ(map.decals[0].rot, 180);
    EXPECT_EQ(map.decals[0].t, -1.75f);
    EXPECT_EQ(node.phases[0].roads, std::vector<uint32_t>{out}) << "green is for who arrives now";
    EXPECT_EQ(node.program.detectors[0].road, out);
    map.swapDrivingSide();
    EXPECT_EQ(map.nodes, before.nodes);
    EXPECT_EQ(map.decals, before.decals);
}

TEST(Country, PresetsHaveItsColours) {
    const auto yellow = [](Marking marking) { return marking >= Marking::SolidYellow; };
    for (const Profile& preset : builtinProfiles()) {
        for (const char* key : {"", "GB", "JP"}) {
            const Profile adapted = adaptProfile(preset, countryProfile(key));
            EXPECT_TRUE(std::none_of(adapted.marks.begin(), adapted.marks.end(), yellow)) << preset.name << " in " << key;
        }
    }
    const Profile highway = adaptProfile(builtinProfile("Highway 3+3"), countryProfile("US"));
    EXPECT_EQ(std::count_if(highway.marks.begin(), highway.marks.end(), yellow), 2);
}
