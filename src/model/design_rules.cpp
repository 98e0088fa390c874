#include "model/design_rules.h"

#include <algorithm>
#include <glm/common.hpp>
#include <glm/geometric.hpp>
#include <glm/vec2.hpp>

namespace design {

namespace {

constexpr float kSightStep = 2;        // m
constexpr float kEyeHeight = 1.08f;    // m above the road
constexpr float kObjectHeight = 0.6f;  // m above the road
constexpr float kRoadReach = 4;        // m beside a sight line within which the road itself can hide the view
constexpr float kNoGround = -1e9f;     // beyond the terrain nothing hides the view
constexpr float kGroundOnRoad = 0.5f;  // m, ground that pokes through the road by less is taken for the road

struct SurfacePoint {
    glm::vec2 plan;
    float height;
};

SurfacePoint surfaceAt(const Curve& curve, float s, float lateral) {
    const CurveSample frame = curve.at(s);
    const glm::vec3 p = frame.pos + frame.side * lateral;
    return {{p.x, p.z}, p.y};
}

float groundAt(const Terrain& terrain, const glm::vec2& p) {
    const float x = p.x - terrain.originX, z = p.y - terrain.originZ;
    const bool inside = x >= 0 && z >= 0 && x <= (terrain.resX - 1) * terrain.cell && z <= (terrain.resZ - 1) * terrain.cell;
    return inside ? terrain.heightAt(p.x, p.y) : kNoGround;
}

// Whether the road point, or the ground there, rises above the line of sight that passes it.
bool hides(const Terrain& terrain, const SurfacePoint& road, const SurfacePoint& sight) {
    const bool overRoad = glm::distance(road.plan, sight.plan) < kRoadReach;
    if (overRoad && road.height - 0.02f > sight.height) return true;
    const float ground = groundAt(terrain, sight.plan);
    return ground > sight.height && (!overRoad || ground > road.height + kGroundOnRoad);
}

}  // namespace

float sideFriction(float speed) { return std::clamp(0.188f - 0.00075f * speed, 0.09f, 0.18f); }

float minRadius(float speed, float superelevation) {
    return speed * speed / (127 * (sideFriction(speed) + std::max(superelevation, 0.f)));
}

float speedForRadius(float radius, float superelevation) {
    constexpr int kSlowest = 20, kFastest = 200, kStep = 10;
    for (int speed = kSlowest; speed <= kFastest; speed += kStep)
        if (minRadius(static_cast<float>(speed), superelevation) > radius) return static_cast<float>(speed - kStep);
    return kFastest;
}

float maxGrade(float speed) {
    if (speed >= 100) return 0.05f;
    if (speed >= 80) return 0.06f;
    if (speed >= 60) return 0.08f;
    if (speed >= 40) return 0.10f;
    return 0.12f;
}

float stoppingSight(float speed, float grade) {
    constexpr float kBraking = 3.4f / 9.81f;    // deceleration as a fraction of gravity
    constexpr float kReaction = 0.278f * 2.5f;  // m per km/h in 2.5 s
    return speed * speed / (254 * (kBraking + std::clamp(grade, -0.2f, 0.2f))) + kReaction * speed;
}

float speedLimit(const Road& road) {
    float limit = 0;
    for (const Lane& lane : road.profile.lanes)
        if (trafficLane(lane)) limit = std::max(limit, lane.speed);
    return limit;
}

float sightDistance(const Network& map, const Curve& curve, float s, float lateral, int direction, float farthest) {
    SurfacePoint eye = surfaceAt(curve, std::clamp(s, 0.f, curve.length), lateral);
    eye.height += kEyeHeight;

    std::vector<SurfacePoint> between;  // the road from the eye to the object, one point per step
    for (int steps = 1; steps * kSightStep <= farthest; ++steps) {
        const float station = s + direction * steps * kSightStep;
        if (!(station >= 0 && station <= curve.length)) break;
        const SurfacePoint road = surfaceAt(curve, station, lateral);
        const SurfacePoint object{road.plan, road.height + kObjectHeight};
        for (size_t i = 0; i < between.size(); ++i) {
            const float t = (i + 1.f) / steps;
            const SurfacePoint sight{glm::mix(eye.plan, object.plan, t), glm::mix(eye.height, object.height, t)};
            if (hides(map.terrain, between[i], sight)) return between.size() * kSightStep;
        }
        between.push_back(road);
    }
    return between.size() * kSightStep;
}

}  // namespace design
