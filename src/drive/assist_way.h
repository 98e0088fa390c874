#pragma once
// The line that the assist driver follows: lane centres on the roads, and the way of the lanes through the junctions.

#include <cmath>
#include <cstddef>
#include <glm/vec2.hpp>
#include <glm/vec3.hpp>
#include <vector>

#include "drive/car_pose.h"
#include "topology/lane_router.h"

struct AssistPoint {
    glm::vec3 pos{0};
    float at = 0;                // m along the way
    float limit = 0;             // km/h, 0 = none
    float halfWidth = 1.75f;     // m, of its lane
    float left = 0, right = 0;   // m of other lanes beside that
    float bendSpeed = INFINITY;  // m/s that is comfortable in the bend here...
    float gripSpeed = INFINITY;  // ...that the tyres hold in it...
    bool turning = false;        // ...which is, at least in part, a way through a junction or into another lane
    int leg = 0;                 // of the route
    uint32_t road = 0;           // either the road...
    uint32_t junction = 0;       // ...or the node that the point lies on...
    bool turnsOff = false;       // ...on a way that turns off there, or leads round an island
    bool nearUTurn = false;      // a car swings wide here...
    bool turnsRound = false;     // ...or reverses, to go back along the same road
};

struct AssistWay {
    std::vector<AssistPoint> points;
    std::vector<LaneWay> lanes;  // by leg
    bool stopAtEnd = false;

    float length() const { return points.empty() ? 0 : points.back().at; }
};

// The way along the legs of a route. It ends where they end, and a car stops there.
AssistWay assistWay(const Network& map, const LaneRouter& router, std::vector<RouteLeg> legs);

// On from a leg to the end of its lane and straight through junctions, for at least `length` metres: a car stops at its end only
// where the road does.
AssistWay straightOn(const Network& map, const LaneRouter& router, const RouteLeg& first, float length);
// The same for a car that stands in a junction: by the way through it that is nearest.
AssistWay wayThrough(const Network& map, const LaneRouter& router, uint32_t junction, const CarPose& car, float length);

// Where a car is on its way: the nearest point in the stretch around the last one, so that a way may cross itself.
size_t nearestPoint(const AssistWay& way, const glm::vec3& ground, size_t last);

// How far a place lies from the way, around one of its points.
struct WayDistance {
    float distance = INFINITY;  // m in plan
    size_t segment = 0;         // its first point
};
WayDistance distanceToWay(const AssistWay& way, const glm::vec3& ground, size_t nearest);

// Where a place lies on the map. Roads run side by side and over each other: whoever follows a way is on its road.
LaneFix locateOnWay(const LaneRouter& router, const AssistWay& way, size_t nearest, const glm::vec3& ground,
                    const glm::vec3& heading);
inline constexpr float kOnWay = 3;  // m

// The speed that passengers find comfortable in a bend, m/s.
float comfortableSpeed(float curvature);
