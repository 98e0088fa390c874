#include "model/like_lanes.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <numeric>
#include <utility>

namespace {

float middle(const Profile& profile, int lane) { return profile.laneLeft(lane) + profile.lanes[lane].width / 2; }

// Lanes of one kind, from left to right: as many as possible get one of the others, in the same order and with the least way in
// all. Who drove side by side goes on to do so.
void matchInOrder(const Profile& before, const std::vector<int>& old, const Profile& after, const std::vector<int>& now,
                  std::vector<int>& was) {
    constexpr float kMatched = 10'000;  // m, further than lanes are apart
    const size_t columns = old.size() + 1;
    const auto worth = [&](size_t i, size_t k) { return kMatched - std::abs(middle(after, now[i]) - middle(before, old[k])); };
    std::vector<float> best((now.size() + 1) * columns);  // of the lanes from i and k on
    for (size_t i = now.size(); i-- > 0;)
        for (size_t k = old.size(); k-- > 0;)
            best[i * columns + k] =
                std::max({worth(i, k) + best[(i + 1) * columns + k + 1], best[(i + 1) * columns + k], best[i * columns + k + 1]});
    for (size_t i = 0, k = 0; i < now.size() && k < old.size();) {
        const float here = best[i * columns + k];
        if (here == best[(i + 1) * columns + k])
            ++i;
        else if (here == best[i * columns + k + 1])
            ++k;
        else
            was[now[i++]] = old[k++];
    }
}

}  // namespace

std::vector<int> likeLanes(const Profile& before, const Profile& after) {
    using Lanes = std::vector<int>;
    std::map<std::pair<LaneType, int>, std::pair<Lanes, Lanes>> kinds;  // the old ones and the new
    for (int k = 0; k < laneCount(before); ++k) kinds[{before.lanes[k].type, before.lanes[k].dir}].first.push_back(k);
    for (int i = 0; i < laneCount(after); ++i) kinds[{after.lanes[i].type, after.lanes[i].dir}].second.push_back(i);
    std::vector<int> was(after.lanes.size(), -1);
    for (const auto& [kind, lanes] : kinds) matchInOrder(before, lanes.first, after, lanes.second, was);
    return was;
}

LaneHeirs::LaneHeirs(Profile section, const std::vector<int>& was) : before(std::move(section)), now(before.lanes.size(), -1) {
    for (int i = 0; i < static_cast<int>(was.size()); ++i)
        if (was[i] >= 0) now[was[i]] = i;
}

LaneHeirs::LaneHeirs(Profile section) : before(std::move(section)), now(before.lanes.size()) {
    std::iota(now.begin(), now.end(), 0);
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
