#include <imgui.h>

#include "editor/editor.h"
#include "editor/panels/fields.h"
#include "model/terrain_water.h"
#include "ui/theme.h"
#include "ui/widgets.h"

namespace {

enum Mode : int { FillBasin, Brush, Pond, River };

void basin(const Editor& editor) {
    ImGui::TextWrapped(
        "1. Click where the water should go.\n2. Move the mouse up/down to raise or lower it (Shift: finer). The orange preview "
        "shows exactly what will fill. The level is free; it snaps to nearby water (also in neighbouring maps) and to the rim of "
        "an enclosed basin. At the map edge the water simply stops.\n3. Click (or Enter) to fill; Esc / right-click cancels.");
    if (editor.fillArmed) warning("Level %.2f m%s", editor.fillLevel, editor.fillReachesEdge ? " (reaches the map edge)" : "");
}

void pond(Editor& editor) {
    ImGui::TextWrapped("Drag a rectangle or lasso to make a pond that fills to its lowest rim. Shift+drag removes water.");
    int lasso = editor.waterLasso;
    if (radioButtons(lasso, {"Rectangle", "Lasso"})) editor.waterLasso = lasso;
}

void river(Editor& editor) {
    ImGui::TextWrapped(
        "Click points along the course, then Enter / double-click / right-click to carve. The water surface follows the ground "
        "downhill from the first point.");
    ImGui::Text("%zu point(s)", editor.riverPoints.size());
    if (editor.riverPoints.empty()) return;
    ui::sameLineIfFits("Carve now");
    if (smallButton("Carve now")) editor.finishRiver();
    ui::sameLineIfFits("Cancel");
    if (smallButton("Cancel")) editor.riverPoints.clear();
}

void modeText(Editor& editor) {
    switch (editor.waterMode) {
        case FillBasin:
            return basin(editor);
        case Brush:
            return ImGui::TextWrapped(
                "Hold LMB to paint water; the bed is carved below it. Starting on existing water continues at its level. Shift "
                "erases.");
        case Pond:
            return pond(editor);
        case River:
            return river(editor);
    }
}

void level(Editor& editor) {
    ui::separatorText("Water level");
    int absolute = !editor.waterRelative;
    if (radioButtons(absolute, {"Relative to ground", "Absolute"})) editor.waterRelative = !absolute;
    if (editor.waterRelative)
        sliderRow(nullptr, "Above clicked ground", editor.waterAboveGround, -5, 20, "%.2f m");
    else
        dragRow(nullptr, "Level", editor.waterLevel, {0.05f, -100, 300}, "%.2f m");
    note("Alt+click on the map samples the level.");
}

void shape(Editor& editor) {
    ui::separatorText("Shape");
    if (editor.waterMode == Brush) sliderRow(nullptr, "Radius", editor.waterBrushRadius, 2, 100, "%.0f m", true);
    if (editor.waterMode == River) {
        sliderRow(nullptr, "Width", editor.riverWidth, 2, 80, "%.1f m", true);
        sliderRow(nullptr, "Depth", editor.riverDepth, 0.2f, 15, "%.1f m");
    } else {
        sliderRow(nullptr, "Bed depth", editor.bedDepth, 0, 15, "%.1f m");
        ui::tip("How far below the water surface the ground is dug out (0 = only add water).");
    }
    sliderRow(nullptr, "Bank width", editor.bankWidth, 0, 40, "%.0f m");
}

}  // namespace

void Editor::uiWaterPanel() {
    ui::separatorText("Mode");
    if (radioButtons(waterMode, {"Fill basin", "Brush", "Area", "River"})) riverPoints.clear();
    modeText(*this);
    if (waterMode != FillBasin) {
        level(*this);
        shape(*this);
    }
    ui::separatorText("All water");
    ImGui::BeginDisabled(!network.terrain.water);
    if (ImGui::Button("Remove all water")) {
        pushUndo();
        waterClear(network.terrain);
        geoCache.terrainDirty = true;
    }
    ImGui::EndDisabled();
}
