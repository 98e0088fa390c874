#pragma once
// Which roads have a traffic light where they meet a signalled node, and when it is green. The map shows the lights, exports
// write them and traffic waits at them by these rules.

#include <cstdint>
#include <vector>

#include "geometry/geo_cache.h"
#include "model/network.h"

// Whether traffic lights control the node.
bool signalled(const Network& map, uint32_t node);

// Whether the lights of a signalled node follow its signal program. Without groups or stages there is nothing to follow.
bool runsProgram(const Node& node);

// Whether the traffic of a road waits at a light where it arrives at the signalled node. Nobody arrives on a road that only leads
// away. Inside a large crossing of several nodes nobody waits, but where a plan of the node's own names the road. A signal
// program has lights for nobody else.
bool hasTrafficLight(const Network& map, const GeoCache& geo, const Node& node, uint32_t road);

// The signalled nodes that are one large crossing with this one and share its cycle, itself included, by id. A node with a
// program or phases of its own is alone, and whoever comes from there waits at the next one, too.
std::vector<uint32_t> crossingNodes(const Network& map, const GeoCache& geo, uint32_t node);

// The node's phases. Without any of its own, the lights of its whole crossing are green one after the other.
std::vector<SignalPhase> signalPhases(const Network& map, const GeoCache& geo, const Node& node);

// s into the cycle at time 0, the same for all nodes that share it.
float cycleOffset(const Network& map, const GeoCache& geo, const Node& node);

// s after time 0 at which such a cycle first begins. Other formats say this instead.
double cycleStart(double offset, double cycle);
