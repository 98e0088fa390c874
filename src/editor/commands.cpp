#include "editor/commands.h"

#include <algorithm>

#include "editor/camera_input.h"
#include "editor/clipboard.h"
#include "editor/delete.h"
#include "editor/dialogs.h"
#include "editor/drive/drive.h"
#include "editor/fixes.h"
#include "editor/framing.h"
#include "editor/list_places.h"
#include "editor/map_save.h"
#include "editor/panels/accessibility.h"
#include "editor/panels/compare.h"
#include "editor/panels/export_dialog.h"
#include "editor/panels/export_job.h"
#include "editor/panels/georeference.h"
#include "editor/panels/history.h"
#include "editor/panels/junction_editor.h"
#include "editor/panels/map_size.h"
#include "editor/panels/odr_inspector.h"
#include "editor/panels/screen.h"
#include "editor/panels/tour.h"
#include "editor/panels/validation.h"
#include "editor/projects.h"
#include "editor/routes.h"
#include "editor/tool_table.h"
#include "editor/tools/measure_tool.h"
#include "editor/tools/road_tool.h"
#include "editor/tools/scenario_tool.h"
#include "editor/tools/structure_tools.h"
#include "editor/tools/traffic_tool.h"

void openScenario(Editor& editor, int scenario) {
    switchTool(editor, Tool::Scenarios);
    selectScenario(editor, scenario);
}

void toggleEditing(Editor& editor) {
    editor.mode = editor.mode == EditorMode::Edit ? EditorMode::View : EditorMode::Edit;
    stopTool(editor);
}

void toggleProjectView(Editor& editor) {
    if (!editor.projects->currentProject) return;
    stopTool(editor);
    if (editor.mode == EditorMode::Project) {
        editor.mode = editor.projects->prevMode;
        return;
    }
    finishSave(editor);  // the project view, too, writes maps
    editor.projects->prevMode = editor.mode;
    editor.mode = EditorMode::Project;
    editor.projects->selectedWorld = editor.projects->currentWorld;
    showOpenMap(editor);
}

void saveMap(Editor& editor) {
    if (editor.projects->currentProject && editor.mapPath.empty() && !editor.dirty)
        return editor.toast("No map is being edited: the project itself is saved with every change", 4);
    if (editor.mapSave->job.valid())
        editor.mapSave->again = true;
    else if (editor.mapPath.empty())
        saveAsDialog(editor);
    else
        saveSoon(editor, editor.mapPath);
}

void showValidationPanel(Editor& editor, bool shown) {
    editor.validationWindow->showValidation = shown;
    editor.work->findings->revalidate = shown;
}

uint32_t chosenJunction(const Editor& editor) {
    uint32_t id = 0;
    if (editor.sel.kind == SelKind::Node)
        id = editor.sel.id;
    else if (editor.trafficJunctions.size() == 1)
        id = editor.trafficJunctions.front();
    const Node* node = id ? editor.network.node(id) : nullptr;
    return node && node->isIntersection(editor.network) ? id : 0;
}

void ask(Editor& editor, Editor::Request request, std::string path) {
    editor.mainRequest = request;
    editor.mainRequestPath = std::move(path);
}

namespace {

using Command = Command;

constexpr int kMostFixes = 30;
constexpr size_t kMessageLength = 70;

const char* const kNeedsMap = "Open a map first";

struct CommandList {
    Editor& editor;
    std::vector<Command> rows = {};

    // Without a map there is nothing to work on.
    std::string noMap() const { return editor.documentOpen && editor.mode != EditorMode::Project ? "" : kNeedsMap; }

