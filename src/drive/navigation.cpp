#include "drive/navigation.h"

#include <algorithm>
#include <chrono>
#include <glm/geometric.hpp>

#include "drive/assist.h"
#include "model/plane.h"
#include "scenario/scenario_points.h"

namespace {

constexpr float kReached = 9;  // m from a waypoint
constexpr float kLevel = 3;    // m; what is higher or lower is another road's

// Who fell off a bridge, or drives under it, is not on the way over it.
float distanceOnLevel(const AssistWay& way, const glm::vec3& ground, size_t nearest) {
    if (way.points.empty() || std::abs(way.points[nearest].pos.y - ground.y) > kLevel) return INFINITY;
    return distanceToWay(way, ground, nearest).distance;
}

}  // namespace

Navigation::Navigation(const Network& map, const GeoCache& geo, const LaneRouter& router)
    : map_(map), geo_(geo), router_(router) {}

Navigation::~Navigation() { cancelled_ = true; }  // and waits for the job

void Navigation::follow(std::vector<ScenarioPoint> waypoints, std::string name, int next, RoutePlan plan) {
    waypoints_ = std::move(waypoints);
    name_ = std::move(name);
    next_ = next;
    arrived_ = false;
    problem_.clear();
    plan_ = std::move(plan);
    planFirst_ = 0;
    way_ = plan_.legs.empty() ? AssistWay{} : assistWay(map_, router_, plan_.legs);
    nearest_ = 0;
    off_ = INFINITY;
    cancelled_ = unwanted_ = job_.valid();
    askedAt_ = -1e9f;
}

int Navigation::leg() const { return hasPlan() && !way_.points.empty() ? way_.points[nearest_].leg : 0; }

bool Navigation::turning() const {
    constexpr float kWidest = 10;  // m off the way
    return !way_.points.empty() && way_.points[nearest_].nearUTurn && off_ < kWidest;
}

void Navigation::setWay(AssistWay way, const Car& car) {
    way_ = std::move(way);
    nearest_ = 0;
    // The car has driven on while the way was made.
    for (size_t last = 1; last != nearest_;) {
        last = nearest_;
        nearest_ = nearestPoint(way_, car.footing(), nearest_);
    }
}

bool Navigation::isAt(const ScenarioPoint& waypoint, const glm::vec3& ground) const {
    glm::vec3 at;
    return pointPosition(map_, geo_, waypoint, at) && glm::distance(inPlan(at), inPlan(ground)) < kReached &&
           std::abs(at.y - ground.y) < kLevel;
}

// A route may run past a waypoint on the other side of the road, long before it gets there.
bool Navigation::passesOnWay() const {
    size_t i = nearest_;
    while (i + 1 < way_.points.size() && way_.points[i + 1].at - way_.points[nearest_].at < kReached) ++i;
    const int ended = way_.points[i].leg + (i + 1 == way_.points.size());
    return std::any_of(plan_.legs.begin(), plan_.legs.begin() + ended,
                       [&](const RouteLeg& leg) { return leg.waypoint >= 0 && leg.waypoint + planFirst_ == next_; });
}

bool Navigation::passWaypoint(const Car& car, float time, DriveLog& log) {
    const int count = static_cast<int>(waypoints_.size());
    next_ = std::clamp(next_, 0, count - 1);
    if (hasPlan() && onWay() ? !passesOnWay() : !isAt(waypoints_[next_], car.footing())) return false;
    ++next_;
    arrived_ = next_ == count;
    if (arrived_) {
        log.say("Arrived: the end of " + name_, 5);
        log.add({time, "Arrived at the end of " + name_, false});
    } else {
        log.say("Waypoint " + std::to_string(next_) + " of " + std::to_string(count), 3);
    }
    return !arrived_;
}

void Navigation::update(const Car& car, const LaneFix& fix, float time, DriveLog& log) {
    takePlan(car);
    if (!active() && hasPlan()) {
        plan_ = {};
        way_ = {};
    }
    nearest_ = nearestPoint(way_, car.footing(), nearest_);
    off_ = distanceOnLevel(way_, car.footing(), nearest_);
    if (active() && !arrived_) passWaypoint(car, time, log);
    if (arrived_ && hasPlan()) {
        // The way ends where the route does: the car still stops there.
        plan_ = {};
        way_.stopAtEnd = true;
    }
    const bool onLane = fix.road && fix.traffic && !fix.wrongWay;
    // Lanes are made ready twice as far as the autopilot looks.
    const float sight = assistSight(car), ready = 2 * sight;
    if (turning() || (onWay() && hasPlan())) return;
    if (fix.node && !onWay() && !hasPlan()) setWay(wayThrough(map_, router_, fix.node, car.pose(), ready), car);
    if (!onLane) return;

    if (active() && !arrived_) askForPlan(fix, time);
    const float left = way_.points.empty() ? 0 : way_.length() - way_.points[nearest_].at;
    if (hasPlan() || (onWay() && (way_.stopAtEnd || left > sight))) return;
    RouteLeg first;
    first.way = {fix.road, fix.lane, fix.travelDir};
    first.s0 = fix.s;
    setWay(straightOn(map_, router_, first, ready), car);
    off_ = distanceOnLevel(way_, car.footing(), nearest_);
}

void Navigation::askForPlan(const LaneFix& fix, float time) {
    constexpr float kPause = 1;  // s
    const LaneWay from{fix.road, fix.lane, fix.travelDir};
    if (job_.valid() || (from == askedFrom_ && time - askedAt_ < kPause)) return;
    askedFrom_ = from;
    askedAt_ = time;
    askedFirst_ = next_;
    cancelled_ = false;
    const std::vector<ScenarioPoint> rest(waypoints_.begin() + next_, waypoints_.end());
    // Without more threads from the system, whoever takes the plan makes it.
    const auto background = std::launch::async | std::launch::deferred;
    job_ = std::async(waitForPlans ? std::launch::deferred : background, [this, from, s = fix.s, rest] {
        if (!planner_) planner_ = std::make_unique<LaneRouter>(map_, geo_);
        planner_->cancelled = &cancelled_;
        Planned planned{planner_->planFrom(from, s, rest), {}};
        if (planned.plan.complete) planned.way = assistWay(map_, *planner_, planned.plan.legs);
        return planned;
    });
}

void Navigation::takePlan(const Car& car) {
    constexpr float kLost = 30;  // m from the old way; then it helps no more
    if (!job_.valid() || job_.wait_for(std::chrono::seconds(0)) == std::future_status::timeout) return;
    Planned planned = job_.get();
    if (std::exchange(unwanted_, false) || arrived_ || !active()) return;
    problem_ = planned.plan.error;
    if (planned.plan.complete) {
        plan_ = std::move(planned.plan);
        planFirst_ = askedFirst_;
        setWay(std::move(planned.way), car);
    } else if (off_ > kLost) {
        plan_ = {};
    }
}
