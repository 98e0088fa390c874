#include "model/sign_place.h"

#include "model/lane_type.h"

float signLateral(const Profile& profile, float s, bool right) {
    constexpr float kBesideRoad = 0.6f;    // m from the road's edge
    constexpr float kOnSidewalk = -0.45f;  // m, of a sign that stands on the raised edge
    const int outermost = right ? laneCount(profile) - 1 : 0;
    const bool raised = laneOpen(profile.laneWidthAt(outermost, s)) && profile.lanes[outermost].height > kRaisedLaneHeight;
    const float margin = raised ? kOnSidewalk : kBesideRoad;
    return right ? profile.edge(laneCount(profile), s) + margin : profile.edge(0, s) - margin;
}

bool isInTraffic(const Profile& profile, const std::vector<float>& edges, float t) {
    const int lane = laneAt(edges, t);
    return lane >= 0 && drivenOn(profile.lanes[lane]);
}
