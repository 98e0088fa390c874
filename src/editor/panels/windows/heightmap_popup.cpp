// The popup "Import heightmap": how high its black and white are.

#include <GLFW/glfw3.h>
#include <imgui.h>

#include <filesystem>
#include <memory>
#include <utility>

#include "editor/camera_input.h"
#include "editor/editor.h"
#include "editor/file_reading.h"
#include "editor/panels/screen.h"
#include "editor/panels/windows/heightmap_popup.h"
#include "formats/terrain/heightmap.h"
#include "geometry/water_on_land.h"
#include "model/terrain_grid.h"
#include "services/disks.h"
#include "ui/fonts.h"
#include "ui/keys.h"
#include "ui/theme.h"
#include "ui/widgets.h"

namespace fs = std::filesystem;

namespace {

void importChosen(Editor& editor, bool useSidecar) {
    const HeightmapPopup& popup = *editor.heightmap;
    const HeightmapImportOptions options{popup.black, popup.white, useSidecar, popup.placeRoads};
    const auto gone = std::make_shared<std::string>();
    editInBackground(
        editor, popup.path,
        [path = popup.path, options, gone](Network& map) {
            if (!diskAnswers(path, kDiskWakeUp)) return std::string(kSilentDisk);
            Heightmap heightmap;
            std::string error;
            if (!readHeightmap(path, options, heightmap, &error)) return error;
            const Terrain before = map.terrain;
            applyHeightmap(map, heightmap, options);
            *gone = waterWithoutPlace(map.terrain, before);
            return error;
        },
        [gone](Editor& editor, const std::string& error, bool) {
            if (!error.empty()) return editor.toast("Heightmap import failed: " + error, 5);
            if (editor.view2D) editor.levelCeiling = topLevel(editor);
            editor.toast("Heightmap imported" + (gone->empty() ? "" : ". The new ground has no place for " + *gone), 5);
        });
}

}  // namespace

void uiHeightmapPopup(Editor& editor) {
    HeightmapPopup& popup = *editor.heightmap;
    if (std::exchange(popup.popupRequest, false)) ImGui::OpenPopup("Import heightmap");
    const float scale = ui::dpi();
    ImGui::SetNextWindowSize(ImVec2(460 * scale, 0));  // as high as it needs to be
    if (!ImGui::BeginPopupModal("Import heightmap", nullptr, ImGuiWindowFlags_NoResize)) return;

    const std::string name = fs::path(popup.path).filename().string();
    needGlyphs(name);
    ImGui::TextWrapped("%s", name.c_str());
    const glm::vec2 ground = sizeOf(editor.network.terrain);
    ImGui::TextDisabled("Stretched over the whole map (%.0f x %.0f m).", ground.x, ground.y);
    std::error_code ignored;
    const bool hasSidecar = diskAnswers(popup.path) && fs::exists(fs::path(popup.path).replace_extension(".json"), ignored);
    if (hasSidecar) ImGui::Checkbox("Use the height range stored next to it (.json)", &popup.useSidecar);
    if (!hasSidecar || !popup.useSidecar) {
        ImGui::DragFloat("Height of black", &popup.black, 0.5f, -500, 5000, "%.1f m", ImGuiSliderFlags_AlwaysClamp);
        ImGui::DragFloat("Height of white", &popup.white, 0.5f, -500, 5000, "%.1f m", ImGuiSliderFlags_AlwaysClamp);
    }
    ImGui::Checkbox("Place roads on the new ground", &popup.placeRoads);

    const ImVec2 size(110 * scale, 0);
    // The Enter that ends a number is not meant for the dialog.
    const bool enter = ui::pressed(GLFW_KEY_ENTER) && !ImGui::GetIO().WantTextInput;
    if (ui::iconButton("Import", ui::Icon::Tick, "Import", size, true) || enter) {
        importChosen(editor, hasSidecar && popup.useSidecar);
        ImGui::CloseCurrentPopup();
    }
    ImGui::SameLine();
    if (ui::iconButton("cancel", ui::Icon::Leave, "Cancel", size) || ImGui::IsKeyPressed(GLFW_KEY_ESCAPE, false))
        ImGui::CloseCurrentPopup();
    ImGui::EndPopup();
}
