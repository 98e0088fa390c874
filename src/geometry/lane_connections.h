#pragma once
// Which lane leads where at a node: the lanes that arrive, the lanes that leave, and which of them connect.
//
// Everything is computed from the map and its derived curves and trims; nothing is stored. A node or road without them has no
// ends. Open a `Network::IndexScope` around a pass over many nodes.

#include <cstddef>
#include <cstdint>
#include <glm/vec3.hpp>
#include <vector>

#include "geometry/geo_cache.h"
#include "model/network.h"

// One end of a road, where the surface of its node begins. A road with both ends at one node has two.
struct RoadEnd {
    uint32_t road = 0;
    uint8_t end = 0;  // 0 = the road's end `a`, 1 = `b`
    float s = 0;      // station on the road's cached curve
    glm::vec3 pos{0};
    glm::vec3 dir{1, 0, 0};   // level unit vector into the node
    glm::vec3 side{0, 0, 1};  // right of the road's own direction, from `a` to `b`, at both ends
    // Traffic lanes into and out of the node, from left to right as their own drivers see them.
    std::vector<int> inLanes, outLanes;
};

// A lane that leads into another one through the node.
struct LaneConnection {
    size_t from = 0, to = 0;  // of the ends at the node
    int fromLane = 0, toLane = 0;
    uint8_t kind = kTurnStraight;  // one `Turn`
    bool legal = false;            // the lane may turn this way, and the node allows it
    bool allowed = false;          // the node does not ban the pair of roads
};

// The stations where a road comes out of its junctions. On a road that is all junction both are the same.
struct RoadSpan {
    float s0 = 0, s1 = 0;
};
RoadSpan drivableSpan(const RoadGeo& road);

std::vector<RoadEnd> roadEnds(const Network& map, const GeoCache& geo, uint32_t node);

// The same for callers that keep lists of the roads at each node.
std::vector<RoadEnd> roadEnds(const Network& map, const GeoCache& geo, uint32_t node, const std::vector<uint32_t>& roadsAtNode);

// Whether traffic goes round an island.
bool isRing(const Node& node, const std::vector<RoadEnd>& ends);

// The change of heading beyond which a turn leads back, in rad. Traffic does so only where it has no other way.
inline constexpr float kTurnsBackBeyond = 2.7052603f;  // 155 degrees

// The turn of a vehicle that enters a node heading `in` and leaves it heading `out`.
uint8_t turnKind(const glm::vec3& in, const glm::vec3& out, bool sameEnd);

// The turns that a lane into the node may make; 0 when it is none.
uint8_t laneTurns(const Network& map, const GeoCache& geo, uint32_t node, uint32_t road, int lane);

enum class MoveSet {
    Legal,
    WithIllegal,  // also what traffic may not do, flagged
    Automatic,    // by the automatic rules, even where connections were set by hand
};
std::vector<LaneConnection> laneConnections(const Network& map, const Node& node, const std::vector<RoadEnd>& ends,
                                            MoveSet wanted = MoveSet::Legal);

// The lanes into the node with the turns that their connections make.
std::vector<ArrivingLane> arrivingLanes(const Network& map, const GeoCache& geo, const Node& node);