    void add(const char* category, std::string label, ui::Icon icon, const char* shortcut, std::string reason,
             std::function<void()> action, int art = -1) {
        rows.push_back({category, std::move(label), std::move(reason), shortcut, icon, art, std::move(action)});
    }
    void onMap(const char* category, std::string label, ui::Icon icon, const char* shortcut, std::function<void()> action) {
        add(category, std::move(label), icon, shortcut, noMap(), std::move(action));
    }
    void always(const char* category, std::string label, ui::Icon icon, const char* shortcut, std::function<void()> action) {
        add(category, std::move(label), icon, shortcut, "", std::move(action));
    }
};

void toolCommands(CommandList& list) {
    Editor& editor = list.editor;
    for (const ToolInfo& info : toolTable())
        list.add(
            "Tool", std::string(info.name) + " tool", ui::Icon::Palette, info.key, list.noMap(),
            [&editor, tool = info.tool] { switchTool(editor, tool); }, info.art);
}

void fileCommands(CommandList& list) {
    Editor& editor = list.editor;
    list.onMap("File", "Save", ui::Icon::Open, "Cmd+S", [&] { saveMap(editor); });
    list.onMap("File", "Save as...", ui::Icon::Open, "Cmd+Shift+S", [&] { saveAsDialog(editor); });
    list.always("File", "Open map...", ui::Icon::Open, "Cmd+O", [&] { openMapDialog(editor); });
    list.always("File", "New map...", ui::Icon::Plus, "Cmd+N", [&] { ask(editor, Editor::kNewMap); });
    list.always("File", "Main menu", ui::Icon::Home, "Cmd+W", [&] { ask(editor, Editor::kShowHome); });
    list.always("File", "Import OpenStreetMap (.osm) as a new map...", ui::Icon::Map, "",
                [&] { importDialog(editor, kImportOsmDialog); });
    list.always("File", "Import OpenDRIVE (.xodr) as a new map...", ui::Icon::Map, "",
                [&] { importDialog(editor, kImportOpenDriveDialog); });
    list.onMap("File", "Import a heightmap onto this map...", ui::Icon::Terrain, "",
               [&] { importDialog(editor, kImportHeightmapDialog); });
    for (int i = 0; i < int(exportFormats().size()); ++i)
        list.onMap("Export", std::string("Export ") + exportFormatName(i), ui::Icon::Map, "", [&editor, i] {
            editor.exportDialog->exportFormat = i;
            editor.exportDialog->exportPopupRequest = true;
        });
}

void editCommands(CommandList& list) {
    Editor& editor = list.editor;
    const auto unless = [&](bool possible, const char* reason) -> std::string {
        const std::string noMap = list.noMap();
        return !noMap.empty() ? noMap : possible ? "" : reason;
    };
    list.add("Edit", "Undo", ui::Icon::Undo, "Cmd+Z", unless(!editor.undoStack.empty(), "Nothing to undo"),
             [&] { editor.undo(); });
    list.add("Edit", "Redo", ui::Icon::Redo, "Cmd+Shift+Z", unless(!editor.redoStack.empty(), "Nothing to redo"),
             [&] { editor.redo(); });
    list.onMap("Edit", "History and snapshots", ui::Icon::History, "", [&] { editor.historyWindow->historyOpen = true; });
    const bool selected = editor.sel.kind != SelKind::None || !editor.selectedPoints.empty();
    list.add("Edit", "Delete selection", ui::Icon::Delete, "Del", unless(selected, "Select something first"),
             [&] { deleteSelection(editor); });
    list.add("Edit", "Copy selected roads", ui::Icon::Copy, "Cmd+C", unless(!pickedRoads(editor).empty(), "Select roads first"),
             [&] { copyRoads(editor); });
    list.add("Edit", "Paste roads", ui::Icon::Copy, "Cmd+V",
             unless(clipboardHasRoads(), "Copy roads first (from this map or another)"), [&] { pasteRoads(editor); });

    const bool road = editor.sel.kind == SelKind::Road || editor.sel.kind == SelKind::CurvePoint;
    const uint32_t id = editor.sel.id;
    list.add("Road", "Reverse the selected road", ui::Icon::SwapDirection, "", unless(road, "Select a road first"),
             [&editor, id] { edit(editor, [&](Network& map) { map.reverseRoad(id); }); });
    list.add("Road", "Match the neighbouring road's lanes", ui::Icon::Road, "", unless(road, "Select a road first"),
             [&editor, id] { matchNeighbour(editor, id); });
}

void viewCommands(CommandList& list) {
    Editor& editor = list.editor;
    list.onMap("View", editor.view2D ? "3D view" : "2D view", ui::Icon::View3D, "B", [&] { set2D(editor, !editor.view2D); });
    list.onMap("View", editor.mode == EditorMode::Edit ? "View mode" : "Edit mode", ui::Icon::Eye, "Tab",
               [&] { toggleEditing(editor); });
    list.onMap("View", "Linework look", ui::Icon::Edit, "V", [&] {
        editor.linework = !editor.linework;
        editor.semanticLook = false;
    });
    list.onMap("View", "Semantic look", ui::Icon::Layers, "Shift+V", [&] { editor.semanticLook = !editor.semanticLook; });
    list.onMap("View", "Frame selection / all", ui::Icon::Search, "F", [&] { frameSelection(editor); });
    list.always("View", editor.screen->showUi ? "Hide the UI" : "Show the UI", ui::Icon::Eye, "H",
                [&] { editor.screen->showUi = !editor.screen->showUi; });
    list.onMap("View", "Traffic overlay (every road)", ui::Icon::Road, "",
               [&] { editor.trafficTool->trafficOverlay = !editor.trafficTool->trafficOverlay; });
    list.onMap("View", "Compare with a snapshot or map...", ui::Icon::Compare, "",
               [&] { editor.compareWindow->compareOpen = true; });
    list.onMap("Map", "Georeference and underlays...", ui::Icon::Layers, "", [&] { editor.geoWindow->showGeoWindow = true; });
    list.onMap("Map", "Map size...", ui::Icon::Grid, "", [&] { editor.mapSize->mapSizePopupRequest = true; });
}

void checkCommands(CommandList& list) {
    Editor& editor = list.editor;
    list.onMap("Check", "Validation", ui::Icon::Tick, "", [&] { showValidationPanel(editor, true); });
    list.onMap("Check", "Deep check now (OpenDRIVE)", ui::Icon::Tick, "", [&] {
        editor.validationWindow->showValidation = true;
        checkNow(editor, true);
    });
    const uint32_t junction = chosenJunction(editor);
    list.add("Check", "Junction Editor", ui::Icon::Junction, "", junction ? "" : "Select a junction first (or double-click one)",
             [&editor, junction] { openJunctionEditor(editor, junction); });
    list.onMap("Check", "OpenDRIVE inspector", ui::Icon::Search, "",
               [&] { editor.odrWindow->odrInspectorOpen = !editor.odrWindow->odrInspectorOpen; });
    list.onMap("Check", "Measure (ruler, grade, radius, sight distance)", ui::Icon::Ruler, "M", [&] { startMeasure(editor); });
}

// Fixes that change the map at once, one for each finding.
void fixCommands(CommandList& list) {
    Editor& editor = list.editor;
    int count = 0;
    for (const Diagnostic& finding : editor.work->findings->findings) {
        const auto fix = std::find_if(finding.fixes.begin(), finding.fixes.end(), [](const DiagFix& f) { return !opensTool(f); });
        if (fix == finding.fixes.end()) continue;
        if (++count > kMostFixes) return;
        std::string message = finding.message.substr(0, kMessageLength);
        if (finding.message.size() > kMessageLength) message += "...";
        list.always("Fix", fix->label + ": " + message, ui::Icon::Wrench, "", [&editor, fix = *fix] { applyFix(editor, fix); });
    }
}

}  // namespace

