#pragma once
// The screen's fixed areas and windows, and the file of each. `ui.cpp` draws them in its order.

#include <cstddef>

#include "editor/editor_types.h"

class Editor;

struct SidePanels {
    bool leftShown = false, rightShown = false;  // the sides that hold a panel in this frame
    bool inspectorLeft = false;                  // in place of the tool panel, where both have no room
    float timeline = 0;                          // px that the scenario's timeline covers over the status bar

    bool preferInspector = false;  // where only one has room, decided when the rest changed
    Tool tool = Tool::Select;
    Sel sel;
    size_t count = 0;  // of everything else that is selected
};

// What of the toolbar the last frame had room for.
enum class ToolbarFit : int { All, NoLabels, NoExtras };

struct Screen {
    ToolbarFit toolbarFit = ToolbarFit::All;
    const char* countedTool = nullptr;          // the last one in the usage numbers...
    EditorMode countedMode = EditorMode::View;  // ...and the last mode
    SidePanels sidePanels;
    bool showUi = true, showToolPanel = true, showInspector = true, showHelp = false, showStats = false;
};

void uiMenu(Editor& editor);              // menu.cpp
void uiToolbar(Editor& editor);           // toolbar.cpp
void uiToolRail(Editor& editor);          // tool_rail.cpp
void uiToolPanel(Editor& editor);         // tool_panel.cpp
void uiInspector(Editor& editor);         // inspector.cpp
void uiScenarioTimeline(Editor& editor);  // scenario/scenario_timeline.cpp
void uiStatus(Editor& editor);            // status_bar.cpp
void uiStatistics(Editor& editor);        // windows/statistics.cpp
void uiProjectView(Editor& editor);       // project_view.cpp
void uiProjectPanel(Editor& editor);      // project_panel.cpp
void uiProjectPopups(Editor& editor);     // windows/project_popups.cpp
void helpWindow(Editor& editor);          // windows/help.cpp
void uiSemanticsWindow(Editor& editor);   // windows/semantics_window.cpp
void uiValidation(Editor& editor);        // windows/validation.cpp
void uiJunctionEditor(Editor& editor);    // junction/junction_editor.cpp
void uiGeoWindow(Editor& editor);         // windows/georeference.cpp
void uiOdrInspector(Editor& editor);      // windows/odr_inspector.cpp
void uiHistory(Editor& editor);           // windows/history.cpp
void uiCompare(Editor& editor);           // windows/compare.cpp
void uiMeasure(Editor& editor);           // editor/tools/measure_tool.cpp
void uiAccessibility(Editor& editor);     // windows/accessibility.cpp
void uiTour(Editor& editor);              // windows/tour.cpp
void uiCommandPalette(Editor& editor);    // windows/command_palette.cpp
void uiExportPopup(Editor& editor);       // windows/export_dialog.cpp
void uiCountryPopup(Editor& editor);      // editor/country.cpp
void uiMapSizePopup(Editor& editor);      // windows/map_size.cpp
void uiHeightmapPopup(Editor& editor);    // windows/heightmap_popup.cpp
void uiFilePopups(Editor& editor);        // windows/file_popups.cpp: the program's own, where the desktop has no dialogs
