#include "editor/tool_table.h"

#include <algorithm>

const std::vector<ToolInfo>& toolTable() {
    constexpr float kGroup = 4, kLastGroup = 8;
    // A tool's name, panel, key, picture, gap and help.
    static const std::vector<ToolInfo> table = {
        {Tool::Select, "Select", "Select", "1", 0, 0,
         "Select, drag and reshape.\nDrag node/curve point: move  (Alt: height)\n"
         "Drag road: bend  (Shift: move, Alt: raise)\nDouble-click road: add curve point"},
        {Tool::Roads, "Roads", "Roads", "2", 1, 0,
         "Draw roads (click to place points, Shift+click adds a curve point; snaps to nodes and roads)\n"
         "or paint decals (arrows, text, symbols) onto them."},
        {Tool::Lanes, "Lanes", "Lanes", "3", 7, 0,
         "Work lane by lane: select a lane, change lanes along a road (a lane ends, begins, is added,\n"
         "a turn pocket), add exits, entrances and lane splits, or join a road in as lanes.\n"
         "In this tool a click always picks a lane."},
        {Tool::Piers, "Piers", "Piers", "4", 8, kGroup,
         "Bridge piers under elevated roads: one where you click, or fill a road's elevated parts."},
        {Tool::Barriers, "Barriers", "Barriers", "5", 9, 0,
         "Guard rails, concrete barriers, parapets, cable barriers, noise walls, fences and bollards along roads."},
        {Tool::Tunnels, "Tunnels", "Tunnels", "6", 10, 0,
         "Tunnels along roads: click the start and the end; drag the ends. Roads joining inside open into them."},
        {Tool::Traffic, "Traffic", "Traffic", "7", 11, 0,
         "Directions, turns and signals: lane directions at intersections, which lane may turn where,\n"
         "what is allowed through each intersection, signal plans; conflicts are flagged."},
        {Tool::Scenarios, "Scenarios", "Scenarios", "", 12, kGroup,
         "Test situations for simulators (OpenSCENARIO): pick a template (cut-in, pedestrian, red light, highway merge...),\n"
         "click the ego's lane, then drag the actors and trigger distances; preview it and export."},
        {Tool::Prop, "Prop", "Props", "8", 2, kGroup,
         "Move the props on this map. A library of props is coming in a future update."},
        {Tool::Terrain, "Terrain", "Terrain", "9", 3, 0,
         "Sculpt terrain: brush a spot, edit a drawn area, or raise/lower/conform the ground along a road.\n"
         "Roads keep their own height."},
        {Tool::Water, "Water", "Water", "0", 4, 0,
         "Fill a basin into a lake, paint/carve ponds, fill an area, or carve a river along a path."},
        {Tool::Foliage, "Foliage", "Foliage", "", 5, 0,
         "Paint trees, bushes and rocks (any assets) with a scatter brush. Shift erases."},
        {Tool::Delete, "Delete", "Delete", "", 6, kLastGroup, "Click anything to delete it."},
    };
    return table;
}

const ToolInfo& toolInfo(Tool tool) {
    const std::vector<ToolInfo>& table = toolTable();
    const auto found = std::find_if(table.begin(), table.end(), [&](const ToolInfo& info) { return info.tool == tool; });
    return found == table.end() ? table.front() : *found;
}
