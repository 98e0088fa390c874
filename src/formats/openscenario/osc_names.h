#pragma once
// By what the reader knows our own files' ways again, and what they only say for simulators.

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

// m/s^2: no move sideways is written with less. Earlier versions wrote every way back to the middle of the lane so.
inline constexpr double kGentlest = 0.2;

}  // namespace osc
