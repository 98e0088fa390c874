#include "scenario/make_scenario.h"

#include <gtest/gtest.h>

#include "support/maps.h"
#include "support/road_build.h"
#include "topology/ramps.h"

namespace {

using Kind = ScenarioKind;

Network avenue() { return straightRoadMap(builtinProfile("Avenue 4-lane divided"), 700); }
Network street() { return straightRoadMap(builtinProfile("2-lane street"), 700); }

Network junction(JunctionControl control) {
    Network map = crossingMap();
    map.nodes.front().control = control;
    return map;
}
Network signals() { return junction(JunctionControl::Signals); }
Network priority() { return junction(JunctionControl::Priority); }

Network ramp(RampSpec::Kind kind) {
    Network map = straightRoadMap(builtinProfile("Highway 3+3"), 900);
    EXPECT_NE(0, map.addRampRoad(map.roads[0].id, 9, 450, {.kind = kind}));
    return map;
}
Network entranceRamp() { return ramp(RampSpec::Kind::Entrance); }

GeoCache geometryOf(const Network& map) {
    GeoCache geo;
    geo.gpu = false;
    geo.update(map);
    return geo;
}

struct Refusal {
    Kind kind;
    Network (*map)();
    int road;
    int lane;
    float s;
    const char* sentence;
};

}  // namespace

TEST(MakeScenario, SaysWhyAPlaceWillNotDo) {
    const Refusal cases[] = {
        {Kind::RearEnd, street, 0, 0, 300, "Start the ego on a driving lane."},
        {Kind::RearEnd, street, 0, 4, 300, "Start the ego on a driving lane."},
        {Kind(24), street, 0, 2, 300, "Unknown scenario."},
        {Kind::RearEnd, street, 0, 2, 590.1f, "Rear-end needs 110 m of lane ahead of the ego."},
        {Kind::RearEnd, street, 0, 1, 109.9f, "Rear-end needs 110 m of lane ahead of the ego."},
        {Kind::CutIn, street, 0, 2, 300, "A cut-in needs a second lane in the ego's direction."},
        {Kind::LaneChange, avenue, 0, 4, 20, "A lane change needs 150 m ahead and 25 m behind the ego."},
        {Kind::Emergency, street, 0, 2, 54, "An emergency vehicle needs 55 m of lane behind the ego."},
        {Kind::RedLight, street, 0, 2, 600, "Traffic-light violation needs a signal-controlled junction ahead."},
        {Kind::RedLight, priority, 0, 2, 30, "A traffic-light violation needs a signal-controlled junction ahead of the ego."},
        {Kind::RedLight, signals, 0, 2, 80, "Start the ego 25 - 400 m before the junction."},
        {Kind::HighwayExit, entranceRamp, 1, 1, 300, "No exit ramp leaves at that gore."},
    };
    for (const Refusal& c : cases) {
        const Network map = c.map();
        Scenario scenario;
        std::string error;
        EXPECT_FALSE(makeScenario(c.kind, map, geometryOf(map), map.roads[c.road].id, c.lane, c.s, scenario, &error))
            << c.sentence;
        EXPECT_EQ(c.sentence, error);
    }
    Scenario scenario;
    std::string error;
    EXPECT_FALSE(makeScenario(Kind::RearEnd, {}, {}, 0, -1, 0, scenario, &error));
    EXPECT_EQ("No place on this map fits: a lane with 110 m ahead", error);
}

// A lane of the ego's road narrows to nothing: who drives there has to come over.
TEST(MakeScenario, MergesFromTheLaneThatEnds) {
    const struct {
        float end;  // m ahead of the ego
        const char* sentence;
    } cases[] = {{80, ""}, {60, "The ending lane needs 70 m before it ends."}};
    for (const auto& c : cases) {
        Network map = straightRoadMap(lanesProfile({1, 1}), 500);
        map.roads[0].profile.addRamp(2, 2, 96 + c.end, 4, 0, -3.5f, TaperShape::Smooth);
        Scenario scenario;
        std::string error;
        makeScenario(Kind::Merging, map, geometryOf(map), map.roads[0].id, 0, 100, scenario, &error);
        ASSERT_EQ(c.sentence, error);
        if (!error.empty()) continue;
        EXPECT_EQ(1, scenario.actors[1].lane);
        EXPECT_NEAR(c.end - 45, scenario.events[0].when[0].value, 3);
    }
}
