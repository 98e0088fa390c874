#pragma once
// What a road is between its kerbs, beside them and below.

#include <algorithm>
#include <vector>

#include "model/profile.h"

inline constexpr float kDeckDepth = 0.8f;  // m, from a road's surface to the underside of its bridge

// The lanes between the kerbs, from `first` up to `last`, which is the first beyond them. Both are equal where every lane is
// raised.
struct LaneRange {
    int first, last;

    bool empty() const { return first == last; }
};

inline LaneRange carriagewayLanes(const std::vector<Lane>& lanes) {
    const auto atGrade = [](const Lane& lane) { return lane.height < kRaisedLaneHeight; };
    const auto first = std::find_if(lanes.begin(), lanes.end(), atGrade);
    if (first == lanes.end()) return {0, 0};
    const auto last = std::find_if(lanes.rbegin(), lanes.rend(), atGrade).base();
    return {static_cast<int>(first - lanes.begin()), static_cast<int>(last - lanes.begin())};
}

inline bool hasSidewalk(const Profile& profile) {
    return std::any_of(profile.lanes.begin(), profile.lanes.end(),
                       [](const Lane& lane) { return lane.type == LaneType::Sidewalk; });
}
