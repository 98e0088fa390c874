#include "editor/commands.h"

#include <algorithm>

#include "editor/panels/export_job.h"
#include "editor/tool_table.h"

void switchTool(Editor& editor, Tool tool) {
    editor.endDraw();
    editor.infraPending = false;
    editor.infraPendingRoad = 0;
    editor.infraPendingS = editor.infraPendingT = 0;
    editor.tool = tool;
    editor.mode = EditorMode::Edit;
}

void openScenario(Editor& editor, int scenario) {
    switchTool(editor, Tool::Scenarios);
    editor.selectedScenario = scenario;
    editor.selectedEvent = -1;
    editor.variantResults.clear();
}

void toggleEditing(Editor& editor) {
    editor.mode = editor.mode == EditorMode::Edit ? EditorMode::View : EditorMode::Edit;
    editor.endDraw();
}

void toggleProjectView(Editor& editor) {
    if (!editor.currentProject) return;
    editor.endDraw();
    if (editor.mode == EditorMode::Project) {
        editor.mode = editor.prevMode;
        return;
    }
    editor.prevMode = editor.mode;
    editor.mode = EditorMode::Project;
    editor.selectedWorld = editor.currentWorld;
}

void saveMap(Editor& editor) {
    if (editor.mapPath.empty())
        editor.saveAsDialog();
    else
        editor.save(editor.mapPath);
}

void showValidationPanel(Editor& editor, bool shown) {
    editor.showValidation = shown;
    editor.revalidate = shown;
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

using Command = Editor::Command;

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
    list.onMap("File", "Save as...", ui::Icon::Open, "Cmd+Shift+S", [&] { editor.saveAsDialog(); });
    list.always("File", "Open map...", ui::Icon::Open, "Cmd+O", [&] { editor.openMapDialog(); });
    list.always("File", "New map...", ui::Icon::Plus, "Cmd+N", [&] { ask(editor, Editor::kNewMap); });
    list.always("File", "Main menu", ui::Icon::Home, "Cmd+W", [&] { ask(editor, Editor::kShowHome); });
    list.always("File", "Import OpenStreetMap (.osm) as a new map...", ui::Icon::Map, "",
                [&] { editor.importDialog(Editor::kImportOsmDialog); });
    list.always("File", "Import OpenDRIVE (.xodr) as a new map...", ui::Icon::Map, "",
                [&] { editor.importDialog(Editor::kImportOpenDriveDialog); });
    list.onMap("File", "Import a heightmap onto this map...", ui::Icon::Terrain, "",
               [&] { editor.importDialog(Editor::kImportHeightmapDialog); });
    for (int i = 0; i < int(exportFormats().size()); ++i)
        list.onMap("Export", std::string("Export ") + Editor::exportFormatName(i), ui::Icon::Map, "", [&editor, i] {
            editor.exportFormat = i;
            editor.exportPopupRequest = true;
        });
}

void editCommands(CommandList& list) {
    Editor& editor = list.editor;
    const auto unless = [](bool possible, const char* reason) { return possible ? "" : reason; };
    list.add("Edit", "Undo", ui::Icon::Undo, "Cmd+Z", unless(!editor.undoStack.empty(), "Nothing to undo"),
             [&] { editor.undo(); });
    list.add("Edit", "Redo", ui::Icon::Redo, "Cmd+Shift+Z", unless(!editor.redoStack.empty(), "Nothing to redo"),
             [&] { editor.redo(); });
    list.onMap("Edit", "History and snapshots", ui::Icon::History, "", [&] { editor.historyOpen = true; });
    const bool selected = editor.sel.kind != SelKind::None || !editor.selectedPoints.empty();
    list.add("Edit", "Delete selection", ui::Icon::Delete, "Del", unless(selected, "Select something first"),
             [&] { editor.deleteSelection(); });
    list.add("Edit", "Copy selected roads", ui::Icon::Copy, "Cmd+C", unless(!editor.pickedRoads().empty(), "Select roads first"),
             [&] { editor.copyRoads(); });
    list.add("Edit", "Paste roads", ui::Icon::Copy, "Cmd+V",
             unless(editor.clipboardHasRoads(), "Copy roads first (from this map or another)"), [&] { editor.pasteRoads(); });

    const bool road = editor.sel.kind == SelKind::Road || editor.sel.kind == SelKind::CurvePoint;
    const uint32_t id = editor.sel.id;
    list.add("Road", "Reverse the selected road", ui::Icon::SwapDirection, "", unless(road, "Select a road first"),
             [&editor, id] {
                 editor.pushUndo();
                 editor.reverseRoad(id);
             });
    list.add("Road", "Match the neighbouring road's lanes", ui::Icon::Road, "", unless(road, "Select a road first"),
             [&editor, id] { editor.matchNeighbour(id); });
}

