// What is seen while driving, with its real letters.

#include <gtest/gtest.h>

#include "editor/drive/drive.h"
#include "editor/editor.h"
#include "editor/tools/scenario_tool.h"
#include "support/stage.h"
#include "support/ui_window.h"
#include "ui/fonts.h"

// Baking letters takes a tenth of a second, and a collision is no moment for that.
TEST(DriveHud, NoLettersAreBakedOnTheWay) {
    Network map;
    const uint32_t middle = map.addNode({100, 0, 0});
    const uint32_t first = map.addRoad(map.addNode({0, 0, 0}), middle, lanesProfile({1}));
    const uint32_t second = map.addRoad(middle, map.addNode({300, 0, 0}), lanesProfile({1}));
    map.road(first)->profile.lanes[0].speed = 50;
    map.road(second)->profile.lanes[0].speed = 30;
    Scenario scenario;
    scenario.duration = 12;
    scenario.actors = {actorAt(*map.road(first), 0, 20, 10), actorAt(*map.road(first), 0, 60, 0)};
    scenario.actors[0].ego = true;
    scenario.criteria.emplace_back();
    map.scenarios = {scenario};

    UiWindow window(1280, 800);
    Renderer renderer;
    Editor editor{renderer};
    editor.geoCache.gpu = false;
    editor.network = std::move(map);
    editor.documentOpen = true;
    const auto frame = [&] { window.frame([&] { editor.frame(nullptr, 1 / 60.f); }); };
    frame();
    editor.work->scenario->selected = 0;
    startScenarioDrive(editor, true);
    frame();
    const Drive& drive = *editor.work->driving->drive;
    while (!drive.session.scenario->ended) {
        frame();
        ASSERT_FALSE(fontsStale()) << drive.session.time << " s";
    }
    EXPECT_FALSE(drive.session.scenario->sim.contacts().empty());
}
