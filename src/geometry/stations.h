#pragma once
// "Every d metres along a road", the way the builders of paint and furniture walk it.

#include <vector>

// A damaged map must not hang the program.
inline constexpr int kMostStations = 1'000'000;

// first, first + step, first + 2 step ... below `end`. Stations are counted, not summed: adding a small step to a far station may
// change nothing.
std::vector<float> stationsEvery(float step, float first, float end);
