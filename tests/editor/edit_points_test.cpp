// Operations on several selected points: three curve points of one road.

#include <gtest/gtest.h>

#include <glm/geometric.hpp>

#include "editor/edit_points.h"
#include "support/maps.h"
#include "support/panel_frames.h"

TEST(EditPoints, EachOperationDoesWhatItSays) {
    using Op = BulkOp;
    using Points = std::vector<glm::vec3>;
    const Points slope{{0, 0, 0}, {10, 5, 0}, {30, 3, 0}};
    const Points bend{{0, 1, 0}, {10, 2, 6}, {20, 3, 0}};
    const struct {
        const char* name;
        Op op;
        float amount;
        Points before, after;
    } cases[] = {
        {"raise", Op::Raise, -2, slope, {{0, -2, 0}, {10, 3, 0}, {30, 1, 0}}},
        {"set height", Op::SetHeight, 7, slope, {{0, 7, 0}, {10, 7, 0}, {30, 7, 0}}},
        {"level", Op::Level, 0, bend, {{0, 2, 0}, {10, 2, 6}, {20, 2, 0}}},
        {"on terrain", Op::OnTerrain, 0.5f, bend, {{0, 0.5f, 0}, {10, 0.5f, 6}, {20, 0.5f, 0}}},
        {"even grade", Op::EvenGrade, 0, slope, {{0, 0, 0}, {10, 1, 0}, {30, 3, 0}}},
        {"smooth", Op::Smooth, 0, {{0, 0, 0}, {10, 16, 0}, {20, 0, 0}}, {{0, 0, 0}, {10, 1, 0}, {20, 0, 0}}},
        {"move", Op::Move, 0, bend, {{1, 3, 3}, {11, 4, 9}, {21, 5, 3}}},
        {"rotate", Op::Rotate, 90, {{0, 0, 0}, {10, 1, 0}, {20, 2, 0}}, {{10, 0, -10}, {10, 1, 0}, {10, 2, 10}}},
        {"spread", Op::Spread, 2, bend, {{-10, 1, -2}, {10, 2, 10}, {30, 3, -2}}},
        {"straighten", Op::Straighten, 0, bend, {{0, 1, 0}, {10, 2, 0}, {20, 3, 0}}},
    };
    PanelFrames panel(crossingMap());
    Editor& editor = panel.editor;
    Road& road = editor.network.roads[0];
    editor.selectedPoints = {{SelKind::Node, 999, -1}};
    for (int i = 0; i < 3; ++i) editor.selectedPoints.push_back({SelKind::CurvePoint, road.id, i});
    for (const auto& c : cases) {
        editor.network.terrain = {};  // the last one may have dug
        road.ctrl = c.before;
        bulkOp(editor, c.op, c.amount, {1, 2, 3});
        for (int i = 0; i < 3; ++i) EXPECT_NEAR(0, glm::distance(c.after[i], road.ctrl[i]), 1e-4f) << c.name << " " << i;
    }
    EXPECT_EQ(std::size(cases), editor.undoStack.size());
}
