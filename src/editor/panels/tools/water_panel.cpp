#include <imgui.h>

#include "editor/editor.h"
#include "editor/panels/fields.h"
#include "editor/panels/height_range.h"
#include "editor/tools/water_tool.h"
#include "model/terrain_water.h"
#include "ui/widgets.h"

namespace {

void basin(const WaterWork& water) {
    ImGui::TextWrapped(
        "1. Click where the water should go.\n2. Move the mouse up/down to raise or lower it (Shift: finer). The orange preview "
        "shows exactly what will fill. The level is free; it snaps to nearby water (also in neighbouring maps) and to the rim of "
        "an enclosed basin. At the map edge the water simply stops.\n3. Click (or Enter) to fill; Esc / right-click cancels.");
    if (water.fillArmed) warning("Level %.2f m%s", water.fillLevel, water.fillReachesEdge ? " (reaches the map edge)" : "");
}

void pond(WaterTool& tool) {
    ImGui::TextWrapped("Drag a rectangle or lasso to make a pond that fills to its lowest rim. Shift+drag removes water.");
    int lasso = tool.lasso;
    if (radioButtons(lasso, {"Rectangle", "Lasso"})) tool.lasso = lasso;
}

void river(Editor& editor) {
    ImGui::TextWrapped(
        "Click points along the course, then Enter / double-click / right-click to carve. The water surface follows the ground "
        "downhill from the first point.");
    WaterWork& water = *editor.work->water;
    ImGui::Text("%zu point(s)", water.riverPoints.size());
    if (water.riverPoints.empty()) return;
    ui::sameLineIfFits("Carve now");
    if (smallButton("Carve now")) finishRiver(editor);
    ui::sameLineIfFits("Cancel");
    if (smallButton("Cancel")) water.riverPoints.clear();
}

void modeText(Editor& editor) {
    switch (editor.waterTool->mode) {
        case WaterMode::Fill:
            return basin(*editor.work->water);
        case WaterMode::Brush:
            return ImGui::TextWrapped(
                "Hold LMB to paint water; the bed is carved below it. Starting on existing water continues at its level. Shift "
                "erases.");
        case WaterMode::Area:
            return pond(*editor.waterTool);
        case WaterMode::River:
            return river(editor);
    }
}

void level(WaterTool& tool) {
    ui::separatorText("Water level");
    int absolute = !tool.relative;
    if (radioButtons(absolute, {"Relative to ground", "Absolute"})) tool.relative = !absolute;
    if (tool.relative)
        sliderRow(nullptr, "Above clicked ground", tool.aboveGround, -5, 20, "%.2f m");
    else
        dragRow(nullptr, "Level", tool.level, {0.05f, kLowestPlace, kHighestPlace}, "%.2f m");
    note("Alt+click on the map samples the level.");
}

void shape(WaterTool& tool) {
    ui::separatorText("Shape");
    if (tool.mode == WaterMode::Brush) logSliderRow("Radius", tool.brushRadius, 2, 100, "%.0f m");
    if (tool.mode == WaterMode::River) {
        logSliderRow("Width", tool.riverWidth, 2, 80, "%.1f m");
        sliderRow(nullptr, "Depth", tool.riverDepth, 0.2f, 15, "%.1f m");
    } else {
        sliderRow(nullptr, "Bed depth", tool.bedDepth, 0, 15, "%.1f m");
        ui::tip("How far below the water surface the ground is dug out (0 = only add water).");
    }
    sliderRow(nullptr, "Bank width", tool.bankWidth, 0, 40, "%.0f m");
}

}  // namespace

void uiWaterPanel(Editor& editor) {
    ui::separatorText("Mode");
    WaterTool& tool = *editor.waterTool;
    if (radioButtons(tool.mode, {"Fill basin", "Brush", "Area", "River"})) stopWater(editor);
    modeText(editor);
    if (tool.mode != WaterMode::Fill) {
        if (tool.mode != WaterMode::River) level(tool);  // a river follows the ground
        shape(tool);
    }
    ui::separatorText("All water");
    ImGui::BeginDisabled(!editor.network.terrain.water);
    if (ImGui::Button("Remove all water")) edit(editor, [](Network& map) { waterClear(map.terrain); });
    ImGui::EndDisabled();
}
