#pragma once
// Names by which the reader knows again what our own files only say for simulators.

namespace osc {

// The route of somebody who has none, and drives straight on.
inline constexpr const char* kStraightOn = "straight_on";

}  // namespace osc
