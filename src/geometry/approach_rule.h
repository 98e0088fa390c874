#pragma once
// Which traffic has to wait at a node: the judge and the traffic go by it, and so does the paint on the roads.

#include <cstdint>
#include <vector>

#include "geometry/geo_cache.h"
#include "geometry/lane_connections.h"
#include "model/network.h"

// The rule for traffic that arrives on a road: set by hand, else by the node's control. `None` under signals and without any
// control.
Node::Rule approachRule(const Network& map, const GeoCache& geo, uint32_t node, uint32_t road);

// The same for callers that know the road ends at the node.
Node::Rule approachRule(const GeoCache& geo, const Node& node, const std::vector<RoadEnd>& ends, uint32_t road);
