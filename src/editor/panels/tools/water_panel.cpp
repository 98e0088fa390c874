#include <imgui.h>

#include "editor/editor.h"
#include "editor/panels/fields.h"
#include "editor/panels/height_range.h"
#include "editor/tools/water_tool.h"
#include "model/terrain_water.h"
#include "ui/widgets.h"

namespace {

void basin(const Editor& editor) {
    ImGui::TextWrapped(
        "1. Click where the water should go.\n2. Move the mouse up/down to raise or lower it (Shift: finer). The orange preview "
        "shows exactly what will fill. The level is free; it snaps to nearby water (also in neighbouring maps) and to the rim of "
        "an enclosed basin. At the map edge the water simply stops.\n3. Click (or Enter) to fill; Esc / right-click cancels.");
    const WaterWork& water = *editor.work->water;
    if (water.fillArmed) warning("Level %.2f m%s", water.fillLevel, water.fillReachesEdge ? " (reaches the map edge)" : "");
}

void pond(Editor& editor) {
    ImGui::TextWrapped("Drag a rectangle or lasso to make a pond that fills to its lowest rim. Shift+drag removes water.");
    int lasso = editor.waterTool->lasso;
    if (radioButtons(lasso, {"Rectangle", "Lasso"})) editor.waterTool->lasso = lasso;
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
            return basin(editor);
        case WaterMode::Brush:
            return ImGui::TextWrapped(
                "Hold LMB to paint water; the bed is carved below it. Starting on existing water continues at its level. Shift "
                "erases.");
        case WaterMode::Area:
            return pond(editor);
        case WaterMode::River:
            return river(editor);
    }
}

void level(Editor& editor) {
    ui::separatorText("Water level");
    WaterTool& waterTool = *editor.waterTool;
    int absolute = !waterTool.relative;
    if (radioButtons(absolute, {"Relative to ground", "Absolute"})) waterTool.relative = !absolute;
    if (waterTool.relative)
        sliderRow(nullptr, "Above clicked ground", waterTool.aboveGround, -5, 20, "%.2f m");
    else
        dragRow(nullptr, "Level", waterTool.level, {0.05f, kLowestPlace, kHighestPlace}, "%.2f m");
    note("Alt+click on the map samples the level.");
}

void shape(Editor& editor) {
    ui::separatorText("Shape");
    WaterTool& waterTool = *editor.waterTool;
    if (waterTool.mode == WaterMode::Brush) sliderRow(nullptr, "Radius", waterTool.brushRadius, 2, 100, "%.0f m", true);
    if (waterTool.mode == WaterMode::River) {
        sliderRow(nullptr, "Width", waterTool.riverWidth, 2, 80, "%.1f m", true);
        sliderRow(nullptr, "Depth", waterTool.riverDepth, 0.2f, 15, "%.1f m");
    } else {
        sliderRow(nullptr, "Bed depth", waterTool.bedDepth, 0, 15, "%.1f m");
        ui::tip("How far below the water surface the ground is dug out (0 = only add water).");
    }
    sliderRow(nullptr, "Bank width", waterTool.bankWidth, 0, 40, "%.0f m");
}

}  // namespace

void uiWaterPanel(Editor& editor) {
    ui::separatorText("Mode");
    WaterTool& waterTool = *editor.waterTool;
    if (radioButtons(waterTool.mode, {"Fill basin", "Brush", "Area", "River"})) stopWater(editor);
    modeText(editor);
    if (waterTool.mode != WaterMode::Fill) {
        if (waterTool.mode != WaterMode::River) level(editor);  // a river follows the ground
        shape(editor);
    }
    ui::separatorText("All water");
    ImGui::BeginDisabled(!editor.network.terrain.water);
    if (ImGui::Button("Remove all water")) edit(editor, [](Network& map) { waterClear(map.terrain); });
    ImGui::EndDisabled();
}
