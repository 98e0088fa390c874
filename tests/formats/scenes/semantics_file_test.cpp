/*
 * Exercises the JSON description that exportSemantics writes of a road map. A test builds a
 * Network, truthOf takes it through a temporary file and back into a parsed value, and the test
 * looks up what it expects there. Some tests change the same map and export it again, to see which
 * keys come and go with its state.
 */
#include "formats/scenes/semantics_file.h"

#include <gtest/gtest.h>

#include <nlohmann/json.hpp>

#include "model/sign_catalogue.h"
#include "services/files.h"
#include "support/catalogue.h"
#include "support/geometry_checks.h"
#include "support/maps.h"

namespace {

using nlohmann::json;

// Parsing throws when the text is not JSON, so a failed export ends the test here. The library
// dumps object keys in alphabetical order, so the exporter has to write its keys in that order
// too, with an indent of one.
json truthOf(const Network& map) {
    const std::string path = testing::TempDir() + "korvantis.semantics.json";
    std::string error, text;
    EXPECT_TRUE(exportSemantics(map, builtFrom(map), path, &error)) << error;
    EXPECT_TRUE(readFile(path, text));
    std::remove(path.c_str());
    const json truth = json::parse(text);
    EXPECT_EQ(truth.dump(1), text) << "written piece by piece, but like any other JSON";
    return truth;
}

// The result points into the list, which has to outlive it, and is null when no entry has the id.
const json* withId(const json& list, uint32_t id) {
    for (const json& item : list)
        if (item["id"] == id) return &item;
    return nullptr;
}

}  // namespace

// Both tables are written even when nothing uses them, so a new class or material changes these
// counts. Roads stay as an empty list, while georeference and barriers are left out altogether.
TEST(SemanticsFile, AnEmptyMapStillExplainsItsTerms) {
    const json truth = truthOf({});
    EXPECT_EQ(29u, truth["classes"].size());
    EXPECT_EQ(17u, truth["materials"].size());
    EXPECT_EQ(json::array(), truth["roads"]);
    EXPECT_FALSE(truth.contains("georeference") || truth.contains("barriers"));
    EXPECT_EQ(json({-512.0, -512.0}), truth["terrain"]["origin"]);
    EXPECT_EQ(json({1024.0, 1024.0}), truth["terrain"]["size"]);
    EXPECT_FALSE(truth["water"]["present"]);
}

TEST(SemanticsFile, SignsStandOnTheRaisedLaneBesideTheRoad) {
    Network map;
    const uint32_t road = map.addRoad(map.addNode({0, 2, 0}), map.addNode({100, 2, 0}), lanesProfile({1, 1}));
    // The road lies at a height of 2 and this lane 0.15 above it, so a sign 3 m to the side has to
    // stand at 2.15.
    map.roads[0].profile.lanes[1].height = 0.15f;
    const struct {
        const char* kind;
        bool value;
        const char* semantic;
    } cases[] = {
        {"speed_limit", true, "traffic_sign"}, {"stop", false, "traffic_sign"}, {"traffic_light", false, "traffic_light"}};
    for (const auto& each : cases) {
        Sign sign;
        sign.id = map.nextId++;
        sign.road = road;
        sign.s = 50;
        sign.lateral = 3;
        sign.kind = signIndex(each.kind);
        map.signs.push_back(sign);
    }
    // No road has this id, so the sign is left out and three of the four are written.
    map.signs.emplace_back().road = 999;
    const json signs = truthOf(map)["signs"];
    ASSERT_EQ(3u, signs.size());
    for (size_t i = 0; i < 3; ++i) {
        EXPECT_EQ(cases[i].value, signs[i].contains("value"));
        EXPECT_EQ(cases[i].semantic, signs[i]["semantic"]["class"]);
        EXPECT_NEAR(2.15, signs[i]["position"][1].get<double>(), 0.002);
        EXPECT_NEAR(3, signs[i]["position"][2].get<double>(), 0.002);
    }
}

