#include "editor/panels/road_point_row.h"

#include <algorithm>
#include <utility>

#include "editor/edit_points.h"
#include "editor/panels/fields.h"
#include "model/road_length.h"

bool roadPointRow(Editor& editor, const char* label, glm::vec3& place, const std::vector<uint32_t>& roads) {
    const glm::vec3 before = place;
    if (!placeRow(&editor, label, place, 0.1f)) return false;
    keepPlacesLater(editor);
    const Network& map = editor.network;
    const auto anyTooLong = [&] {
        return std::any_of(roads.begin(), roads.end(), [&](uint32_t id) { return tooLong(map, *map.road(id)); });
    };
    if (!anyTooLong()) return true;
    const glm::vec3 wanted = std::exchange(place, before);
    if (anyTooLong()) {  // already, and this may be a step to mend it
        place = wanted;
        return true;
    }
    editor.toast("A road cannot be longer than " + std::to_string(int(kLongestRoad / 1000)) + " km", 5);
    return false;
}
