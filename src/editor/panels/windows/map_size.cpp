// Grows or shrinks the map around its centre.

#include <GLFW/glfw3.h>
#include <imgui.h>

#include <algorithm>
#include <cmath>

#include "editor/editor.h"
#include "editor/neighbours.h"
#include "editor/panels/screen.h"
#include "editor/panels/windows/map_size.h"
#include "model/terrain.h"
#include "ui/theme.h"
#include "ui/widgets.h"

namespace {

glm::vec2 extent(const Terrain& terrain) { return {(terrain.resX - 1) * terrain.cell, (terrain.resZ - 1) * terrain.cell}; }

// Moves the edges by whole cells, so that the ground stays exactly what it was.
void resizeAroundCentre(Terrain& terrain, const glm::vec2& size) {
    const Terrain old = terrain;
    terrain.resX = int(std::lround(size.x / old.cell)) + 1;
    terrain.resZ = int(std::lround(size.y / old.cell)) + 1;
    const int left = (old.resX - terrain.resX) / 2, top = (old.resZ - terrain.resZ) / 2;  // old samples beyond the new edge
    terrain.originX += float(left) * old.cell;
    terrain.originZ += float(top) * old.cell;
    terrain.heights.reset();
    terrain.water.reset();
    const auto carry = [&](const Terrain::Samples& from, float* to) {
        const int first = std::max(0, -left), last = std::min(terrain.resX, old.resX - left);
        for (int z = std::max(0, -top); z < std::min(terrain.resZ, old.resZ - top); ++z)
            std::copy_n(from->data() + size_t(z + top) * old.resX + first + left, last - first,
                        to + size_t(z) * terrain.resX + first);
    };
    if (old.heights) carry(old.heights, terrain.mutableData());
    if (old.water) carry(old.water, terrain.mutableWater());
    terrain.updateBounds();
}

void resizeMap(Editor& editor, const glm::vec2& size) {
    edit(editor, [&](Network& map) { resizeAroundCentre(map.terrain, size); });
    buildContext(editor);
}

}  // namespace

void uiMapSizePopup(Editor& editor) {
    MapSizePopup& mapSize = *editor.mapSize;
    glm::vec2& size = mapSize.size;
    if (mapSize.popupRequest) {
        mapSize.popupRequest = false;
        size = extent(editor.network.terrain);
        ImGui::OpenPopup("Map size");
    }
    ImGui::SetNextWindowSize(ImVec2(420 * ui::dpi(), 0));
    if (!ImGui::BeginPopupModal("Map size", nullptr, ImGuiWindowFlags_NoResize | ImGuiWindowFlags_NoSavedSettings)) return;
    ImGui::TextWrapped(
        "Grow or shrink the map around its centre. Roads and props outside the new edge are kept, but lie out of "
        "bounds.");
    ImGui::SetNextItemWidth(200 * ui::dpi());
    ImGui::DragFloat2("Width x depth", &size.x, 2, kShortestMapSide, kLongestMapSide, "%.0f m", ImGuiSliderFlags_AlwaysClamp);
    size = glm::clamp(size, kShortestMapSide, kLongestMapSide);
    ImGui::Spacing();
    const bool enter = ImGui::IsKeyPressed(GLFW_KEY_ENTER, false) && !ImGui::GetIO().WantTextInput;
    if (ui::iconButton("resize", ui::Icon::Tick, "Resize", ImVec2(0, 0), true) || enter) {
        resizeMap(editor, size);
        ImGui::CloseCurrentPopup();
    }
    ImGui::SameLine();
    if (ui::iconButton("cancel", ui::Icon::Leave, "Cancel") || ImGui::IsKeyPressed(GLFW_KEY_ESCAPE, false))
        ImGui::CloseCurrentPopup();
    ImGui::EndPopup();
}
