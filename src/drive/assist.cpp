#include "drive/assist.h"

#include <algorithm>
#include <cmath>
#include <glm/geometric.hpp>

#include "model/plane.h"
#include "model/speed.h"

namespace {

using Reason = AssistState::Reason;

constexpr float kUnsetLimit = 50 / kKmhPerMs;  // m/s, driven where no limit is set
constexpr float kBraking = 2.2f;               // m/s^2...
constexpr float kFirmBraking = 5;              // ...for bends that comfort does not slow it for
constexpr float kHardBraking = 9;              // ...and what a dry road holds
constexpr float kWorthSlowing = 1e-3f;         // m/s
constexpr float kUndersteer = 0.0032f;         // rad for each m/s^2 sideways: the front tyres slip more than the rear ones

float limitAt(const AssistPoint& point) { return point.limit > 0 ? point.limit / kKmhPerMs : kUnsetLimit; }

// How much of the speed that is right on a dry road a bend allows: comfort uses a third of what the tyres hold there.
float slippery(const Car& car, bool gently) { return std::sqrt(gently ? std::min(3 * car.grip, 1.f) : car.grip); }

// The speed now from which the car still gets down to `speed` at a point of its way, `spare` metres before it.
struct Approach {
    const Car& car;
    const AssistPoint& here;

    float from(float speed, const AssistPoint& point, float spare, float braking = kBraking) const {
        const float distance = std::max(point.at - here.at - spare, 0.f);
        float less = braking * distance;  // by which half the square of the speed falls
        if (car.grip < 1) {
            // Downhill some of the grip only holds the car. Where it is too steep for that, the driver crawls from the top on.
            constexpr float kGravity = 9.81f, kCrawl = 1;  // m/s^2, m/s
            const float held = kHardBraking * car.grip * distance - kGravity * (here.pos.y - point.pos.y);
            less = std::max(std::min(less, held), (kCrawl - speed * speed) / 2);
        }
        return std::sqrt(speed * speed + 2 * less);
    }
};

bool slowDownTo(AssistState& state, float speed, Reason reason) {
    if (speed >= state.targetSpeed - kWorthSlowing) return false;
    state.targetSpeed = speed;
    state.reason = reason;
    return true;
}

// Only a limit that is set can be put to the test, and no limit is meant for turning off in a junction.
bool wantsComfort(const AssistTask& task, const AssistPoint& bend) {
    return task.slowForBends || bend.turnsOff || bend.limit <= 0;
}

void lookAhead(const Car& car, const AssistWay& way, const AssistTask& task, AssistState& state) {
    constexpr float kSpareLimit = 4, kSpareBend = 2, kSpareEnd = 3;  // m
    const float sight = assistSight(car);
    const AssistPoint& here = way.points[state.nearest];
    const Approach approach{car, here};
    float distance = 0;
    for (size_t i = state.nearest + 1; i < way.points.size() && distance <= sight; ++i) {
        const AssistPoint& point = way.points[i];
        distance = point.at - here.at;
        if (state.nextLimitAt < 0 && point.limit > 0 && std::abs(point.limit - here.limit) > 0.5f) {
            state.nextLimit = point.limit;
            state.nextLimitAt = distance;
        }
        slowDownTo(state, approach.from(limitAt(point), point, kSpareLimit), Reason::LowerLimit);
        if (distance > sight || !task.steer) continue;
        const bool gently = wantsComfort(task, point);
        const float speed = gently ? point.bendSpeed : point.gripSpeed;
        const float now = approach.from(slippery(car, gently) * speed, point, kSpareBend, gently ? kBraking : kFirmBraking);
        if (slowDownTo(state, now, point.turning ? Reason::JunctionBend : Reason::RoadBend)) state.curveSpeed = speed;
    }
    if (way.stopAtEnd) slowDownTo(state, approach.from(0, way.points.back(), kSpareEnd), Reason::WayEnds);
}

// Turning round on a narrow road takes reversing: forward until the car gets off its way, back with the wheels turned over, and
// forward again. So does getting free of what stands there, or of a wall that it was left at. `angle`: to where the way leads on.
void decideToReverse(const Car& car, const AssistWay& way, float angle, float dt, AssistState& state) {
    constexpr float kAway = 1.5f;                       // m
    constexpr float kAcross = 0.9f, kAlong = 0.3f;      // rad
    constexpr float kTurning = 5, kFreeing = 1.5f;      // s
    constexpr float kStuckInTurn = 1, kStuckFor = 2;    // s
    constexpr float kStanding = 2.5f, kDriving = 5.5f;  // m/s; against a wall the wheels go on turning
    const AssistPoint& here = way.points[state.nearest];
    state.stuck = car.throttle > 0.8f && car.speed() < kStanding * car.grip ? state.stuck + dt : 0;
    state.backing = state.backing > 0 ? std::max(state.backing - dt, 0.f) : std::min(state.backing + dt, 0.f);
    if (!here.nearUTurn && car.speed() > kDriving) state.freed = 0;
    if (state.stuck > (here.nearUTurn ? kStuckInTurn : kStuckFor)) {
        // Each time further back: the way round what stands there may be long.
        ++state.freed;
        state.backing = car.gear > 0 ? kFreeing * float(state.freed) : -kFreeing;
        state.stuck = 0;
    } else if (state.backing > kFreeing && state.freed == 0) {
        if (std::abs(angle) < kAlong) state.backing = 0;
    } else if (state.backing == 0 && here.turnsRound && std::abs(angle) > kAcross &&
               distanceToWay(way, car.footing(), state.nearest).distance > kAway) {
        state.backing = kTurning;
    }
}

void reverse(const Car& car, float angle, DriveInput& keys) {
    constexpr float kSpeed = 2;  // m/s
    keys = {.brake = car.gear > 0 || car.speed() < kSpeed};
    const bool right = (angle > 0) == (car.gear > 0);
    keys.right = right;
    keys.left = !right;
}

// The angle to the way some metres ahead, and the steering that leads there.
float pursue(const Car& car, const AssistWay& way, const AssistTask& task, AssistState& state, float& angle) {
    // The rear wheels cut corners: the driver steers from behind the middle, and not for far ahead, or they would leave the road.
    // But no car follows the way through a U-turn, so there it begins early.
    const bool early = way.points[state.nearest].nearUTurn;
    const float behind = early ? 0 : 0.7f, ahead = early ? 3 : 1;  // m
    const float reach = std::max(0.55f * car.speed() + ahead, 3.f);
    size_t aim = state.nearest;
    while (aim + 1 < way.points.size() && way.points[aim].at - way.points[state.nearest].at < reach) ++aim;

    const CarPose pose = car.pose();
    const glm::vec2 to = inPlan(way.points[aim].pos) - pose.at(0, -behind);
    angle = std::atan2(glm::dot(to, pose.right()), glm::dot(to, pose.forward()));
    const float curvature = 2 * std::sin(angle) / std::max(glm::length(to), 1.f);
    // The way's own bends are known from afar. What is left is the bend back onto it, of a car that got off it: by more than a
    // fast one that is only not in the middle of its lane.
    const float off = std::max(1.f, 0.06f * car.speed());  // m
    const AssistPoint& here = way.points[state.nearest];
    const bool back = wantsComfort(task, here) && distanceToWay(way, car.footing(), state.nearest).distance > off;
    if (std::abs(curvature) > 1e-3f && (back || here.nearUTurn))
        slowDownTo(state, slippery(car, true) * comfortableSpeed(std::abs(curvature)), Reason::Steering);
    return std::atan((kWheelbase + kUndersteer * car.speed() * car.speed()) * curvature);
}

// Keys are on or off, the wanted angle is not: what one press leaves over is carried to the next.
void pressSteering(const Car& car, float angle, float dt, AssistState& state, DriveInput& keys) {
    const float stays = std::exp(-kSteerRate * std::max(dt, 1 / 240.f));
    const float most = std::max((1 - stays) * fullLock(car.speed()), 1e-4f);
    const float wanted = std::clamp((angle - stays * car.steer) / most, -1.f, 1.f);
    state.steerCarry = std::clamp(state.steerCarry + wanted, -1.5f, 1.5f);
    keys.right = state.steerCarry >= 0.5f;
    keys.left = state.steerCarry <= -0.5f;
    state.steerCarry -= float(keys.right - keys.left);
}

void pressPedals(const Car& car, float target, DriveInput& keys) {
    constexpr float kSlower = 0.4f, kFaster = 0.5f;  // m/s around the target
    constexpr float kRolls = 0.5f;                   // m/s
    const float speed = car.speed();
    // On ice a car rolls on backwards in first gear, too.
    const bool rollsBack = car.grip < 1 && glm::dot(inPlan(car.vel), car.pose().forward()) < -kRolls;
    if (car.gear < 0 || rollsBack) {
        keys.throttle = speed < kRolls / car.grip;  // back into first gear
        keys.handbrake = !keys.throttle;
    } else if (target < 0.3f && speed < 1) {
        keys.handbrake = true;
    } else {
        keys.throttle = speed < target - kSlower;
        keys.brake = speed > target + kFaster;
    }
}

// A car that turns round on a road stands as near to the lane that it came by as to the one back. Once it is halfway, the
// former no longer counts.
size_t nearestOnWay(const Car& car, const AssistWay& way, size_t last) {
    const size_t nearest = nearestPoint(way, car.footing(), last);
    return last < way.points.size() && way.points[last].turnsRound ? std::max(nearest, last) : nearest;
}

}  // namespace

