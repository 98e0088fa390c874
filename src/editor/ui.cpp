// Every window of the editing screen, in the order in which they are drawn.

#include <imgui.h>

#include "editor/editor.h"
#include "editor/layout.h"
#include "ui/theme.h"

namespace {

constexpr float kSmallestMap = 240;  // px between the panels

// A narrow window has room for one panel beside the map: the inspector after something was selected, the tool panel after a tool
// was chosen.
void chooseSidePanels(const Editor& editor, Editor::SidePanels& panels) {
    const size_t count = editor.selectedPoints.size() + editor.roadSelection.size() + editor.selectedLanes.size() +
                         editor.trafficJunctions.size() + editor.trafficRoads.size();
    if (editor.tool != panels.tool)
        panels.preferInspector = false;
    else if (editor.sel != panels.sel || count != panels.count)
        panels.preferInspector = editor.sel.kind != SelKind::None || count;
    panels.tool = editor.tool;
    panels.sel = editor.sel;
    panels.count = count;

    const bool planning = editor.mode == EditorMode::Project;
    const float room = ImGui::GetIO().DisplaySize.x - editorRailWidth() - 2 * editorSideWidth();
    panels.leftShown = editor.showUi && editor.showToolPanel;
    panels.rightShown = editor.showUi && editor.showInspector && !planning;
    if (panels.leftShown && panels.rightShown && room < kSmallestMap * ui::dpi())
        (panels.preferInspector ? panels.leftShown : panels.rightShown) = false;
}

}  // namespace

void Editor::ui() {
    const bool planning = mode == EditorMode::Project;
    uiMenu();
    chooseSidePanels(*this, sidePanels);
    if (planning) uiProjectView();
    if (showUi) {
        uiToolbar();
        if (!planning) uiToolRail();
        if (sidePanels.leftShown) uiToolPanel();
        if (sidePanels.rightShown) uiInspector();
        uiScenarioTimeline();
        uiStatus();
    }
    uiProjectPopups();
    if (showHelp) helpWindow();
    if (semanticsRoad) uiSemanticsWindow();
    if (!planning) {
        uiValidation();
        uiJunctionEditor();
        uiGeoWindow();
        uiOdrInspector();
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
