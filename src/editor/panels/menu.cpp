// The menu bar.

#include <imgui.h>

#include <filesystem>
#include <string>

#include "editor/camera_input.h"
#include "editor/clipboard.h"
#include "editor/commands.h"
#include "editor/country.h"
#include "editor/delete.h"
#include "editor/dialogs.h"
#include "editor/framing.h"
#include "editor/neighbours.h"
#include "editor/panels/accessibility.h"
#include "editor/panels/command_palette.h"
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
#include "editor/tools/measure_tool.h"
#include "editor/tools/traffic_tool.h"
#include "editor/touch.h"
#include "model/country.h"
#include "services/app_context.h"
#include "ui/fonts.h"
#include "ui/theme.h"
#include "ui/widgets.h"

namespace {

constexpr bool kTicked = true, kPlain = false;

bool item(const char* label, const char* shortcut = "", bool ticked = kPlain, bool enabled = true) {
    return ImGui::MenuItem(label, *shortcut ? ui::sc(shortcut) : nullptr, ticked, enabled);
}

void toggle(const char* label, const char* shortcut, bool& value) {
    if (item(label, shortcut, value)) value = !value;
}

void openRecentMenu(Editor& editor) {
    const std::vector<RecentItem> recent = editor.app->settings.recent;
    if (!ImGui::BeginMenu("Open recent", !recent.empty())) return;
    for (const RecentItem& entry : recent) {
        const std::string label = (entry.project ? "[project] " : "") + std::filesystem::path(entry.path).filename().string();
        needGlyphs(label);
        ImGui::PushID(entry.path.c_str());
        if (item(label.c_str())) ask(editor, Editor::kOpenPath, entry.path);
        ui::tip(entry.path.c_str());
        ImGui::PopID();
    }
    ImGui::EndMenu();
}

void importMenu(Editor& editor) {
    if (!ImGui::BeginMenu("Import")) return;
    if (item("OpenStreetMap (.osm) as a new map...")) importDialog(editor, kImportOsmDialog);
    ui::tip(
        "An area exported from OpenStreetMap becomes roads with their lanes, one-way streets, roundabouts,\n"
        "traffic signals and speed limits.");
    if (item("OpenDRIVE (.xodr) as a new map...")) importDialog(editor, kImportOpenDriveDialog);
    ImGui::Separator();
    if (item("Heightmap onto this map...", "", kPlain, editor.mode != EditorMode::Project))
        importDialog(editor, kImportHeightmapDialog);
    ui::tip(
        "A 16-bit (or 8-bit) greyscale PNG or RAW .r16 stretched over the whole map.\n"
        "Elevation data (e.g. SRTM, Copernicus) can be converted with: gdal_translate -of PNG -ot UInt16 -scale in.tif out.png");
    ImGui::EndMenu();
}

void exportMenu(Editor& editor) {
    if (!ImGui::BeginMenu("Export")) return;
    for (int i = 0; i < int(exportFormats().size()); ++i) {
        if (i == 4 || i == 6 || i == 7) ImGui::Separator();  // scenes and heights, simulators, ground truth, planners
        if (!item(exportFormatName(i))) continue;
        editor.exportDialog->exportFormat = i;
        editor.exportDialog->exportPopupRequest = true;
    }
    ImGui::EndMenu();
}

void fileMenu(Editor& editor) {
    if (!ImGui::BeginMenu("File")) return;
    if (item("Main menu", "Cmd+W")) ask(editor, Editor::kShowHome);
    ImGui::Separator();
    if (item("New map...", "Cmd+N")) ask(editor, Editor::kNewMap);
    if (item("New project...", "Cmd+Shift+N")) ask(editor, Editor::kNewProject);
    ImGui::Separator();
    if (item("Open map...", "Cmd+O")) openMapDialog(editor);
    if (item("Open project...", "Cmd+Shift+O")) openProjectDialog(editor);
    if (editor.app) openRecentMenu(editor);
    ImGui::Separator();
    if (item("Save", "Cmd+S")) saveMap(editor);
    if (item("Save as...", "Cmd+Shift+S")) saveAsDialog(editor);
    ImGui::Separator();
    importMenu(editor);
    exportMenu(editor);
    ImGui::Separator();
    if (item("Quit Korvantis", "Cmd+Q")) ask(editor, Editor::kQuit);
    ImGui::EndMenu();
}

void editMenu(Editor& editor) {
    if (!ImGui::BeginMenu("Edit")) return;
    const bool onMap = editor.mode != EditorMode::Project;  // nobody sees what happens to the map behind the project
    if (item("Undo", "Cmd+Z", kPlain, onMap && !editor.undoStack.empty())) editor.undo();
    if (item("Redo", "Cmd+Shift+Z", kPlain, onMap && !editor.redoStack.empty())) editor.redo();
    ImGui::Separator();
    const bool selected = onMap && (editor.sel.kind != SelKind::None || !editor.selectedPoints.empty());
    if (item("Delete selection", "Del", kPlain, selected)) deleteSelection(editor);
    if (item("Copy roads", "Cmd+C", kPlain, !pickedRoads(editor).empty())) copyRoads(editor);
    if (item("Paste roads", "Cmd+V", kPlain, onMap && clipboardHasRoads())) pasteRoads(editor);
    ui::tip("Roads copied here or in another map (they keep their lanes, junction settings, signs and markings).");
    ImGui::Separator();
    toggle("History and snapshots", "", editor.historyWindow->historyOpen);
    if (item("Command palette", "Cmd+K")) openPalette(editor);
    if (item("Deselect", "Esc")) editor.clearSelection();
    ImGui::EndMenu();
}

void lookItems(Editor& editor) {
    if (item("Edit mode", "Tab", editor.mode == EditorMode::Edit)) toggleEditing(editor);
    if (item("2D view", "B", editor.view2D)) set2D(editor, !editor.view2D);
    if (item("Linework look", "V", editor.linework && !editor.semanticLook)) {
        editor.linework = !editor.linework;
        editor.semanticLook = false;
    }
    ui::tip(
        "Rendered: textured, lit and shadowed.\n"
        "Linework: the fast schematic look (outlines, fills by kind, contours), in 2D and 3D.");
    toggle("Semantic look", "Shift+V", editor.semanticLook);
    ui::tip(
        "Flat semantic class colours (CARLA tags, Cityscapes palette), as a segmentation camera sees the map:\n"
        "road, sidewalk, road lines, terrain, water, bridges, poles, vegetation, buildings, vehicles... "
        "The exports use the same classes.");
    if (item("Frame selection / all", "F")) frameSelection(editor);
}

void themeItems(AppContext& app) {
    toggle("Dark mode", "", app.settings.darkMode);
    toggle("Dark linework", "", app.settings.blueprintDark);
    if (app.settings.darkMode != ui::darkTheme() || app.settings.blueprintDark != ui::blueprint().dark) {
        applyTheme(app.settings.darkMode, app.settings.blueprintDark);
        ++app.themeGeneration;
        app.saveSettings();
    }
    ImGui::Separator();
}

void sunMenu(RenderSettings& view) {
    if (!ImGui::BeginMenu("Sun & fog")) return;
    ImGui::PushItemWidth(160 * ui::dpi());
    ImGui::SliderFloat("Sun direction", &view.sunAzimuth, 0, 360, "%.0f deg");
    ImGui::SliderFloat("Sun height", &view.sunElevation, 3, 89, "%.0f deg");
    ImGui::SliderFloat("Fog", &view.fog, 0, 4, "%.2f");
    ImGui::PopItemWidth();
    ImGui::EndMenu();
}

void viewMenu(Editor& editor) {
    if (!ImGui::BeginMenu("View")) return;
    ImGui::BeginDisabled(editor.mode == EditorMode::Project);
    lookItems(editor);
    ImGui::EndDisabled();
    ImGui::Separator();
    toggle("Tool panel", "", editor.screen->showToolPanel);
    toggle("Inspector panel", "", editor.screen->showInspector);
    toggle("Statistics", "", editor.screen->showStats);
    toggle("Show UI", "H", editor.screen->showUi);
    toggle("Compare with...", "", editor.compareWindow->compareOpen);
    ui::tip(
        "The map against a snapshot, the saved file, the start of the session or another map: changes on the map and in a list.");
    if (item("Interface and accessibility...")) editor.accessibility->showAccessibility = true;
    ImGui::Separator();
    if (editor.app) themeItems(*editor.app);
    toggle("Shadows", "", editor.viewSettings.shadows);
    toggle("Grid", "", editor.viewSettings.grid);
    toggle("Props & furniture", "", editor.viewSettings.showProps);
    toggle("Traffic overlay (every road)", "", editor.trafficTool->trafficOverlay);
    ui::tip("Lane types in colour and each lane's direction on every road in view.");
    sunMenu(editor.viewSettings);
    ImGui::EndMenu();
}

void mapFacts(const Editor& editor) {
    const Terrain& terrain = editor.network.terrain;
    const std::string name = editor.documentName();
    needGlyphs(name);
    ImGui::TextDisabled("%s: %.0f x %.0f m", name.c_str(), (terrain.resX - 1) * terrain.cell, (terrain.resZ - 1) * terrain.cell);
    needGlyphs(editor.network.attribution);
    if (!editor.network.attribution.empty()) ImGui::TextDisabled("%s", editor.network.attribution.c_str());
    const GeoOrigin& origin = editor.network.geoOrigin;
    if (origin.set) ImGui::TextDisabled("Origin %.6f, %.6f", origin.lat, origin.lon);
}

void countryMenu(Editor& editor) {
    if (!ImGui::BeginMenu("Country")) return;
    const CountryProfile* current = &countryProfile(editor.network.country);
    for (const CountryProfile& country : countryProfiles())
        if (item(country.name, "", &country == current)) setCountry(editor, country.key);
    ImGui::Separator();
    ImGui::TextDisabled("Driving side, speed unit, lane widths and centre-line colour for new roads.");
    ImGui::TextDisabled("Signs stay the German (StVO) set.");
    ImGui::EndMenu();
}

void matchEdgesMenu(Editor& editor) {
    const bool alone = editor.work->neighbours->neighbours.empty();
    const bool open = ImGui::BeginMenu("Match edges to neighbouring maps", !alone);
    if (alone) ui::tip("Only for maps in a project that have neighbouring maps.");
    if (!open) return;
    ImGui::SetNextItemWidth(150 * ui::dpi());
    ImGui::SliderFloat("Blend distance", &editor.projects->blendDistance, 4, 200, "%.0f m");
    if (item("Blend terrain into the neighbours")) {
        edit(editor,
             [&](Network& map) { matchEdges(map.terrain, editor.work->neighbours->neighbours, editor.projects->blendDistance); });
        editor.toast("Terrain edges blended into the neighbouring maps", 3);
    }
    ImGui::EndMenu();
}

void mapMenu(Editor& editor) {
    if (!ImGui::BeginMenu("Map", editor.mode != EditorMode::Project)) return;
    mapFacts(editor);
    ImGui::Separator();
    toggle("Georeference...", "", editor.geoWindow->showGeoWindow);
    ui::tip(
        "Where the map is on Earth: origin, projected coordinate system, north, scale, elevation datum;\n"
        "coordinate conversion; moving the simulation origin.");
    if (item("Map size...")) editor.mapSize->mapSizePopupRequest = true;
    countryMenu(editor);
    matchEdgesMenu(editor);
    ImGui::EndMenu();
}

void checkMenu(Editor& editor) {
    if (!ImGui::BeginMenu("Check", editor.mode != EditorMode::Project)) return;
    if (item("Validation", "", editor.validationWindow->showValidation))
        showValidationPanel(editor, !editor.validationWindow->showValidation);
    ui::tip("The network checked like code is compiled: errors, warnings and notes, each pointing at its place.");
    if (item("Deep check now (OpenDRIVE)")) {
        editor.validationWindow->showValidation = true;
        checkNow(editor, true);
    }
    ImGui::Separator();
    const uint32_t junction = chosenJunction(editor);
    if (item("Junction Editor", "", kPlain, junction != 0)) openJunctionEditor(editor, junction);
    ui::tip(
        "The selected junction explicitly: lane connections, who gives way, signals, conflict points\n"
        "(also: double-click a junction).");
    toggle("OpenDRIVE inspector", "", editor.odrWindow->odrInspectorOpen);
    ui::tip("The map as it exports to OpenDRIVE, read back: roads, lane sections, links, junctions, signals, objects.");
    if (item("Measure", "M", editor.measureTool->measuring)) startMeasure(editor);
    ui::tip(
        "Distances, heights and grades between points, the radius through three;\n"
        "sight distance along a lane against the stopping distance.");
    ImGui::EndMenu();
}

void projectMenu(Editor& editor) {
    if (!ImGui::BeginMenu("Project")) return;
    const bool open = editor.projects->currentProject != nullptr;
    if (!open) {
        ImGui::TextDisabled("No project open");
        ImGui::TextDisabled("(File > New project / Open project)");
    }
    if (item("Project view", "P", editor.mode == EditorMode::Project, open)) toggleProjectView(editor);
    ImGui::Separator();
    if (item("Add the open map to this project", "", kPlain, open && editor.projects->currentWorld < 0 && editor.documentOpen))
        addCurrentWorldToProject(editor);
    if (item("Add a map file...", "", kPlain, open)) askForWorldFile(editor);
    ImGui::Separator();
    if (item("Close project", "", kPlain, open)) closeProject(editor);
    ImGui::EndMenu();
}

void helpMenu(Editor& editor) {
    if (!ImGui::BeginMenu("Help")) return;
    toggle("Controls", "F1", editor.screen->showHelp);
    if (item("Take the tour", "", kPlain, editor.documentOpen)) startTour(editor);
    ImGui::Separator();
    if (item("About Korvantis & credits")) ask(editor, Editor::kShowAbout);
    ImGui::EndMenu();
}

// The document's name and the mode at the bar's right end, as far as there is room.
void documentState(const Editor& editor) {
    const std::string name = editor.documentName() + (editor.dirty ? " *" : "");
    needGlyphs(name);
    const bool viewing = editor.mode == EditorMode::View;
    const char* mode = viewing ? "VIEW MODE" : "EDIT MODE";
    const float gap = 14 * ui::dpi(), right = ImGui::GetWindowWidth() - gap;
    const float modeLeft = right - ImGui::CalcTextSize(mode).x;
    const float nameLeft = modeLeft - gap - ImGui::CalcTextSize(name.c_str()).x;
    const float free = ImGui::GetCursorPosX() + gap;
    if (nameLeft > free) {
        ImGui::SetCursorPosX(nameLeft);
        ImGui::PushStyleColor(ImGuiCol_Text, ui::kTextDim);
        ImGui::TextUnformatted(name.c_str());
        ImGui::PopStyleColor();
    }
    if (modeLeft < free) return;
    ImGui::SetCursorPosX(modeLeft);
    ImGui::PushStyleColor(ImGuiCol_Text, viewing ? ui::kTextDim : ui::kAccent);
    ImGui::TextUnformatted(mode);
    ImGui::PopStyleColor();
}

}  // namespace

void uiMenu(Editor& editor) {
    ImGui::PushStyleVar(ImGuiStyleVar_WindowBorderSize, 0);
    const bool shown = ImGui::BeginMainMenuBar();
    ImGui::PopStyleVar();
    if (!shown) return;
    fileMenu(editor);
    editMenu(editor);
    viewMenu(editor);
    mapMenu(editor);
    checkMenu(editor);
    projectMenu(editor);
    helpMenu(editor);
    documentState(editor);
    ImGui::EndMainMenuBar();
}
