// Two quick clicks with tools that know only single ones.

#include "editor/clicks.h"

#include <gtest/gtest.h>

#include "editor/tools/placing_tools.h"
#include "editor/tools/structure_tools.h"
#include "editor/tools/traffic_tool.h"
#include "support/map_clicks.h"
#include "support/maps.h"

namespace {

void quickClicks(MapClicks& map, std::initializer_list<glm::vec3> places) {
    map.rest();
    for (const glm::vec3& place : places) {
        map.moveTo(place);
        map.button(0, true);
        map.button(0, false);
    }
}

}  // namespace

// The second click lies 5 px beside the first. The streets are 7 m wide.
TEST(Clicks, AQuickSecondOneCountsWhereTheFirstHadNothingToDo) {
    const struct {
        const char* tool;
        MapClicks::ToolInput input;
        float halfHeight;
        glm::vec3 missed, met;
    } cases[] = {
        {"delete a road", &deleteToolInput, 150, {-50, 0, 7.4f}, {-50, 0, 5}},
        {"place a sign", &signToolInput, 150, {-50, 0, 9.4f}, {-50, 0, 7}},
        {"forbid a turn", &trafficToolInput, 30, {0, 0, 0.7f}, {0, 0, 1.2f}},  // first on the junction's mark
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.tool);
        Network land = crossingMap();
        for (Road& road : land.roads) road.profile = lanesProfile({-1, 1});
        MapClicks map(std::move(land), c.input);
        Editor& editor = map.editor;
        editor.mode = EditorMode::Edit;
        editor.tool = Tool::Traffic;
        editor.trafficJunctions = {editor.network.nodes.front().id};
        editor.camera.halfHeight = c.halfHeight;
        quickClicks(map, {c.missed, c.missed});
        EXPECT_EQ(0u, editor.undoStack.size());
        quickClicks(map, {c.missed, c.met, c.met});
        EXPECT_EQ(1u, editor.undoStack.size());
    }
}
