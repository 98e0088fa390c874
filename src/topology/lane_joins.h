#pragma once
// Lines a road's lanes up with those across a node, where one road continues another or a road divides into two. The
// boundaries shift into line at the node and ease back along the road; see `Network::blendJoin`.

#include <string>

#include "model/network.h"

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

// The road's profile eased into line at the node, not stored. A length of 0 is chosen to suit; with `addLanes` the lanes
// across that nothing continues are added, to run out along the ease.
bool easeJoin(const Network& map, uint32_t node, uint32_t road, float length, bool addLanes, Profile& eased,
              std::string* error = nullptr);

// Whether two eases shape a road's end alike.
bool sameEase(const EndEase& a, const EndEase& b);

// Wherever one road goes on in another whose lanes lie elsewhere, the longer of the two eases into line. For maps that come
// from elsewhere: call it before anything is placed along the roads. Returns how many did.
int lineUpRoads(Network& map);
