// The panel beside the rail: the settings of the active tool. The tools with larger panels have files of their own.

#include <imgui.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <string>

#include "editor/editor.h"
#include "editor/layout.h"
#include "editor/panels/fields.h"
#include "editor/panels/fixed_area.h"
#include "editor/panels/screen.h"
#include "editor/tool_table.h"
#include "editor/tools/placing_tools.h"
#include "editor/tools/select_tool.h"
#include "ui/theme.h"
#include "ui/widgets.h"

void uiSelectPanel(Editor&) {
    ImGui::TextWrapped(
        "Click to select whole objects: roads, points, intersections, piers, barriers, tunnels, props and signs. "
        "The Inspector on the right edits the selection.");
    note("Lanes are picked with the Lanes tool; the road Inspector lists them too.");
    ui::bullet("Drag a node or curve point to move it (Alt: height).");
    ui::bullet("Drag a road to bend it (Shift: move, Alt: raise).");
    ui::bullet("Double-click a road to add a curve point.");
    ui::bullet("Drop a node on another to join them.");
    ui::separatorText("Selecting several points");
    ui::bullet("%s", ui::sc("Cmd+click: add or remove a point."));
    ui::bullet("Shift+click: select every point along the roads from the last clicked point.");
    ui::bullet("%s", ui::sc("Drag on empty ground: box select (Shift/Cmd: add)."));
    ui::bullet("Drag any selected point to move the group (Alt: height).");
    ImGui::TextWrapped(
        "With several points selected, the Inspector shows group actions: raise/lower, level, even grade, smooth, "
        "move, rotate, spread, straighten, delete/dissolve.");
    ui::separatorText("Intersections");
    ImGui::TextWrapped(
        "Points where 3+ roads meet are intersections (square markers). Select one to set its control type "
        "(signals, stop, yield, roundabout...) and shape.");
    ui::bullet("Right-click for more actions.");
}

void uiPropPanel(Editor&) {
    ImGui::TextWrapped("A library of props is coming in a future update.");
    note("Props already on this map can still be clicked, dragged (Alt: height) and deleted.");
}

void uiDeletePanel(Editor&) {
    ImGui::TextWrapped("%s", ui::sc("Click a node, road, curve point, decal or prop to delete it. Undo with Cmd+Z."));
}

void uiToolPanel(Editor& editor) {
    const bool inProjectView = editor.mode == EditorMode::Project;
    const float top = ImGui::GetFrameHeight() + editorToolbarHeight();
    const char* title = editor.mode == EditorMode::View ? "View mode" : inProjectView ? "Project" : toolInfo(editor.tool).panel;
    const std::string name = std::string(title) + "###toolpanel";
    beginFixedArea({.name = name.c_str(),
                    .pos = ImVec2(inProjectView ? 0 : editorRailWidth(), top),
                    .size = ImVec2(editorSideWidth(), ImGui::GetIO().DisplaySize.y - top - editorStatusHeight()),
                    .padding = ImGui::GetStyle().WindowPadding,
                    .background = ui::kBg,
                    .flags = 0,
                    .open = &editor.screen->showToolPanel});
    startAtTop(int(editor.mode) << 8 | int(editor.tool));
    ImGui::PushTextWrapPos(0);
    if (editor.mode == EditorMode::View) {
        ImGui::TextWrapped(
            "The mouse moves the camera: left-drag orbits, right/middle-drag pans, the wheel zooms. WASD moves, "
            "Q/E rotate.");
        ImGui::TextWrapped("Clicking something selects it for the Inspector. Press Tab (or the pencil above) to edit.");
    } else if (inProjectView) {
        uiProjectPanel(editor);
    } else {
        toolInfo(editor.tool).settings(editor);
    }
    ImGui::PopTextWrapPos();
    ui::reportOverflow("panel");
    ImGui::End();
}
