// Every window of the editing screen, in the order in which they are drawn.

#include "editor/editor.h"

void Editor::ui() {
    const bool planning = mode == EditorMode::Project;
    uiMenu();
    if (planning) uiProjectView();
    if (showUi) {
        uiToolbar();
        if (!planning) uiToolRail();
        if (showToolPanel) uiToolPanel();
        if (showInspector && !planning) uiInspector();
        uiStatus();
    }
    uiProjectPopups();
    if (showHelp) helpWindow();
    if (semanticsRoad) uiSemanticsWindow();
    if (!planning) {
        uiValidation();
        uiJunctionEditor();
        uiGeoWindow();
    }
    uiHistory();
    uiCompare();
    uiMeasure();
    uiAccessibility();
    uiTour();
    uiCommandPalette();
    pollExportJob();
    uiExportPopup();
    uiCountryPopup();
    uiMapSizePopup();
    uiHeightmapPopup();
    uiFilePopups();
}
