#pragma once
// Vehicles move in m/s; speed limits are in km/h.
//
// To multiply by one of these is not quite to divide by the other: a quarter of all limits gets another last digit, and the files
// written from them with it.

inline constexpr float kKmhPerMs = 3.6f;
inline constexpr float kMsPerKmh = 0.2777778f;
