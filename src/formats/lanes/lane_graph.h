#pragma once
// A map lane by lane, as planners want it: every lane, on roads and through nodes, is a strip between two edges, and knows
// which strips go on from it and which run beside it.

#include <cstdint>
#include <glm/vec3.hpp>
#include <vector>

#include "model/vocabulary.h"

struct GeoCache;
struct Network;

struct LaneStrip {
    std::vector<glm::vec3> left, right;  // in the direction of travel, with as many points on either side
    uint32_t road = 0;                   // of a strip through a node: the road it comes from
    uint32_t node = 0;                   // the node it leads through; 0 = it lies on its road
    int lane = 0;
    LaneType type = LaneType::Driving;
    float speed = 0;                              // km/h, 0 = no limit
    int leftBoundary = -1, rightBoundary = -1;    // on roads and large rings: the graph's boundaries on either side...
    bool reversed = false;                        // ...which run against the strip
    uint8_t turn = kTurnAuto;                     // one `Turn` through an intersection
    std::vector<int> successors, predecessors;    // strips, ascending; their edges meet in the same points
    int leftNeighbour = -1, rightNeighbour = -1;  // the strips of the lanes beside it; -1 = none
    bool leftSameDir = true, rightSameDir = true;

    // Also false where two roads of different widths join.
    bool inJunction() const { return turn != kTurnAuto; }
};

struct LaneGraph {
    struct Boundary {
        std::vector<glm::vec3> points;  // along the road, from its end `a`, or along the ring
        Marking marking = Marking::None;
        bool border = false;  // strips on one side only
    };
    std::vector<Boundary> boundaries;  // road by road, from left to right, then those of rings
    std::vector<LaneStrip> strips;     // first those of roads, then those through nodes
    int shortRoads = 0;                // that have no strips, for their junctions all but meet
};

// `geo` holds the map's up-to-date geometry.
LaneGraph buildLaneGraph(const Network& map, const GeoCache& geo, bool withSidewalks);

// Keeps the edge of a lane from running back inside a bend that is tighter than the lane is wide: it hardly moves there instead.
// `path` has a point for each of the edge.
void keepForward(const std::vector<glm::vec3>& path, std::vector<glm::vec3>& edge);
