#pragma once
// Which lane of a changed cross-section stands for one that was there before.

#include <vector>

#include "model/profile.h"

// For each lane of `after` the one of `before` that served the same traffic, as near as possible; -1 without any. For a
// section that takes another's place; one that is edited remembers its lanes itself (`Profile::rememberLanes`).
std::vector<int> likeLanes(const Profile& before, const Profile& after);

// Where the lanes of a section went.
struct LaneHeirs {
    Profile before;
    std::vector<int> now;  // by old number; -1 = removed

    // `was` has the old number of each lane that is there now, -1 for a new one.
    LaneHeirs(Profile before, const std::vector<int>& was);
    explicit LaneHeirs(Profile before);  // the same lanes, in other places
    // The lane to which goes what stood on this one: itself, or when it is gone the nearest, if possible one like it.
    int of(int lane) const;
};
