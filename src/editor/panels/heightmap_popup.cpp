// The popup "Import heightmap": how high its black and white are.

#include <GLFW/glfw3.h>
#include <imgui.h>

#include <filesystem>
#include <utility>

#include "editor/editor.h"
#include "formats/terrain/heightmap.h"
#include "ui/fonts.h"
#include "ui/theme.h"

namespace fs = std::filesystem;

namespace {

void importChosen(Editor& editor, bool useSideFile) {
    editor.pushUndo();
    std::string error;
    const HeightmapImportOptions options{editor.heightmapBlack, editor.heightmapWhite, useSideFile, editor.heightmapPlaceRoads};
    if (importHeightmap(editor.network, editor.heightmapPath, options, &error)) {
        editor.dirty = true;
        editor.geoCache.allDirty = editor.geoCache.terrainDirty = true;
        if (editor.view2D) editor.levelCeiling = editor.topLevel();
        editor.toast("Heightmap imported", 5);
    } else {
        editor.undo();
        editor.toast("Heightmap import failed: " + error, 5);
    }
}

}  // namespace

void Editor::uiHeightmapPopup() {
    if (std::exchange(heightmapPopupRequest, false)) ImGui::OpenPopup("Import heightmap");
    const float scale = ui::dpi();
    ImGui::SetNextWindowSize(ImVec2(460 * scale, 0));  // as high as it needs to be
    if (!ImGui::BeginPopupModal("Import heightmap", nullptr, ImGuiWindowFlags_NoResize)) return;

    const std::string name = fs::path(heightmapPath).filename().string();
    needGlyphs(name);
    ImGui::TextWrapped("%s", name.c_str());
    const Terrain& terrain = network.terrain;
    ImGui::TextDisabled("Stretched over the whole map (%.0f x %.0f m).", (terrain.resX - 1) * terrain.cell,
                        (terrain.resZ - 1) * terrain.cell);
    std::error_code ignored;
    const bool sideFile = fs::exists(fs::path(heightmapPath).replace_extension(".json"), ignored);
    if (sideFile) ImGui::Checkbox("Use the height range stored next to it (.json)", &heightmapUseSidecar);
    if (!sideFile || !heightmapUseSidecar) {
        ImGui::DragFloat("Height of black", &heightmapBlack, 0.5f, -500, 5000, "%.1f m");
        ImGui::DragFloat("Height of white", &heightmapWhite, 0.5f, -500, 5000, "%.1f m");
    }
    ImGui::Checkbox("Place roads on the new ground", &heightmapPlaceRoads);

    const ImVec2 size(110 * scale, 0);
    if (ImGui::Button("Import", size)) {
        importChosen(*this, sideFile && heightmapUseSidecar);
        ImGui::CloseCurrentPopup();
    }
    ImGui::SameLine();
    if (ImGui::Button("Cancel", size) || ImGui::IsKeyPressed(GLFW_KEY_ESCAPE, false)) ImGui::CloseCurrentPopup();
    ImGui::EndPopup();
}
