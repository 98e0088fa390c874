#include "topology/neighbour_profile.h"

#include <glm/geometric.hpp>

namespace {

constexpr float kShortestRoad = 0.1f;  // m, below it a road has no direction
constexpr float kWorstScore = 0.5f;    // a turn of 120 degrees where only two roads meet, of 60 at a junction

struct Continuation {
    const Road* road = nullptr;
    bool reversed = false;
    float score = -2;
};

// The heading, in plan, with which a road leaves one of its ends.
glm::vec2 headingFrom(const Curve& curve, bool endB) {
    const glm::vec3 dir = endB ? -curve.at(curve.length).dir : curve.at(0).dir;
    const glm::vec2 flat(dir.x, dir.z);
    const float length = glm::length(flat);
    return length > 0 ? flat / length : flat;
}

void searchEnd(const Network& map, const Road& road, const Curve& curve, bool endB, Continuation& best) {
    const uint32_t node = endB ? road.b : road.a;
    const glm::vec2 own = headingFrom(curve, endB);
    const float bonus = map.degree(node) == 2 ? 1 : 0;
    for (const uint32_t id : map.roadsAt(node)) {
        const Road* other = map.road(id);
        if (!other || other->id == road.id) continue;
        const Curve otherCurve = map.roadCurve(*other);
        if (otherCurve.length < kShortestRoad) continue;
        const bool startsHere = other->a == node;
        const float score = bonus - glm::dot(headingFrom(otherCurve, !startsHere), own);
        if (score > best.score) best = {other, startsHere != endB, score};
    }
}

}  // namespace

bool neighbourProfile(const Network& map, uint32_t roadId, Profile& profile, uint32_t* neighbourId) {
    const Network::IndexScope index(map);
    const Road* road = map.road(roadId);
    if (!road) return false;
    const Curve curve = map.roadCurve(*road);
    if (curve.length < kShortestRoad) return false;

    Continuation best;
    searchEnd(map, *road, curve, false, best);
    searchEnd(map, *road, curve, true, best);
    if (!best.road || best.score < kWorstScore) return false;

    profile = best.road->profile;
    if (best.reversed) profile.mirror();
    profile.clearShape();
    profile.clearSpans();
    profile.easeA = profile.easeB = {};
    if (neighbourId) *neighbourId = best.road->id;
    return true;
}