std::vector<Command> commands(Editor& editor) {
    CommandList list{editor};
    toolCommands(list);
    fileCommands(list);
    editCommands(list);
    viewCommands(list);
    checkCommands(list);
    fixCommands(list);
    for (int i = 0; i < int(editor.network.scenarios.size()); ++i)
        list.add(
            "Scenario", "Scenario: " + editor.network.scenarios[i].name, ui::Icon::Palette, "", "",
            [&editor, i] { openScenario(editor, i); }, toolInfo(Tool::Scenarios).art);
    list.add(
        "Traffic", "Routes: waypoints joined by the legal route", ui::Icon::Road, "", list.noMap(),
        [&editor] {
            switchTool(editor, Tool::Traffic);
            editor.trafficTool->routesMode = true;
        },
        toolInfo(Tool::Traffic).art);
    list.onMap("Drive", "Drop a car and drive...", ui::Icon::Road, "", [&editor] { beginDropCar(editor); });
    for (int i = 0; i < int(editor.network.routes.size()); ++i)
        list.onMap("Drive", "Autopilot the route: " + editor.network.routes[i].name, ui::Icon::Road, "",
                   [&editor, i] { startRouteDrive(editor, i); });
    list.always("Help", "Controls", ui::Icon::Info, "F1", [&editor] { editor.screen->showHelp = true; });
    list.onMap("Help", "Take the tour", ui::Icon::Info, "", [&editor] { startTour(editor); });
    list.always("Settings", "Interface size and accessibility...", ui::Icon::Settings, "",
                [&editor] { editor.accessibility->showAccessibility = true; });
    return std::move(list.rows);
}
