#pragma once
// Where tunnels run, and what lies inside them.

#include <vector>

#include "geometry/geo_cache.h"
#include "model/network.h"

// The stretch of a tunnel that is built. Where another tunnel goes on across the road's node `a` or `b`, it reaches the node
// and is open there. False when there is nothing to build. `length` is that of the road's curve.
bool tunnelSpan(const Network& map, const Tunnel& tunnel, float length, float& s0, float& s1, bool& openA, bool& openB);

TunnelShape tunnelShapeOf(const Network& map, const Tunnel& tunnel, const Road& road, const Curve& curve, float s0, float s1);

// The axis of a tube runs this far below the road: level with the underside of its deck.
inline constexpr float kTunnelAxisDepth = 0.8f;  // m

bool insideTunnel(const std::vector<TunnelShape>& shapes, const glm::vec3& p);
bool insideTube(const TunnelShape& shape, const glm::vec3& p, float margin);
