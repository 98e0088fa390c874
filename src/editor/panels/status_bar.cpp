// The bar at the bottom: what the mouse does now, the last message or the pointer's coordinates; and the statistics.

#include <imgui.h>

#include <algorithm>
#include <cstdio>
#include <string>
#include <string_view>

#include "editor/camera_input.h"
#include "editor/editor.h"
#include "editor/layout.h"
#include "editor/panels/fixed_area.h"
#include "editor/panels/georeference.h"
#include "editor/panels/screen.h"
#include "editor/tools/road_tool.h"
#include "editor/tools/scenario_tool.h"
#include "editor/tools/structure_tools.h"
#include "editor/tools/terrain_tool.h"
#include "editor/tools/traffic_tool.h"
#include "editor/tools/water_tool.h"
#include "ui/fonts.h"
#include "ui/theme.h"
#include "ui/widgets.h"

namespace {

const char* roadsHint(const Editor& editor) {
    if (editor.roadTool->roadsMode == RoadsMode::Decals)
        return "ROADS / DECALS  click road to paint | R: rotate 90 (Shift 15) | Alt: no lane snap | drag existing decal to move";
    if (editor.roadTool->roadsMode == RoadsMode::Signs)
        return "ROADS / SIGNS  click beside a road to place (faces the traffic on that side) | R: face the other way | "
               "drag a sign to move it";
    if (editor.work->road->drawing)
        return "DRAW  click: place point | Shift+click: curve point | Backspace: remove curve point | RMB/Enter/Esc: finish";
    return "DRAW  click on ground, a node or a road to start";
}

const char* terrainHint(const Editor& editor) {
    if (editor.terrainTool->terrainTarget == TerrainTarget::Spot)
        return "TERRAIN brush  hold LMB to sculpt | Shift: invert raise/lower | RMB-drag orbit";
    if (editor.terrainTool->terrainTarget == TerrainTarget::Area)
        return "TERRAIN area  drag: draw area | click inside: apply (Shift: invert) | click outside: clear";
    return "TERRAIN road  click road: raise ground | Shift: lower | Alt: conform to road";
}

const char* waterHint(const Editor& editor) {
    switch (editor.waterTool->waterMode) {
        case WaterMode::Fill:
            return editor.work->water->fillArmed
                       ? "WATER fill  move mouse up/down: level (Shift fine, snaps to nearby water / rim) | "
                         "click or Enter: fill | Esc: cancel"
                       : "WATER fill  click inside a basin, then set the level with the mouse";
        case WaterMode::Brush:
            return "WATER brush  hold LMB to paint (and carve) water | Shift: erase | Alt+click: sample level";
        case WaterMode::Area:
            return "WATER area  drag a rectangle/lasso to create a pond | Shift+drag: remove water";
        default:
            return "WATER river  click points along the course | Enter/double-click/RMB: carve | Backspace: undo point";
    }
}

const char* toolHint(const Editor& editor) {
    switch (editor.tool) {
        case Tool::Select:
            return "SELECT  Cmd+click: add point | Shift+click: range | drag empty: box select | drag point(s): move (Alt "
                   "height) | "
                   "drag road: bend | RMB: menu";
        case Tool::Roads:
            return roadsHint(editor);
        case Tool::Piers:
            return editor.structureTools->pierFill ? "PIERS  click a road: fill its elevated parts | click a pier: select"
                                                   : "PIERS  click a road: place a pier | click a pier: select";
        case Tool::Barriers:
            return editor.work->structure->infraPending
                       ? "BARRIERS  click where it ends | Esc: cancel"
                       : "BARRIERS  click a road: place (type and place from the panel) | click a barrier: select, "
                         "drag its ends";
        case Tool::Tunnels:
            return editor.work->structure->infraPending
                       ? "TUNNELS  click where it ends | Esc: cancel"
                       : "TUNNELS  click the start on a road, then the end | select one to drag its ends";
        case Tool::Traffic:
            return editor.trafficTool->routesMode
                       ? "ROUTES  click a lane: a waypoint (after the selected one) | click a waypoint: select it | "
                         "the route joins them by the legal way"
                       : "TRAFFIC  click a node | lane arrow: turn the lane round | movement: lane may / may not "
                         "turn (Alt: whole road)";
        case Tool::Scenarios:
            return editor.work->scenario->placingTemplate
                       ? "SCENARIOS  click the lane the ego starts on | Esc: cancel"
                       : "SCENARIOS  drag an actor along / across lanes | drag a ring: trigger distance | "
                         "Shift+wheel on an actor: speed";
        case Tool::Prop:
            return "PROP  drag a prop to move it (Alt: height)";
        case Tool::Terrain:
            return terrainHint(editor);
        case Tool::Water:
            return waterHint(editor);
        case Tool::Foliage:
            return "FOLIAGE  hold LMB to scatter the foliage set | Shift: erase | avoids roads & water";
        case Tool::Delete:
            return "DELETE  click on node, road, curve point, decal, sign or prop";
        default:  // the Lanes tool shows its own hints
            return "";
    }
}

const char* hint(const Editor& editor) {
    if (editor.mode == EditorMode::View)
        return "VIEW  LMB orbit | RMB/MMB pan | wheel zoom | WASD move | Q/E rotate | click selects | Tab: edit";
    if (editor.mode == EditorMode::Project)
        return "PROJECT  drag maps to arrange | R: turn | drag/click empty space: new map, Enter: create, Esc: discard | "
               "double-click: edit | wheel zoom | RMB/WASD pan | P: back";
    return editor.spaceHeld ? "Space held: LMB orbit, RMB pan" : toolHint(editor);
}

std::string rightText(Editor& editor) {
    if (editor.toastSeconds > 0) return editor.toastText;
    std::string text = cursorCoordinates(editor);
    if (!text.empty()) return text;
    char buffer[128];
    std::snprintf(buffer, sizeof buffer, "%.0f fps | rebuild %.2f ms (%d roads, %d junctions)", editor.frameRate,
                  editor.lastRebuildMs, int(editor.lastRebuild & 0xffffffff), int(editor.lastRebuild >> 32));
    return buffer;
}

float widthOf(std::string_view text) { return ImGui::CalcTextSize(text.data(), text.data() + text.size()).x; }

// As many of the hint's parts as fit: the first ones matter most.
std::string_view fitting(std::string_view text, float width) {
    while (!text.empty() && widthOf(text) > width) {
        const size_t cut = text.rfind(" | ");
        text = cut == std::string_view::npos ? std::string_view() : text.substr(0, cut);
    }
    return text;
}

void coloured(const ImVec4& colour, std::string_view text) {
    ImGui::PushStyleColor(ImGuiCol_Text, colour);
    ImGui::TextUnformatted(text.data(), text.data() + text.size());
    ImGui::PopStyleColor();
    ImGui::SameLine(0, 16 * ui::dpi());
}

void statisticsWindow(Editor& editor) {
    const float gap = 12 * ui::dpi();
    ImGui::SetNextWindowPos(
        ImVec2(editorRailWidth() + editorSideWidth() + gap, ImGui::GetFrameHeight() + editorToolbarHeight() + gap),
        ImGuiCond_FirstUseEver);
    if (ui::beginFloating("Statistics", &editor.screen->showStats,
                          ImGuiWindowFlags_AlwaysAutoResize | ImGuiWindowFlags_NoSavedSettings | ImGuiWindowFlags_NoCollapse)) {
        size_t vertices = 0, triangles = 0;
        for (const auto& [id, road] : editor.geoCache.roads) {
            vertices += road.mesh.surfVerts.size() + road.mesh.markVerts.size();
            triangles += (road.mesh.surfIndices.size() + road.mesh.markIndices.size()) / 3;
        }
        for (const auto& [id, node] : editor.geoCache.nodes) {
            vertices += node.mesh.surfVerts.size();
            triangles += node.mesh.surfIndices.size() / 3;
        }
        ImGui::Text("Roads %zu  Nodes %zu", editor.network.roads.size(), editor.network.nodes.size());
        ImGui::Text("Vertices %zu  Triangles %zu", vertices, triangles);
        ImGui::Text("Last rebuild: %.3f ms", editor.lastRebuildMs);
        ImGui::Text("Undo depth %zu", editor.undoStack.size());
    }
    ImGui::End();
}

}  // namespace