float assistSight(const Car& car) {
    constexpr float kLeast = 450;                                           // m
    const float braking = std::min(kBraking, kHardBraking * car.grip / 2);  // also downhill
    return std::max(kLeast, car.speed() * car.speed() / (2 * braking));
}

DriveInput assistInput(const Car& car, const AssistWay& way, const AssistTask& task, float dt, AssistState& state) {
    state = {.nearest = nearestOnWay(car, way, state.nearest),
             .steerCarry = state.steerCarry,
             .stuck = state.stuck,
             .backing = state.backing,
             .freed = state.freed};
    DriveInput keys;
    float angle = 0, steering = 0;
    if (way.points.size() > 1) {
        const bool atEnd = state.nearest + 1 == way.points.size();
        const AssistPoint& here = way.points[state.nearest];
        state.unlimited = here.limit <= 0;
        state.targetSpeed = atEnd ? 0 : limitAt(here);
        if (!atEnd) lookAhead(car, way, task, state);
        if (task.steer) {
            steering = pursue(car, way, task, state, angle);
            decideToReverse(car, way, angle, dt, state);
        }
    }
    pressPedals(car, state.targetSpeed, keys);
    if (task.steer && way.points.size() > 1) pressSteering(car, steering, dt, state, keys);
    if (task.steer && state.backing > 0) reverse(car, angle, keys);
    return keys;
}
