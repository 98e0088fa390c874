#pragma once
// Names by which the reader knows again what our own files only say for simulators.

namespace osc {

// The route of somebody who has none, and drives straight on.
inline constexpr const char* kStraightOn = "straight_on";

// The action of an event for what drivers do here of themselves.
inline constexpr const char* kOfItself = "of_itself";

// The condition of a lane change that its lane has opened. Behind it stands how many seconds the change takes here: from then on
// it has to be quicker.
inline constexpr const char* kLaneOpen = "lane_open_change_takes_";

}  // namespace osc
