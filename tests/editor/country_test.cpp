#include "model/country.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "editor/country.h"
#include "editor/editor.h"
#include "editor/tools/road_tool.h"
#include "scenario/make_scenario.h"
#include "scenario/scenario_run.h"
#include "support/imgui_frames.h"
#include "support/maps.h"
#include "support/press_widget.h"

namespace {

struct CountryOfTheMap : testing::Test {
    CountryOfTheMap() {
        editor.geoCache.gpu = false;
        frame();
    }
    void frame() {
        frames.run([&] { editor.frame(nullptr, 1 / 60.f); });
    }
    ImGuiFrames frames;
    Renderer renderer;
    Editor editor{renderer};
};

}  // namespace

TEST_F(CountryOfTheMap, NewRoadsFollowIt) {
    const struct {
        const char* key;
        size_t steps;
        bool asks;
    } cases[] = {{"", 0, false}, {"US", 1, false}, {"GB", 2, true}, {"JP", 3, false}};
    editor.network = crossingMap();
    for (const auto& c : cases) {
        setCountry(editor, c.key);
        EXPECT_EQ(c.steps, editor.undoStack.size()) << c.key;
        EXPECT_EQ(c.asks, editor.work->country->drivingSidePending) << c.key;
        editor.work->country->drivingSidePending = false;
        if (!*c.key) continue;
        const Profile expected = adaptProfile(builtinProfiles().front(), countryProfile(c.key));
        EXPECT_EQ(expected.lanes.front().dir, editor.roadTool->drawProfile.lanes.front().dir) << c.key;
    }
    editor.network.roads.clear();
    setCountry(editor, "");
    EXPECT_FALSE(editor.work->country->drivingSidePending) << "nothing to swap";
}

TEST_F(CountryOfTheMap, RoadsCanChangeSides) {
    editor.network = crossingMap();
    Road& road = editor.network.roads[0];
    road.profile = lanesProfile({-1, 1, 1});
    road.lightsLeft = false;
    road.lightsRight = true;
    editor.network.nodes[0].manualLinks = true;
    setCountry(editor, "GB");
    frame();
    pressWidget("Driving side", {"swap"});
    frame();
    const Road& swapped = editor.network.roads[0];
    EXPECT_EQ(1, swapped.profile.lanes[0].dir);
    EXPECT_EQ(1, swapped.profile.lanes[1].dir);
    EXPECT_EQ(-1, swapped.profile.lanes[2].dir);
    EXPECT_TRUE(swapped.lightsLeft && !swapped.lightsRight);
    EXPECT_FALSE(editor.network.nodes[0].manualLinks);
    editor.undo();
    EXPECT_EQ("", editor.network.country);
    EXPECT_EQ(-1, editor.network.roads[0].profile.lanes[0].dir) << "one step";
}

TEST_F(CountryOfTheMap, ScenariosStillShowWhatTheySayOnTheOtherSide) {
    editor.network = crossingMap();
    editor.geoCache.allDirty = true;
    editor.refreshGeometry();
    Scenario made;
    ASSERT_TRUE(makeScenarioAnywhere(ScenarioKind::UnprotectedLeft, editor.network, editor.geoCache, made));
    const auto collides = [&](size_t scenario) {
        return !runScenario(editor.network, editor.geoCache, editor.network.scenarios[scenario], kRunStep, {}).contacts.empty();
    };
    editor.network.scenarios = {made, made};
    editor.network.scenarios[1].name = "My own";
    editor.network.scenarios[1].duration += 1;
    ASSERT_TRUE(collides(0) && collides(1));

    setCountry(editor, "GB");
    frame();
    pressWidget("Driving side", {"swap"});
    frame();
    EXPECT_EQ("Unprotected right turn", editor.network.scenarios[0].name);
    EXPECT_TRUE(collides(0));
    EXPECT_EQ("Scenarios that no longer fit the roads: \"My own\"", editor.toastText);
    editor.undo();
    EXPECT_EQ("", editor.toastText);
    EXPECT_EQ(made, editor.network.scenarios[0]);
}

// Only its sides were swapped: a street on a British map was as narrow as elsewhere, and no preset was marked as chosen.
TEST_F(CountryOfTheMap, AChosenPresetFollowsIntoAnotherMap) {
    const Profile preset = builtinProfiles().front();
    Profile& drawn = editor.roadTool->drawProfile = adaptProfile(preset, countryProfile(""));
    editor.network.country = "GB";
    followDrivingSide(editor, "");
    EXPECT_EQ(adaptProfile(preset, countryProfile("GB")), drawn);

    const float own = drawn.lanes[1].width = 3.8f;
    editor.network.country = "";
    followDrivingSide(editor, "GB");
    EXPECT_EQ(false, keepsLeft(drawn));
    EXPECT_TRUE(std::any_of(drawn.lanes.begin(), drawn.lanes.end(), [&](const Lane& lane) { return lane.width == own; }));
}
