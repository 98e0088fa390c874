#pragma once
// How many roads may meet at a real junction.

#include <cstddef>

// With more, connections and their conflicts grow beyond what memory holds: lanes lead through only where set by hand.
inline constexpr size_t kMostArms = 64;
