#pragma once
// Random numbers that are the same on every machine: the standard library's own distributions are not.

#include <algorithm>
#include <random>

// From 0 up to, but not including, 1.
inline float randomFloat(std::mt19937& random) { return std::min(static_cast<float>(random()) * 0x1p-32f, 0x1.fffffep-1f); }
