#pragma once
// Leads a driven car: along its route as long as it has one, else along its lane.
//
// A way is kept while the car is on it. Only a driver who leaves it gets a new one, planned in the background: in a large city
// that takes longer than a frame.

#include <atomic>
#include <cmath>
#include <future>
#include <memory>
#include <string>
#include <vector>

#include "drive/assist_way.h"
#include "drive/car.h"
#include "drive/drive_log.h"

class Navigation {
public:
    Navigation(const Network& map, const GeoCache& geo, const LaneRouter& router);
    ~Navigation();

    // Leads to the waypoints from number `next` on; an empty list ends it. `plan` may bring the way there from the car's place.
    void follow(std::vector<ScenarioPoint> waypoints, std::string name, int next = 0, RoutePlan plan = {});
    // Ticks off waypoints and keeps the way up to date.
    void update(const Car& car, const LaneFix& fix, float time, DriveLog& log);

    bool active() const { return on && !waypoints_.empty(); }
    const std::vector<ScenarioPoint>& waypoints() const { return waypoints_; }
    int next() const { return next_; }         // waypoint
    bool arrived() const { return arrived_; }  // at the last one

    // The legs still ahead begin with `leg`. Without a plan: why there is none, once that is known.
    const RoutePlan& plan() const { return plan_; }
    int leg() const;
    bool hasPlan() const { return !plan_.legs.empty(); }
    const std::string& problem() const { return problem_; }

    const AssistWay& way() const { return way_; }
    size_t nearest() const { return nearest_; }  // point of the way
    bool onWay() const { return off_ < kOnWay; }
    bool turning() const;  // makes a U-turn, wider than any lane

    bool on = true;             // off, it leads along the lane and remembers its route
    bool waitForPlans = false;  // so that the same keys give the same drive

private:
    struct Planned {
        RoutePlan plan;
        AssistWay way;
    };

    bool passWaypoint(const Car& car, float time, DriveLog& log);
    bool isAt(const ScenarioPoint& waypoint, const glm::vec3& ground) const;
    bool passesOnWay() const;
    void askForPlan(const LaneFix& fix, float time);
    void takePlan(const Car& car);
    void setWay(AssistWay way, const Car& car);

    const Network& map_;
    const GeoCache& geo_;
    const LaneRouter& router_;
    std::vector<ScenarioPoint> waypoints_;
    std::string name_, problem_;
    int next_ = 0;
    bool arrived_ = false;

    RoutePlan plan_;
    int planFirst_ = 0;  // the waypoint that its legs count from
    AssistWay way_;
    size_t nearest_ = 0;
    float off_ = INFINITY;  // m between the car and its way

    std::unique_ptr<LaneRouter> planner_;  // of the job: a router works for one thread at a time
    std::atomic<bool> cancelled_ = false;
    std::future<Planned> job_;
    bool unwanted_ = false;  // the job is for waypoints of before
    int askedFirst_ = 0;
    LaneWay askedFrom_;
    float askedAt_ = -1e9f;  // s
};
