#pragma once
// Lines a road's lanes up with those across a node, where one road continues another or a road divides into two. The
// boundaries shift into line at the node and ease back along the road. `keepJoins` keeps them in line from then on.

#include <map>
#include <string>
#include <utility>
#include <vector>

#include "model/network.h"

// Eases the road into line at the node. A length (m) of 0 is chosen to suit; lanes across that nothing continues are added, to
// run out along the ease. On failure `error` takes one sentence for the user.
bool blendJoin(Network& map, uint32_t node, uint32_t road, float length, std::string* error = nullptr);

// By how many metres the road's lanes miss those across the node; 0 when all is in line.
float joinMismatch(const Network& map, uint32_t node, uint32_t road);

// One end of a road at a node. Its sample is the frame in which lateral positions at the node are measured.
struct EndAt {
    const Road* road = nullptr;
    bool atA = true;
    Curve curve;
    float s = 0;
    CurveSample sample;

    float station(float distance) const { return atA ? distance : curve.length - distance; }
    EndEase& ease(Profile& profile) const { return atA ? profile.easeA : profile.easeB; }
    const EndEase& ease(const Profile& profile) const { return atA ? profile.easeA : profile.easeB; }
};
EndAt endAt(const Network& map, const Road& road, uint32_t node);

// The lanes of a road's end that are open there and lead to the node, or away from it, from left to right.
std::vector<int> trafficLanesAt(const EndAt& end, bool toNode);

// Which lanes go on in each other. A new join leads no lane into an oncoming one where another one goes its way. Joins that a map
// has are kept as they are: nothing may move when it is opened.
enum class LanePairing { Nearest, SameWayFirst };

// The profile that the road would have, in line at the node, not stored. `blendJoin` pairs lanes that go the same way first, and
// adds lanes.
bool easeJoin(const Network& map, uint32_t node, uint32_t road, float length, LanePairing pairing, bool addLanes, Profile& eased,
              std::string* error = nullptr);

// Whether two eases shape a road's end alike.
bool sameEase(const EndEase& a, const EndEase& b);

// Where a road goes on in another with more or fewer lanes: the side on which they begin or end, -1 on the left of the traffic
// and +1 on its right, by the node and the road that the traffic comes from.
using NewLaneSides = std::map<std::pair<uint32_t, uint32_t>, int>;

// Wherever one road goes on in another whose lanes lie elsewhere, the longer of the two eases into line. For maps that come
// from elsewhere: call it before anything is placed along the roads. Where `newLanes` doesn't tell, those lanes go on that lie
// nearest to each other. Returns how many roads were eased.
int lineUpRoads(Network& map, const NewLaneSides& newLanes = {});
