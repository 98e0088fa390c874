#pragma once
// What a road is between its kerbs, beside them and below.

#include <algorithm>
#include <vector>

#include "model/lane_type.h"
#include "model/profile.h"
#include "model/vocabulary.h"

inline constexpr float kHalfWidestRoad = 30;  // m, more than half of any road
inline constexpr float kDeckDepth = 0.8f;     // m, from a road's surface to the underside of its bridge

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

// Of those, the ones from the first to the last with a road surface: grass and sidewalks without a kerb lie beside them. All of
// them on a path that has no road surface.
inline LaneRange pavedLanes(const std::vector<Lane>& lanes) {
    const LaneRange all = carriagewayLanes(lanes);
    const auto paved = [&](int lane) { return laneInfo(lanes[lane].type).surface == kMaterialPaved; };
    LaneRange range = all;
    while (range.first < range.last && !paved(range.first)) ++range.first;
    while (range.first < range.last && !paved(range.last - 1)) --range.last;
    return range.empty() ? all : range;
}

inline bool hasSidewalk(const Profile& profile) {
    return std::any_of(profile.lanes.begin(), profile.lanes.end(),
                       [](const Lane& lane) { return laneUse(lane.type) == LaneUse::Walking; });
}

// The shoulders, verges and sidewalks at one edge of a road, at a station with these `edges`.
struct RoadSide {
    float inner;     // lateral position of their edge towards the traffic
    float room;      // m that they have there...
    float full = 0;  // ...and where no lane takes any of it

    RoadSide(const Profile& profile, const std::vector<float>& edges, bool left) {
        const int lanes = laneCount(profile);
        int beside = 0;
        while (beside < lanes && !drivenOn(profile.lanes[left ? beside : lanes - 1 - beside]))
            full += profile.lanes[left ? beside++ : lanes - 1 - beside++].width;
        inner = edges[left ? beside : lanes - beside];
        room = left ? inner - edges.front() : edges.back() - inner;
    }

    // Whether a lane or a ramp has left too little room for something that would fit there.
    bool squeezed(float width) const { return room < width && full >= width; }
};
