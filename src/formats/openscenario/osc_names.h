#pragma once
// Names by which the reader knows again what our own files only say for simulators.

namespace osc {

// The route of somebody who has none, and drives straight on.
inline constexpr const char* kStraightOn = "straight_on";

// The action of an event for what drivers do here of themselves, and the condition of a lane change that its lane has opened.
inline constexpr const char* kOfItself = "of_itself";
inline constexpr const char* kLaneOpen = "lane_open";

}  // namespace osc
