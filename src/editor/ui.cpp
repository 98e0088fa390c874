// Every window of the editing screen, in the order in which they are drawn.

#include <imgui.h>

#include "editor/editor.h"
#include "editor/layout.h"
#include "ui/theme.h"

namespace {

constexpr float kSmallestMap = 240;  // px between the panels

// A narrow window has room for one panel beside the map: the inspector after something was selected, the tool panel after a tool
// was chosen.
void takeTurns(const Editor& editor, Editor::PanelTurn& turn) {
    const size_t count = editor.selectedPoints.size() + editor.roadSelection.size() + editor.selectedLanes.size() +
                         editor.trafficJunctions.size() + editor.trafficRoads.size();
    if (editor.tool != turn.tool || (editor.sel.kind == SelKind::None && !count))
        turn.inspector = false;
    else if (editor.sel != turn.sel || count != turn.count)
        turn.inspector = true;
    turn = {turn.inspector, editor.tool, editor.sel, count};
}

}  // namespace

void Editor::ui() {
    const bool planning = mode == EditorMode::Project;
    uiMenu();
    if (planning) uiProjectView();
    if (showUi) {
        uiToolbar();
        if (!planning) uiToolRail();
        takeTurns(*this, panelTurn);
        const float room = ImGui::GetIO().DisplaySize.x - editorRailWidth() - 2 * editorSideWidth();
        const bool both = planning || !showToolPanel || !showInspector || room >= kSmallestMap * ui::dpi();
        if (showToolPanel && (both || !panelTurn.inspector)) uiToolPanel();
        if (showInspector && !planning && (both || panelTurn.inspector)) uiInspector();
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
