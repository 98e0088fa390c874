#pragma once
// Which roads have a traffic light where they meet a signalled node. The map shows them, exports write them and traffic waits at
// them by this one rule.

#include <cstdint>
#include <vector>

#include "geometry/geo_cache.h"
#include "model/network.h"

// Whether the traffic of a road waits at a light where it arrives at the signalled node. Nobody arrives on a road that only leads
// away. Inside a large crossing of several nodes nobody waits, unless the node's own plan names the road.
bool hasTrafficLight(const Network& map, const GeoCache& geo, const Node& node, uint32_t road);

// The nodes that are one large crossing with this one, itself included, by id.
std::vector<uint32_t> crossingNodes(const Network& map, const GeoCache& geo, uint32_t node);

// The node's phases. Without any of its own, the lights of its whole crossing are green one after the other.
std::vector<SignalPhase> signalPhases(const Network& map, const GeoCache& geo, const Node& node);
