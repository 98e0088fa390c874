#include "editor/scenario_lists.h"

#include <gtest/gtest.h>

#include "editor/drive/drive.h"
#include "editor/editor.h"
#include "editor/routes.h"
#include "editor/tools/scenario_tool.h"

namespace {

struct ListPlaces : testing::Test {
    ListPlaces() {
        editor.geoCache.gpu = false;
        for (const char* name : {"a", "b", "c"}) {
            map.scenarios.emplace_back().name = name;
            map.routes.push_back({name, {}});
        }
    }
    std::string selected() const {
        const int at = editor.work->scenario->selected;
        return at < 0 ? "" : editor.network.scenarios.at(at).name;
    }

    Renderer renderer;
    Editor editor{renderer};
    Network& map = editor.network;
};

}  // namespace

TEST_F(ListPlaces, WhatIsSelectedStaysSoWhenOthersComeAndGo) {
    selectScenario(editor, 2);
    selectRoute(editor, 2);
    editor.work->driving->route = 2;
    const auto check = [&](int at, const char* after) {
        EXPECT_EQ("c", selected()) << after;
        EXPECT_EQ(at, editor.work->routes->selected) << after;
        EXPECT_EQ(at, editor.work->driving->route) << after;
    };
    edit(editor, [](Network& map) {
        map.scenarios.erase(map.scenarios.begin());
        map.routes.erase(map.routes.begin());
    });
    check(1, "the first went");
    editor.undo();
    EXPECT_EQ("c", selected());
    EXPECT_EQ(2, editor.work->routes->selected);
    editor.redo();
    edit(editor, [](Network& map) {
        map.scenarios.pop_back();
        map.routes.pop_back();
    });
    EXPECT_EQ("", selected());
    EXPECT_EQ(-1, editor.work->routes->selected);
}

// Scripts run scenarios by their names.
TEST_F(ListPlaces, ANewScenarioHasItsNameForItself) {
    for (const char* name : {"b 2", "b 3", "new"}) {
        Scenario scenario;
        scenario.name = *name == 'b' ? "b" : name;
        addScenario(editor, std::move(scenario));
        EXPECT_EQ(name, selected());
    }
}

TEST_F(ListPlaces, AClickMeantForAnEventEndsWithIt) {
    map.scenarios[0].events.resize(2);
    map.scenarios[0].events[1].action = ScenarioEvent::Action::FollowPath;
    selectScenario(editor, 0);
    ScenarioWork& work = *editor.work->scenario;
    work.pathEvent = work.selectedEvent = 1;
    edit(editor, [](Network& map) { map.scenarios[0].events.erase(map.scenarios[0].events.begin()); });
    EXPECT_EQ(0, work.pathEvent);
    EXPECT_EQ(0, work.selectedEvent);
    work.pickingPoint = true;
    edit(editor, [](Network& map) { map.scenarios[0].events[0].when.emplace_back(); });
    EXPECT_FALSE(work.pickingPoint) << "another trigger may stand in its place now";
    work.pathEvent = 0;
    edit(editor, [](Network& map) { map.scenarios[0].events[0].action = ScenarioEvent::Action::Stop; });
    EXPECT_EQ(-1, work.pathEvent);
}
