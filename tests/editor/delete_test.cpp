#include <gtest/gtest.h>

#include "editor/delete.h"
#include "editor/editor.h"
#include "editor/routes.h"
#include "editor/tools/traffic_tool.h"
#include "support/imgui_frames.h"
#include "support/maps.h"

namespace {

struct Delete : testing::Test {
    Delete() {
        editor.geoCache.gpu = false;
        map = crossingMap();
        editor.geoCache.update(map);
    }

    ImGuiFrames frames;
    Renderer renderer;
    Editor editor{renderer};
    Network& map = editor.network;
};

}  // namespace

TEST_F(Delete, ANodeGoesWithItsRoadsAndTheirLooseEnds) {
    const uint32_t west = map.nodes[1].id;
    editor.sel = {SelKind::Node, west, -1};
    deleteSelection(editor);
    EXPECT_EQ(3u, map.roads.size());
    EXPECT_EQ(4u, map.nodes.size());
    deleteHit(editor, {SelKind::Node, map.nodes[0].id});
    EXPECT_TRUE(map.roads.empty());
    EXPECT_TRUE(map.nodes.empty());
    EXPECT_EQ(2u, editor.undoStack.size());
}

TEST_F(Delete, WhatLiesBeyondADeletedBendStays) {
    Road& road = map.roads[0];  // 100 m to the junction
    road.ctrl = {{-80, 0, 30}, {-60, 0, 0}};
    map.signs.emplace_back().road = road.id;
    map.signs[0].s = map.roadCurve(road).length - 10;
    deleteHit(editor, {SelKind::CurvePoint, road.id, 0});
    EXPECT_NEAR(90, map.signs[0].s, 0.1f);
    editor.undo();
    EXPECT_GT(map.signs[0].s, 100);
}

TEST_F(Delete, SeveralPointsGoWhateverTheirOrder) {
    Road& road = map.roads[0];
    road.ctrl = {{-80, 0, 0}, {-60, 0, 0}, {-40, 0, 0}, {-20, 0, 0}};
    editor.selectedPoints = {
        {SelKind::CurvePoint, road.id, 0}, {SelKind::CurvePoint, road.id, 3}, {SelKind::CurvePoint, road.id, 1}};
    deleteSelection(editor);
    EXPECT_EQ((std::vector<glm::vec3>{{-40, 0, 0}}), road.ctrl);
    EXPECT_TRUE(editor.selectedPoints.empty());
}

TEST_F(Delete, ARoadKeepsItsLastLane) {
    map.roads[0].profile = lanesProfile({-1, -1, 1});
    const uint32_t road = map.roads[0].id;
    editor.selectedLanes = {{SelKind::Lane, road, 0}, {SelKind::Lane, road, 2}, {SelKind::Lane, road, 1}};
    editor.sel = editor.selectedLanes[1];
    deleteSelection(editor);
    EXPECT_EQ(1, laneCount(map.roads[0].profile));
    EXPECT_EQ(-1, map.roads[0].profile.lanes[0].dir);
}

TEST_F(Delete, ThePinnedBoundaryStaysWhereItIs) {
    Road& road = map.roads[0];
    road.profile = builtinProfile("Highway 3+3");
    road.profile.pin = 5;
    const float median = road.profile.pinAt();
    editor.sel = {SelKind::Lane, road.id, 8};
    deleteSelection(editor);
    EXPECT_EQ(10, laneCount(road.profile));
    EXPECT_EQ(median, road.profile.pinAt());
}

TEST_F(Delete, TheSelectedWaypointOfARouteGoesFirst) {
    map.routes = {{"Route", std::vector<ScenarioPoint>(3)}};
    editor.tool = Tool::Traffic;
    editor.trafficTool->routesMode = true;
    editor.work->routes->selected = 0;
    editor.work->routes->selectedWaypoint = 2;
    editor.sel = {SelKind::Road, map.roads[0].id, -1};
    for (const int selected : {1, 0, -1}) {
        deleteSelection(editor);
        EXPECT_EQ(selected, editor.work->routes->selectedWaypoint);
    }
    EXPECT_EQ(4u, map.roads.size());
}