TEST(SemanticsFile, TrafficLightsTellTheirProgram) {
    Network map = crossingMap();
    Node& node = map.nodes.front();
    node.control = JunctionControl::Signals;
    EXPECT_FALSE(truthOf(map)["trafficLights"][0].contains("cycle"));

    node.program.enabled = true;
    // The byte \xff is not valid UTF-8. It has to be replaced on export, or parsing the file would
    // throw.
    node.program.groups = {{.name = "bikes \xff", .kind = SignalGroup::Kind::Bicycles, .roads = {map.roads[0].id}}};
    // A negative duration counts as zero: 30 + 0 + 3 gives the cycle of 33, where a plain sum
    // would give 28.
    for (const float duration : {30.f, -5.f, 3.f}) node.program.stages.emplace_back().duration = duration;
    node.program.stages[0].states = {SignalState::FlashingAmber};
    node.program.stages[0].actuated = true;
    const json lights = truthOf(map)["trafficLights"][0];
    EXPECT_EQ(33.0, lights["cycle"]);
    EXPECT_EQ("bicycle", lights["groups"][0]["kind"]);
    EXPECT_EQ("Flashing amber", lights["stages"][0]["states"][0]);
    EXPECT_EQ(40.0, lights["stages"][0]["actuated"]["max"]);
    EXPECT_FALSE(lights["stages"][1].contains("actuated") || lights.contains("detectors"));

    // The program is still enabled, but without signals at the junction nothing is listed.
    node.control = JunctionControl::Priority;
    EXPECT_EQ(json::array(), truthOf(map)["trafficLights"]);
}

TEST(SemanticsFile, RoadsMarkingsAndModelsAreDescribed) {
    const ScopedCatalogue models({"tree_oak", "light-square"});
    Network map = crossingMap();
    furnish(map, map.roads[0].id);
    map.geoOrigin.set = true;
    map.geoOrigin.lat = 48;
    map.geoOrigin.lon = 11;
    // Longitude 11 lies in UTM zone 32, and north of the equator that is EPSG 32600 + 32.
    map.geoOrigin.crs = GeoOrigin::Crs::Utm;
    Prop& prop = map.props.emplace_back();
    // No such folder is in the catalogue, so the model is found by the name after the slash.
    prop.model = "elsewhere/tree_oak";
    prop.yaw = 270;
    prop.scale = 2;
    const json truth = truthOf(map);
    EXPECT_EQ(32632, truth["georeference"]["epsg"]);
    EXPECT_EQ("guard_rail", truth["barriers"][0]["semantic"]["class"]);

    const json* road = withId(truth["roads"], map.roads[0].id);
    ASSERT_TRUE(road);
    EXPECT_EQ(map.roads[0].profile.lanes.size(), (*road)["lanes"].size());
    EXPECT_LT((*road)["length"], 100) << "as far as the junction";

    std::map<std::string, int> kinds;
    for (const json& marking : truth["markings"]) {
        ++kinds[marking["kind"]];
        // Comparing the two flags for inequality demands exactly one of them: a marking is either
        // a line, which then has a boundary, or an outline.
        EXPECT_NE(marking.contains("line"), marking.contains("outline"));
        EXPECT_EQ(marking.contains("line"), marking.contains("boundary"));
        EXPECT_EQ(marking["kind"] == "arrow", marking.contains("turns"));
    }
    EXPECT_GT(kinds["crosswalk"], 0);
    EXPECT_GT(kinds["centre_line"], 0);

    const json& tree = truth["objects"].back();
    EXPECT_EQ("prop", tree["source"]);
    EXPECT_EQ("starter-pack/tree_oak", tree["model"]);
    EXPECT_EQ("vegetation", tree["semantic"]["class"]);
    EXPECT_NEAR(-90, tree["heading"].get<double>(), 0.01);
}
