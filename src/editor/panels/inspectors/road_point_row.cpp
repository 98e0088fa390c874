#include "editor/panels/inspectors/road_point_row.h"

#include <imgui.h>

#include <algorithm>
#include <utility>

#include "editor/edit_points.h"
#include "editor/panels/fields.h"
#include "editor/undo.h"
#include "model/road_length.h"

bool roadPointRow(Editor& editor, const char* label, glm::vec3& place, const std::vector<uint32_t>& roads) {
    const glm::vec3 before = place;
    const bool changed = placeRow(&editor, label, place, 0.1f);
    if (ImGui::IsItemActivated()) editor.pointEdits->placeBefore = before;
    if (!changed) return false;
    settleEditLater(editor);
    const Network& map = editor.network;
    const auto anyTooLong = [&] {
        return std::any_of(roads.begin(), roads.end(), [&](uint32_t id) { return tooLong(map, *map.road(id)); });
    };
    if (!anyTooLong()) return true;
    // Each digit that was typed moved the point: it goes back to where it stood before the first.
    const glm::vec3 wanted = std::exchange(place, editor.pointEdits->placeBefore);
    if (anyTooLong()) {  // already, and this may be a step to mend it
        place = wanted;
        return true;
    }
    finishEdit(editor);
    editor.toast("A road cannot be longer than " + std::to_string(int(kLongestRoad / 1000)) + " km or climb more than " +
                     std::to_string(int(kHighestClimb / 1000)) + " km",
                 5);
    return true;
}
