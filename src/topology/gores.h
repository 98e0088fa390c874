#pragma once
// The wedge between the two branches of a lane split. The shoulders, verges and sidewalks that face each other there have
// no room at the node and widen as the branches part.

#include <string>
#include <vector>

#include "model/network.h"
#include "topology/lane_joins.h"

// Lines the branches of a split up with its trunk and fits the lanes that face each other to the gap between them. With
// `copyEdges` a branch without such lanes gets copies of the other's. On failure `error` takes one sentence for the user.
bool blendGore(Network& map, uint32_t node, bool copyEdges, std::string* error = nullptr);

// By how many metres the lanes at a gore miss its shape; 0 when they fit, and where there is no gore to shape (`plannable`).
// `oneSided` tells that only one branch has lanes there.
float goreMismatch(const Network& map, uint32_t node, bool* oneSided = nullptr, bool* plannable = nullptr);

// Shapes the gore of a new split. What was the line between two lanes is an edge line beside it.
void finishGore(Network& map, uint32_t split, bool copyEdges);

// One branch of a split, and its lanes between the outermost one that is driven on and the gore.
struct GoreSide {
    uint32_t road = 0;
    EndAt end;
    int side = 1;             // +1 when the gore lies on the road's right
    int inner = 0;            // boundary between the driven lanes and the facing ones
    std::vector<int> facing;  // lanes, outward to the gore
    float width = 0;          // m, of the facing lanes

    // The boundary of a facing lane towards the gore.
    int outer(int lane) const { return side > 0 ? lane + 1 : lane; }
};

// The branches of a split, as seen coming from its trunk.
bool goreSides(const Network& map, uint32_t node, GoreSide& left, GoreSide& right, std::string* error = nullptr);

// On which side of a road another branch lies where it ends at a node: -1 left, +1 right, 0 where there is none.
int goreBeside(const Network& map, uint32_t road, uint32_t node);

// Finds the branch's facing lanes in a profile.
void facingLanes(GoreSide& branch, const Profile& profile);

// Both branches with their facing lanes shaped to the gap between them, not stored.
struct GorePlan {
    GoreSide left, right;
    Profile leftProfile, rightProfile;
};
bool planGore(const Network& map, uint32_t node, bool copyEdges, GorePlan& plan, std::string* error = nullptr);
