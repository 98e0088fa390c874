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

// How the name of a trajectory ends that has a point more than was drawn, the first one: where the actor is when it sets out.
// And how the name of one across the road begins.
inline constexpr const char* kFromThere = "_from_there";
inline constexpr const char* kAcross = "across";

}  // namespace osc
