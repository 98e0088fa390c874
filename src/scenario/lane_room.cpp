#include "scenario/lane_room.h"

#include <algorithm>

namespace {

constexpr float kCarNeeds = 2.2f;   // m
constexpr float kFullShare = 0.9f;  // of its nominal width that a lane has where it is all there
constexpr float kStep = 1;          // m

float roomyWidth(const Lane& lane) { return std::min(kCarNeeds, kFullShare * lane.width); }

}  // namespace

bool roomInLane(const Profile& profile, int lane, float s) {
    return lane >= 0 && lane < laneCount(profile) && trafficLane(profile.lanes[lane]) &&
           profile.laneWidthAt(lane, s) >= roomyWidth(profile.lanes[lane]);
}

float openAhead(const Profile& profile, int lane, float s, int dir, float reach) {
    if (!profile.shaped()) return reach;
    const float roomy = roomyWidth(profile.lanes[lane]);
    std::vector<float> edges;
    float tight = reach;  // where it has last become too narrow
    for (float ahead = 0; ahead < reach; ahead += kStep) {
        edgesAt(profile, s + static_cast<float>(dir) * ahead, edges);
        const float width = edges[lane + 1] - edges[lane];
        tight = width >= roomy ? reach : std::min(tight, ahead);
        if (!laneOpen(width)) return tight;
    }
    return reach;
}

int openLaneBeside(const Profile& profile, int lane, int side, float s) {
    const int next = nextOpenLane(profile, lane, side, s);
    const bool sameWay = next >= 0 && trafficLane(profile.lanes[next]) && profile.lanes[next].dir == profile.lanes[lane].dir;
    return sameWay ? next : -1;
}