void viewCommands(CommandList& list) {
    Editor& editor = list.editor;
    list.onMap("View", editor.view2D ? "3D view" : "2D view", ui::Icon::View3D, "B", [&] { editor.set2D(!editor.view2D); });
    list.onMap("View", editor.mode == EditorMode::Edit ? "View mode" : "Edit mode", ui::Icon::Eye, "Tab",
               [&] { toggleEditing(editor); });
    list.onMap("View", "Linework look", ui::Icon::Edit, "V", [&] {
        editor.linework = !editor.linework;
        editor.semanticLook = false;
    });
    list.onMap("View", "Semantic look", ui::Icon::Layers, "Shift+V", [&] { editor.semanticLook = !editor.semanticLook; });
    list.onMap("View", "Frame selection / all", ui::Icon::Search, "F", [&] { editor.frameSelection(); });
    list.always("View", editor.showUi ? "Hide the UI" : "Show the UI", ui::Icon::Eye, "H",
                [&] { editor.showUi = !editor.showUi; });
    list.onMap("View", "Traffic overlay (every road)", ui::Icon::Road, "",
               [&] { editor.trafficOverlay = !editor.trafficOverlay; });
    list.onMap("View", "Compare with a snapshot or map...", ui::Icon::Compare, "", [&] { editor.compareOpen = true; });
    list.onMap("Map", "Georeference and underlays...", ui::Icon::Layers, "", [&] { editor.showGeoWindow = true; });
    list.onMap("Map", "Map size...", ui::Icon::Grid, "", [&] { editor.mapSizePopupRequest = true; });
}

void checkCommands(CommandList& list) {
    Editor& editor = list.editor;
    list.onMap("Check", "Validation", ui::Icon::Tick, "", [&] { showValidationPanel(editor, true); });
    list.onMap("Check", "Deep check now (OpenDRIVE)", ui::Icon::Tick, "", [&] {
        editor.showValidation = true;
        editor.runValidation(true);
    });
    const uint32_t junction = chosenJunction(editor);
    list.add("Check", "Junction Editor", ui::Icon::Junction, "", junction ? "" : "Select a junction first (or double-click one)",
             [&editor, junction] { editor.openJunctionEditor(junction); });
    list.onMap("Check", "OpenDRIVE inspector", ui::Icon::Search, "", [&] { editor.odrInspectorOpen = !editor.odrInspectorOpen; });
    list.onMap("Check", "Measure (ruler, grade, radius, sight distance)", ui::Icon::Ruler, "M", [&] { editor.startMeasure(); });
}

// Fixes that change the map at once, one for each finding.
void fixCommands(CommandList& list) {
    Editor& editor = list.editor;
    int count = 0;
    for (const Diagnostic& finding : editor.findings) {
        const auto fix = std::find_if(finding.fixes.begin(), finding.fixes.end(), [](const DiagFix& f) { return !opensTool(f); });
        if (fix == finding.fixes.end()) continue;
        if (++count > kMostFixes) return;
        std::string message = finding.message.substr(0, kMessageLength);
        if (finding.message.size() > kMessageLength) message += "...";
        list.always("Fix", fix->label + ": " + message, ui::Icon::Wrench, "", [&editor, fix = *fix] { editor.applyFix(fix); });
    }
}

}  // namespace

std::vector<Editor::Command> Editor::commands() {
    CommandList list{*this};
    toolCommands(list);
    fileCommands(list);
    editCommands(list);
    viewCommands(list);
    checkCommands(list);
    fixCommands(list);
    for (int i = 0; i < int(network.scenarios.size()); ++i)
        list.add(
            "Scenario", "Scenario: " + network.scenarios[i].name, ui::Icon::Palette, "", "",
            [this, i] { openScenario(*this, i); }, toolInfo(Tool::Scenarios).art);
    list.add(
        "Traffic", "Routes: waypoints joined by the legal route", ui::Icon::Road, "", list.noMap(),
        [this] {
            switchTool(*this, Tool::Traffic);
            routesMode = true;
        },
        toolInfo(Tool::Traffic).art);
    list.always("Help", "Controls", ui::Icon::Info, "F1", [this] { showHelp = true; });
    list.onMap("Help", "Take the tour", ui::Icon::Info, "", [this] { startTour(); });
    list.always("Settings", "Interface size and accessibility...", ui::Icon::Settings, "", [this] { showAccessibility = true; });
    return std::move(list.rows);
}
