#include "editor/give_up_drag.h"

#include <imgui_internal.h>  // lets go of a field

#include <utility>

#include "editor/editor.h"
#include "editor/tools/end_handles.h"
#include "editor/tools/foliage_tool.h"
#include "editor/tools/lanes_tool.h"
#include "editor/tools/road_tool.h"
#include "editor/tools/scenario_tool.h"
#include "editor/tools/select_tool.h"
#include "editor/tools/terrain_tool.h"
#include "editor/tools/water_tool.h"

namespace {

// As if it had never been made.
void abandonStep(Editor& editor) {
    const bool saved = !editor.dirty;  // in the middle of the drag
    editor.undo();
    editor.redoStack = std::exchange(editor.redoBeforePush, {});
    editor.dirty = editor.dirtyBeforePush || saved;
}

// A number, a slider or a lane's edge in a panel.
bool giveUpField(Editor& editor) {
    if (!ImGui::IsMouseDown(0) || !ImGui::IsAnyItemActive() || drawingRoad(editor)) return false;
    if (editor.stepGoesOn) abandonStep(editor);
    ImGui::ClearActiveID();
    return true;
}

}  // namespace

bool giveUpDrag(Editor& editor) {
    if (giveUpField(editor)) return true;
    const Drag drag = editor.drag;
    EndHandles& ends = *editor.work->endHandles;
    LanesWork& lanes = *editor.work->lanes;
    ScenarioWork& scenario = *editor.work->scenario;
    TerrainWork& terrain = *editor.work->terrain;
    WaterWork& water = *editor.work->water;
    bool& painting = editor.work->foliage->painting;
    bool& boxing = editor.work->select->boxSelecting;

    // These have made an undo step already.
    const bool changed = drag.moved || (ends.dragging && ends.moved) || lanes.widthEdit.dragging || scenario.handleMoved ||
                         terrain.brushActive || water.brushActive || painting;
    const bool held = changed || drag.active || ends.dragging || lanes.paintStroke.active || scenario.draggingHandle ||
                      terrain.dragging || water.dragging || boxing;
    if (!held) return false;
    if (changed) abandonStep(editor);
    if (drag.moved && drag.grabS > 0) editor.sel = {SelKind::Road, drag.target.id, -1};  // not the point that bent it

    editor.drag = {};
    ends = {};
    lanes.widthEdit = {};
    lanes.paintStroke = {};
    scenario.draggingHandle = scenario.handleMoved = false;
    scenario.dragHandle = {};
    scenario.dragged = {};
    terrain.brushActive = terrain.dragging = water.brushActive = water.dragging = painting = boxing = false;
    terrain.stroke.clear();
    water.stroke.clear();
    return true;
}
