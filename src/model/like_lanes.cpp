#include "model/like_lanes.h"

#include <algorithm>
#include <cmath>
#include <tuple>
#include <utility>

namespace {

float middle(const Profile& profile, int lane) { return profile.laneLeft(lane) + profile.lanes[lane].width / 2; }

}  // namespace

std::vector<int> likeLanes(const Profile& before, const Profile& after) {
    std::vector<std::tuple<float, int, int>> pairs;  // m between them, the new lane, the old one
    for (int i = 0; i < laneCount(after); ++i)
        for (int k = 0; k < laneCount(before); ++k)
            if (after.lanes[i].type == before.lanes[k].type && after.lanes[i].dir == before.lanes[k].dir)
                pairs.emplace_back(std::abs(middle(after, i) - middle(before, k)), i, k);
    std::sort(pairs.begin(), pairs.end());

    std::vector<int> was(after.lanes.size(), -1);
    std::vector<bool> taken(before.lanes.size());
    for (const auto& [apart, now, old] : pairs) {
        if (was[now] >= 0 || taken[old]) continue;
        was[now] = old;
        taken[old] = true;
    }
    return was;
}

LaneHeirs::LaneHeirs(Profile section, const std::vector<int>& was) : before(std::move(section)), now(before.lanes.size(), -1) {
    for (int i = 0; i < static_cast<int>(was.size()); ++i)
        if (was[i] >= 0) now[was[i]] = i;
}

int LaneHeirs::of(int lane) const {
    constexpr float kOtherWay = 1000, kOtherType = 100;  // m, further than any lane
    if (now[lane] >= 0) return now[lane];
    int best = -1;
    float leastCost = INFINITY;
    for (int i = 0; i < static_cast<int>(now.size()); ++i) {
        const float cost = std::abs(middle(before, i) - middle(before, lane)) +
                           (before.lanes[i].dir == before.lanes[lane].dir ? 0 : kOtherWay) +
                           (before.lanes[i].type == before.lanes[lane].type ? 0 : kOtherType);
        if (now[i] < 0 || cost >= leastCost) continue;
        best = now[i];
        leastCost = cost;
    }
    return best;
}