void uiStatus(Editor& editor) {
    const ImVec2 display = ImGui::GetIO().DisplaySize;
    const float s = ui::dpi(), height = editorStatusHeight(), margin = 12 * s, text = ImGui::GetTextLineHeight();
    beginFixedArea({.name = "##status",
                    .pos = ImVec2(0, display.y - height),
                    .size = ImVec2(display.x, height),
                    .padding = ImVec2(margin, std::max(0.f, (height - text) / 2)),
                    .background = ui::kBgDeep});
    const float top = display.y - height + 0.5f;
    edgeLine(ImVec2(0, top), ImVec2(display.x, top));

    const std::string right = rightText(editor);
    needGlyphs(right);
    const float rightEdge = display.x - margin, rightWidth = widthOf(right);
    if (editor.cursorOffTerrain) coloured(ui::kWarn, "Outside this map's boundary");
    if (editor.view2D && editor.mode != EditorMode::Project) {
        const bool all = topLevel(editor) <= editor.levelCeiling;
        coloured(ui::kAccent, "2D  level " + (all ? std::string("all") : std::to_string(int(editor.levelCeiling)) + " m"));
    }
    coloured(ui::kText, fitting(ui::sc(hint(editor)), rightEdge - rightWidth - 20 * s - ImGui::GetCursorPosX()));
    ImGui::SetCursorPosX(std::max(rightEdge - rightWidth, ImGui::GetCursorPosX()));
    coloured(editor.toastSeconds > 0 ? ui::kText : ui::kTextDim, right);
    if (ImGui::GetItemRectMax().x > display.x) ui::tip(right.c_str());
    ImGui::End();
    if (editor.screen->showStats) statisticsWindow(editor);
}
