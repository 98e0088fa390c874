#include "editor/tool_table.h"

#include <GLFW/glfw3.h>

#include <algorithm>
#include <iterator>

#include "editor/drag.h"
#include "editor/drive/drive.h"
#include "editor/editor.h"
#include "editor/tools/barrier_tool.h"
#include "editor/tools/end_handles.h"
#include "editor/tools/foliage_tool.h"
#include "editor/tools/lanes_modes.h"
#include "editor/tools/lanes_tool.h"
#include "editor/tools/pier_tool.h"
#include "editor/tools/placing_tools.h"
#include "editor/tools/road_tool.h"
#include "editor/tools/scenario_tool.h"
#include "editor/tools/select_tool.h"
#include "editor/tools/structure_tools.h"
#include "editor/tools/terrain_tool.h"
#include "editor/tools/traffic_tool.h"
#include "editor/tools/tunnel_tool.h"
#include "editor/tools/water_tool.h"

std::span<const ToolInfo> toolTable() {
    constexpr float kGroup = 4, kLastGroup = 8;
    static const ToolInfo table[] = {
        {.tool = Tool::Select,
         .name = "Select",
         .panel = "Select",
         .key = "1",
         .keyCode = GLFW_KEY_1,
         .art = ui::ToolArt::Select,
         .gap = 0,
         .counted = "select",
         .help = "Select, drag and reshape.\nDrag node/curve point: move  (Alt: height)\n"
                 "Drag road: bend  (Shift: move, Alt: raise)\nDouble-click road: add curve point",
         .input = [](Editor& editor, float) { selectToolInput(editor); },
         .settings = uiSelectPanel,
         .hint =
             [](const Editor&) {
                 return "SELECT  Cmd+click: add point | Shift+click: range | drag empty: box select | drag point(s): move (Alt "
                        "height) | "
                        "drag road: bend | RMB: menu";
             },
         .holds = {&kElementDrag, &kEndDrag, &kSelectionBox},
         .stop = stopBoxing},
        {.tool = Tool::Roads,
         .name = "Roads",
         .panel = "Roads",
         .key = "2",
         .keyCode = GLFW_KEY_2,
         .art = ui::ToolArt::Roads,
         .gap = 0,
         .counted = "roads",
         .help = "Draw roads (click to place points, Shift+click adds a curve point; snaps to nodes and roads)\n"
                 "or paint decals (arrows, text, symbols) onto them.",
         .input = [](Editor& editor, float) { roadsToolInput(editor); },
         .settings = uiRoadsPanel,
         .hint = roadsHint,
         .holds = {&kElementDrag},
         .stop = endDraw,
         .captures = drawingKeys},
        {.tool = Tool::Lanes,
         .name = "Lanes",
         .panel = "Lanes",
         .key = "3",
         .keyCode = GLFW_KEY_3,
         .art = ui::ToolArt::Lanes,
         .gap = 0,
         .counted = "lanes",
         .help = "Work lane by lane: select a lane, change lanes along a road (a lane ends, begins, is added,\n"
                 "a turn pocket), add exits, entrances and lane splits, or join a road in as lanes.\n"
                 "In this tool a click always picks a lane.",
         .input = [](Editor& editor, float) { lanesToolInput(editor); },
         .settings = uiLanesPanel,
         .hint = [](const Editor&) { return ""; },
         .holds = {&kLaneWidthDrag, &kLaneLineStroke},
         .undoBegun = undoOutline,
         .captures = outlineKeys,
         .actsOn = {SelKind::Road, SelKind::CurvePoint, SelKind::Lane, SelKind::Area}},
        {.tool = Tool::Piers,
         .name = "Piers",
         .panel = "Piers",
         .key = "4",
         .keyCode = GLFW_KEY_4,
         .art = ui::ToolArt::Piers,
         .gap = kGroup,
         .counted = "piers",
         .help = "Bridge piers under elevated roads: one where you click, or fill a road's elevated parts.",
         .input = [](Editor& editor, float) { pierToolInput(editor); },
         .settings = uiPierPanel,
         .hint = pierHint,
         .holds = {},
         .stop = cancelSpan,
         .undoBegun = undoSpan,
         .captures = spanKeys,
         .actsOn = {SelKind::Road, SelKind::CurvePoint, SelKind::Pier}},
        {.tool = Tool::Barriers,
         .name = "Barriers",
         .panel = "Barriers",
         .key = "5",
         .keyCode = GLFW_KEY_5,
         .art = ui::ToolArt::Barriers,
         .gap = 0,
         .counted = "barriers",
         .help = "Guard rails, concrete barriers, parapets, cable barriers, noise walls, fences and bollards along roads.",
         .input = [](Editor& editor, float) { barrierToolInput(editor); },
         .settings = uiBarrierPanel,
         .hint = barrierHint,
         .holds = {&kEndDrag},
         .stop = cancelSpan,
         .undoBegun = undoSpan,
         .captures = spanKeys,
         .actsOn = {SelKind::Road, SelKind::CurvePoint, SelKind::Barrier}},
        {.tool = Tool::Tunnels,
         .name = "Tunnels",
         .panel = "Tunnels",
         .key = "6",
         .keyCode = GLFW_KEY_6,
         .art = ui::ToolArt::Tunnels,
         .gap = 0,
         .counted = "tunnels",
         .help = "Tunnels along roads: click the start and the end; drag the ends. Roads joining inside open into them.",
         .input = [](Editor& editor, float) { tunnelToolInput(editor); },
         .settings = uiTunnelPanel,
         .hint = tunnelHint,
         .holds = {&kEndDrag},
         .stop = cancelSpan,
         .undoBegun = undoSpan,
         .captures = spanKeys,
         .actsOn = {SelKind::Road, SelKind::CurvePoint, SelKind::Tunnel}},
        {.tool = Tool::Traffic,
         .name = "Traffic",
         .panel = "Traffic",
         .key = "7",
         .keyCode = GLFW_KEY_7,
         .art = ui::ToolArt::Traffic,
         .gap = 0,
         .counted = "traffic",
         .help = "Directions, turns and signals: lane directions at intersections, which lane may turn where,\n"
                 "what is allowed through each intersection, signal plans; conflicts are flagged.\n"
                 "Routes: waypoints joined by the legal route. Drive: drop a car and test it all.",
         .input = [](Editor& editor, float) { trafficToolInput(editor); },
         .settings = uiTrafficPanel,
         .hint = trafficHint,
         .holds = {},
         .actsOn = {SelKind::Road, SelKind::CurvePoint, SelKind::Node, SelKind::Lane}},
        {.tool = Tool::Scenarios,
         .name = "Scenarios",
         .panel = "Scenarios",
         .key = "",
         .keyCode = 0,
         .art = ui::ToolArt::Scenarios,
         .gap = kGroup,
         .counted = "scenarios",
         .help =
             "Test situations for simulators (OpenSCENARIO): pick a template (cut-in, pedestrian, red light, highway merge...),\n"
             "click the ego's lane, then drag the actors and trigger distances; preview it and export.",
         .input = scenarioToolInput,
         .settings = uiScenarioPanel,
         .hint = scenarioHint,
         .holds = {&kScenarioDrag},
         .stop = stopPicking,
         .captures = [](const Editor& editor) -> CapturedKeys {
             const ScenarioWork& work = *editor.work->scenario;
             return {.escape = work.placingTemplate || work.pickingPoint || work.pathEvent >= 0};
         }},
        {.tool = Tool::Prop,
         .name = "Prop",
         .panel = "Props",
         .key = "8",
         .keyCode = GLFW_KEY_8,
         .art = ui::ToolArt::Prop,
         .gap = kGroup,
         .counted = "prop",
         .help = "Move the props on this map. A library of props is coming in a future update.",
         .input = [](Editor& editor, float) { propToolInput(editor); },
         .settings = uiPropPanel,
         .hint = [](const Editor&) { return "PROP  drag a prop to move it (Alt: height)"; },
         .holds = {&kElementDrag}},
        {.tool = Tool::Terrain,
         .name = "Terrain",
         .panel = "Terrain",
         .key = "9",
         .keyCode = GLFW_KEY_9,
         .art = ui::ToolArt::Terrain,
         .gap = 0,
         .counted = "terrain",
         .help = "Sculpt terrain: brush a spot, edit a drawn area, or raise/lower/conform the ground along a road.\n"
                 "Roads keep their own height.",
         .input = terrainToolInput,
         .settings = uiTerrainPanel,
         .hint = terrainHint,
         .holds = {&kTerrainStroke}},
        {.tool = Tool::Water,
         .name = "Water",
         .panel = "Water",
         .key = "0",
         .keyCode = GLFW_KEY_0,
         .art = ui::ToolArt::Water,
         .gap = 0,
         .counted = "water",
         .help = "Fill a basin into a lake, paint/carve ponds, fill an area, or carve a river along a path.",
         .input = [](Editor& editor, float) { waterToolInput(editor); },
         .settings = uiWaterPanel,
         .hint = waterHint,
         .holds = {&kWaterStroke},
         .stop = stopWater,
         .undoBegun = undoWater,
         .captures = waterKeys},
        {.tool = Tool::Foliage,
         .name = "Foliage",
         .panel = "Foliage",
         .key = "",
         .keyCode = 0,
         .art = ui::ToolArt::Foliage,
         .gap = 0,
         .counted = "foliage",
         .help = "Paint trees, bushes and rocks (any assets) with a scatter brush. Shift erases.",
         .input = foliageToolInput,
         .settings = uiFoliagePanel,
         .hint =
             [](const Editor&) { return "FOLIAGE  hold LMB to scatter the foliage set | Shift: erase | avoids roads & water"; },
         .holds = {&kFoliageStroke}},
        {.tool = Tool::Delete,
         .name = "Delete",
         .panel = "Delete",
         .key = "",
         .keyCode = 0,
         .art = ui::ToolArt::Delete,
         .gap = kLastGroup,
         .counted = "delete",
         .help = "Click anything to delete it.",
         .input = [](Editor& editor, float) { deleteToolInput(editor); },
         .settings = uiDeletePanel,
         .hint = [](const Editor&) { return "DELETE  click on node, road, curve point, decal, sign or prop"; },
         .holds = {}},
    };
    static_assert(std::size(table) == kToolCount, "a tool has no row");
    return table;
}

const ToolInfo& toolInfo(Tool tool) {
    const std::span<const ToolInfo> table = toolTable();
    const auto found = std::find_if(table.begin(), table.end(), [&](const ToolInfo& info) { return info.tool == tool; });
    return found == table.end() ? table.front() : *found;
}

void switchTool(Editor& editor, Tool tool) {
    stopTool(editor);
    editor.tool = tool;
    editor.mode = EditorMode::Edit;
}

void stopTool(Editor& editor) {
    editor.work->driving->dropping = false;
    if (const auto stop = toolInfo(editor.tool).stop) stop(editor);
}

CapturedKeys capturedKeys(const Editor& editor) {
    const auto captures = toolInfo(editor.tool).captures;
    return captures ? captures(editor) : CapturedKeys();
}
