#include "editor/panels/windows/place_list.h"

#include <imgui_internal.h>

#include <algorithm>
#include <utility>

#include "editor/editor.h"
#include "editor/framing.h"
#include "ui/theme.h"
#include "ui/widgets.h"

namespace {

Extent homeOf(const Extent& free, const Extent& wished) {
    const float gap = 8 * ui::dpi(), leastMap = 260 * ui::dpi();
    const glm::vec2 size = wished.max - wished.min, room = free.max - free.min - 2 * gap;
    if (room.x >= size.x + leastMap) return wished;
    const glm::vec2 at = free.min + gap;
    return {at, at + glm::vec2(room.x, std::min(size.y, room.y / 2))};
}

float leastSide(const Extent& room) { return std::min(room.max.x - room.min.x, room.max.y - room.min.y); }

// The roomiest part of the free view that a window does not cover.
Extent roomBeside(const Extent& free, const Extent& window) {
    Extent left = free, right = free, above = free, below = free;
    left.max.x = std::min(free.max.x, window.min.x);
    right.min.x = std::max(free.min.x, window.max.x);
    above.max.y = std::min(free.max.y, window.min.y);
    below.min.y = std::max(free.min.y, window.max.y);
    return std::max({left, right, above, below}, [](const Extent& a, const Extent& b) { return leastSide(a) < leastSide(b); });
}

void showIn(Editor& editor, const Extent& room, const glm::vec3& place) {
    editor.camera.target = place;
    showAt(editor, place, (room.min + room.max) / 2.f);
}

Extent placeOf(const ImGuiWindow& window) {
    const ImVec2 at = window.Pos, size = window.Size;
    return {{at.x, at.y}, {at.x + size.x, at.y + size.y}};
}

}  // namespace

bool beginPlaceList(Editor& editor, PlaceList& list, const char* title, bool* open, const Extent& wished) {
    list.home = homeOf(freeView(editor), wished);
    const ImGuiCond_ when = std::exchange(list.goesHome, false) ? ImGuiCond_Always : ImGuiCond_FirstUseEver;
    ImGui::SetNextWindowSize(ImVec2(list.home.max.x - list.home.min.x, list.home.max.y - list.home.min.y), when);
    ImGui::SetNextWindowPos(ImVec2(list.home.min.x, list.home.min.y), when);
    const bool shown = ui::beginFloating(title, open);
    list.now = placeOf(*ImGui::GetCurrentWindowRead());
    return shown;
}

void showBeside(Editor& editor, PlaceList& list, const glm::vec3& place) {
    constexpr float kLeastRoom = 160;  // px, for a place and what is said of it
    const Extent free = freeView(editor);
    if (leastSide(roomBeside(free, list.now)) < kLeastRoom * ui::dpi()) {
        list.now = list.home;
        list.goesHome = true;
    }
    showIn(editor, roomBeside(free, list.now), place);
}

void showBesideThis(Editor& editor, const glm::vec3& place) {
    showIn(editor, roomBeside(freeView(editor), placeOf(*ImGui::GetCurrentWindowRead()->RootWindow)), place);
}
