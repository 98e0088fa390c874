#include "editor/overlay/map_overlay.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "editor/overlay/map_pen.h"
#include "editor/tools/structure_tools.h"
#include "editor/tools/traffic_tool.h"
#include "support/map_clicks.h"
#include "support/maps.h"

namespace {

struct StructureMarks : testing::Test {
    StructureMarks() { editor.mode = EditorMode::Edit; }

    // Whether anything is drawn in a colour.
    bool shows(ImU32 colour) {
        bool found = false;
        clicks.frames.frame([&] {
            ImDrawList* list = ImGui::GetBackgroundDrawList();
            drawStructureMarks({editor, list});
            if (editor.tool == Tool::Traffic) drawTrafficMarks({editor, list});
            found = std::any_of(list->VtxBuffer.begin(), list->VtxBuffer.end(),
                                [&](const ImDrawVert& vertex) { return vertex.col == colour; });
        });
        return found;
    }
    uint32_t road(int i) const { return editor.network.roads[i].id; }

    MapClicks clicks{crossingMap()};
    Editor& editor = clicks.editor;
};

}  // namespace

TEST_F(StructureMarks, AMovementIsGreenOrRedAsItIsAllowed) {
    editor.tool = Tool::Traffic;
    Node& node = editor.network.nodes.front();
    node.banned = {{road(0), road(1)}};
    const struct {
        int from, to;
        bool allowed;
    } cases[] = {{0, 1, false}, {1, 0, true}, {2, 2, true}};
    for (const auto& c : cases) {
        editor.work->traffic->hover = {TrafficHover::Movement, node.id, road(c.from), road(c.to), -1};
        EXPECT_EQ(c.allowed, shows(kGoMark));
        EXPECT_EQ(!c.allowed, shows(kStopMark));
    }
}

TEST_F(StructureMarks, ATunnelTooShortToPlaceIsRed) {
    editor.tool = Tool::Tunnels;
    editor.work->structure->pending = true;
    editor.work->structure->pendingRoad = road(0);
    editor.work->structure->pendingS = 50;
    editor.hover = {SelKind::Road, road(0), -1, {}, 53.9f, 0, 100};
    EXPECT_TRUE(shows(kStopMark));
    editor.hover.s = 46;
    EXPECT_FALSE(shows(kStopMark));
}

TEST_F(StructureMarks, EndsCanBeGrabbedWhereTheirToolIsActive) {
    editor.network.barriers = {{900, road(0), BarrierKind::GuardRail, 20, 60}};
    editor.sel = {SelKind::Barrier, 900, -1};
    for (const auto& [tool, handles] : {std::pair(Tool::Select, true), {Tool::Barriers, true}, {Tool::Roads, false}}) {
        editor.tool = tool;
        EXPECT_EQ(handles, shows(kHandleFill));
    }
}
