#pragma once
// The screen's fixed areas and windows, in the order in which they are drawn.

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

void uiMenu(Editor& editor);
void uiToolbar(Editor& editor);
void uiToolRail(Editor& editor);
void uiToolPanel(Editor& editor);
void uiInspector(Editor& editor);
void uiScenarioTimeline(Editor& editor);
void uiStatus(Editor& editor);
void uiProjectView(Editor& editor);
void uiProjectPanel(Editor& editor);
void uiProjectPopups(Editor& editor);
void helpWindow(Editor& editor);
void uiSemanticsWindow(Editor& editor);
void uiValidation(Editor& editor);
void uiJunctionEditor(Editor& editor);
void uiGeoWindow(Editor& editor);
void uiOdrInspector(Editor& editor);
void uiHistory(Editor& editor);
void uiCompare(Editor& editor);
void uiMeasure(Editor& editor);
void uiAccessibility(Editor& editor);
void uiTour(Editor& editor);
void uiCommandPalette(Editor& editor);
void uiExportPopup(Editor& editor);
void uiCountryPopup(Editor& editor);
void uiMapSizePopup(Editor& editor);
void uiHeightmapPopup(Editor& editor);
void uiFilePopups(Editor& editor);  // the program's own, where the desktop has no dialogs
