#include "editor/road_lanes.h"

#include <string>
#include <utility>

#include "editor/editor.h"
#include "model/like_lanes.h"
#include "topology/neighbour_profile.h"

namespace {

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

}  // namespace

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
