// Several roads edited together, and roads that take their lanes from others.

#include <imgui.h>

#include <cmath>

#include "document/road_piece.h"
#include "editor/clipboard.h"
#include "editor/edit_points.h"
#include "editor/editor.h"
#include "editor/shown_speed.h"
#include "model/like_lanes.h"
#include "model/speed_signs.h"
#include "ui/theme.h"
#include "ui/widgets.h"

namespace {

void limitSpeed(Editor& editor, const std::vector<uint32_t>& roads, float shown) {
    const float limit = shownToKmh(std::round(shown));
    edit(editor, [&](Network& map) {
        const Network::IndexScope index(map);
        changeLimits(map, [&] {
            for (const uint32_t id : roads)
                if (Road* road = map.road(id))
                    for (Lane& lane : road->profile.lanes)
                        if (trafficLane(lane)) lane.speed = limit;
        });
    });
}

void speedLimit(Editor& editor, const std::vector<uint32_t>& roads) {
    float& speed = editor.pointEdits->speed;
    ImGui::SetNextItemWidth(110 * ui::dpi());
    ImGui::DragFloat("##bulkspeed", &speed, 1, 0, 200, speedFmt("%.0f km/h").c_str(), ImGuiSliderFlags_AlwaysClamp);
    ui::sameLineIfFits("Set the speed limit");
    if (ImGui::Button("Set the speed limit")) limitSpeed(editor, roads, speed);
}

// Another road's lanes for this one. When there are as many, what was shaped and painted along it may stay.
Profile lanesFor(const Road& road, Profile lanes, bool keepShape) {
    if (keepShape && laneCount(road.profile) == laneCount(lanes)) {
        lanes.shape = road.profile.shape;
        lanes.spans = road.profile.spans;
    } else if (keepShape) {
        lanes.clearShape();
        lanes.clearSpans();
    }
    return lanes;
}

void shareLanes(Editor& editor, std::vector<uint32_t> roads) {
    const uint32_t source =
        editor.sel.kind == SelKind::Road && editor.network.road(editor.sel.id) ? editor.sel.id : roads.front();
    const bool clicked = ImGui::Button("Give them all this road's lanes");
    if (ImGui::IsItemHovered())
        ImGui::SetTooltip("Road %u's cross-section (lanes, widths, types, markings, speed limits) on every selected road.",
                          source);
    if (!clicked) return;
    std::erase(roads, source);
    const Profile profile = editor.network.road(source)->profile;
    applyProfileTo(editor, profile, roads, true);
}

}  // namespace

void uiBulkRoads(Editor& editor) {
    const std::vector<uint32_t> roads = pickedRoads(editor);
    if (roads.size() < 2) return;
    ui::separatorText((std::to_string(roads.size()) + " roads selected").c_str());
    shareLanes(editor, roads);
    speedLimit(editor, roads);
    if (ImGui::Button("Copy them")) copyRoads(editor);
    ImGui::SameLine();
    if (ImGui::Button("Reverse them all"))
        edit(editor, [&](Network& map) {
            const Network::IndexScope index(map);  // a road that is turned round stays at its nodes
            for (const uint32_t id : roads) map.reverseRoad(id);
        });
}

void replaceLanes(Editor& editor, const std::vector<uint32_t>& roads, const std::function<Profile(const Road&)>& lanesFor) {
    edit(editor, [&](Network& map) {
        const Network::IndexScope index(map);
        for (const uint32_t id : roads) {
            const Road* road = map.road(id);
            if (!road) continue;
            Profile lanes = lanesFor(*road);
            lanes.laneWas = likeLanes(road->profile, lanes);
            map.setLanes(id, std::move(lanes));
        }
    });
}

void applyProfileTo(Editor& editor, const Profile& profile, const std::vector<uint32_t>& roads, bool keepShape) {
    if (roads.empty()) return;
    replaceLanes(editor, roads, [&](const Road& road) { return lanesFor(road, profile, keepShape); });
    editor.toast("Lanes applied to " + std::to_string(roads.size()) + (roads.size() == 1 ? " road" : " roads"), 3);
}

void matchNeighbour(Editor& editor, uint32_t id) {
    Profile profile;
    uint32_t neighbour = 0;
    if (!neighbourProfile(editor.network, id, profile, &neighbour))
        return editor.toast("No neighbouring road continues this one", 3);
    replaceLanes(editor, {id}, [&](const Road&) { return profile; });
    editor.toast("Lanes matched to road " + std::to_string(neighbour), 3);
}
