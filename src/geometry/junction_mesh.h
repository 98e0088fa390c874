#pragma once
// The surface of a node where roads meet: the road ends around it, and the pieces that fill the room between them.

#include <glm/vec2.hpp>
#include <glm/vec3.hpp>
#include <vector>

#include "geometry/geo_cache.h"
#include "geometry/road_items.h"
#include "model/network.h"
#include "model/plane.h"

// The raised strip beside a carriageway: sidewalk, verge or nothing.
struct Verge {
    float height = 0;
    int material = kMaterialConcrete;
    glm::vec3 tint{1};
};

// Two roads between the same nodes, both no longer than this, are a street that divides just before a roundabout.
inline constexpr float kLongestLink = 40;  // m

// One road end at a node. Everything is seen from the node, looking into the road: lateral positions grow to the right,
// which is also the side of growing `angle`.
struct JunctionEnd {
    const Road* road = nullptr;
    const Curve* curve = nullptr;
    bool atStart = true;  // the road starts at the node
    glm::vec2 dir{1, 0};  // (x, z) into the road
    float angle = 0;      // of `dir`, rad, clockwise seen from above

    Profile section;                // the cross-section at the end
    float left = 0, right = 0;      // its outer edges
    float cwLeft = 0, cwRight = 0;  // the carriageway's
    Verge vergeLeft, vergeRight;

    bool pairedLink = false;            // one of two short roads to the same node
    float trim = 0;                     // m from the node to the end of the road's surface
    float needLeft = 0, needRight = 0;  // what the corner on that side asks for
    float kerbLeft = 0, kerbRight = 0;  // m from the node, where the neighbour's carriageway ends beside this road
    float limit = 0;                    // m, the longest possible trim
    bool tooShort = false;              // does not reach outside the ring of a roundabout
    float ringTrim = 0;                 // m from the node of a roundabout, where the flares onto the ring begin
    bool meetsNext = false;             // its carriageway and the next one's run into each other outside the ring
    bool joinedToNext = false;          // both lead to one node, too near to each other for verges between them

    // The corners of the road's surface at the trim.
    CurveSample frame;
    glm::vec3 leftPt{0}, rightPt{0}, cwLeftPt{0}, cwRightPt{0};
};

// The road's frame at a distance from the node, facing into the road.
CurveSample frameAt(const JunctionEnd& end, float distance);
// Takes the corners of the road's surface at a distance from the node.
void placeCorners(JunctionEnd& end, float distance);

// The edges between the right side of one road end and the left side of the next.
struct JunctionCorner {
    std::vector<glm::vec3> kerb;   // of the carriageway
    std::vector<glm::vec3> outer;  // of the whole slab
    int strips = 12;               // the verge between them is cut into
};

struct RingSize {
    float radius = 0;  // m, outer edge; 0 = no roundabout
    float island = 0;  // m
};

// Builds the surface between road ends that are trimmed and in the order of their angles.
void buildJunctionSurface(const Network& map, const RoadItemIndex& items, const Node& node, const std::vector<JunctionEnd>& ends,
                          const RingSize& ring, NodeGeo& geo);

// What a roundabout has in place of a plain surface.
std::vector<JunctionCorner> roundaboutCorners(const Node& node, const std::vector<JunctionEnd>& ends, float radius);
void buildRing(const Node& node, const std::vector<JunctionEnd>& ends, const RingSize& ring, MeshData& mesh);
// Of a link that is joined to another: its carriageway from the end of its surface towards the node, where the two overlap.
void buildLinkEnd(const JunctionEnd& end, MeshData& mesh);
// The carriageway between two links that are joined.
void buildBetweenLinks(const JunctionEnd& i, const JunctionEnd& j, MeshData& mesh);
void buildIsland(const Node& node, const RingSize& ring, MeshData& mesh);

// Adds n + 1 points of a quadratic Bézier curve.
void quadBezier(const glm::vec3& p0, const glm::vec3& p1, const glm::vec3& p2, int n, std::vector<glm::vec3>& out);
