// Ready-made scenarios that need nothing but the ego's road. Speeds in m/s: 13.9 is 50 km/h, 22.2 is 80 km/h.

#include <algorithm>
#include <optional>

#include "scenario/actor_catalogue.h"
#include "scenario/recipe.h"
#include "scenario/scenario_points.h"

namespace {

using Action = ScenarioEvent::Action;

struct EndingLane {
    int lane = -1;
    float ahead = 0;  // m to where it has narrowed to nothing
};

std::optional<EndingLane> endingLaneBeside(const Recipe& recipe) {
    constexpr float kFirst = 10, kStep = 2;  // m ahead
    constexpr float kEnded = 0.5f;           // m wide
    const Profile& profile = recipe.road.profile;
    if (!profile.shaped()) return {};
    for (const int lane : {recipe.lane - 1, recipe.lane + 1}) {
        if (!recipe.sameWay(recipe.lane, lane)) continue;
        if (!recipe.isOpen(lane, 0)) continue;
        for (float ahead = kFirst; ahead < recipe.ahead; ahead += kStep)
            if (profile.laneWidthAt(lane, recipe.at(ahead)) < kEnded) return EndingLane{lane, ahead};
    }
    return {};
}

// The ego lets somebody pass, in the lane towards the kerb or by slowing down.
void makeWay(Recipe& recipe, float distance, float laneChangeTime, float slowSpeed) {
    const ScenarioCondition close = closerThan(distance, kOther);
    if (const int lane = recipe.towardsKerb(recipe.lane); lane >= 0) return recipe.changeLane(kEgo, close, lane, laneChangeTime);
    recipe.secondBest |= true;
    ScenarioEvent& slow = recipe.addEvent(kEgo, close, Action::ChangeSpeed);
    slow.target = slowSpeed;
    slow.duration = 3;
}

// On a narrow street the pedestrian would be across before an ego that does not brake arrives, and starts later there.
void pedestrianWalks(Recipe& recipe, float ahead, float distance, float pace) {
    constexpr float kSpeed = 13.9f;
    constexpr float kFront = 2.3f, kReach = 1;  // m from the ego's middle: to its front, and to the side of who is hit for sure
    recipe.addEgo(kSpeed);
    const ScenarioActor& pedestrian = recipe.addPedestrian(ahead, false);
    const auto across = [&](int lane) { return laneCentre(recipe.road.profile, lane, pedestrian.s); };
    const float way = std::abs(across(pedestrian.lane) + pedestrian.lateral - across(recipe.lane));
    distance = std::min(distance, kFront + (way + kReach) * kSpeed / pace);
    recipe.addEvent(kOther, closerThan(distance, kEgo), Action::WalkAcross).target = pace;
    recipe.scenario.duration = 20;
    recipe.secondBest |= recipe.sameWay(recipe.lane, recipe.lane + recipe.kerb);  // across another lane first
}

}  // namespace

bool rearEnd(Recipe& recipe) {
    if (!recipe.needAhead(110)) return false;
    recipe.addEgo(22.2f);
    recipe.addActor("Lead", recipe.lane, 60, 16.7f);
    recipe.addEvent(kOther, atTime(4), Action::Stop).duration = 3;
    recipe.scenario.duration = 20;
    return true;
}

bool cutIn(Recipe& recipe) {
    const int lane = recipe.towardsMiddle(recipe.lane);
    if (!recipe.need(lane >= 0, "A cut-in needs a second lane in the ego's direction.")) return false;
    if (!recipe.needAhead(150)) return false;
    constexpr float kEgoSpeed = 22.2f, kSpeed = 20.8f, kGap = 30, kTime = 3;  // of the lane change
    // On a short road the cutter starts nearer, to be across before the road ends.
    const float closingTime = (recipe.ahead - kGap - kSpeed * kTime) / kEgoSpeed;
    recipe.addEgo(kEgoSpeed);
    recipe.addActor("Cutter", lane, std::min(40.f, kGap + closingTime * (kEgoSpeed - kSpeed)), kSpeed);
    recipe.changeLane(kOther, closerThan(kGap, kEgo), recipe.lane, kTime);
    recipe.secondBest |= lane == recipe.lane + recipe.kerb;  // from the slower lane
    recipe.scenario.duration = 20;
    return true;
}

bool laneChange(Recipe& recipe) {
    const int lane = recipe.towardsMiddle(recipe.lane);
    if (!recipe.need(lane >= 0, "A lane change needs a second lane in the ego's direction.")) return false;
    if (!recipe.need(recipe.ahead >= 150 && recipe.behind >= 25, "A lane change needs 150 m ahead and 25 m behind the ego."))
        return false;
    recipe.addEgo(22.2f);
    recipe.addActor("Faster", lane, -20, 25);
    recipe.changeLane(kEgo, atTime(3), lane, 4);
    recipe.secondBest |= lane == recipe.lane + recipe.kerb;  // a faster car in the slower lane
    recipe.scenario.duration = 15;
    return true;
}

bool merging(Recipe& recipe) {
    constexpr float kSpeed = 19.4f;
    constexpr float kLead = 10;              // m that the merging vehicle starts ahead of the ego
    constexpr float kOverBeforeTheEnd = 35;  // m
    const std::optional<EndingLane> ending = endingLaneBeside(recipe);
    const int lane = ending ? ending->lane : recipe.towardsKerb(recipe.lane);
    if (!recipe.need(lane >= 0, "Merging needs a second lane in the ego's direction.")) return false;
    if (!recipe.need(!ending || ending->ahead >= 70, "The ending lane needs 70 m before it ends.")) return false;
    if (!ending && !recipe.needAhead(140)) return false;
    recipe.secondBest |= !ending;
    recipe.addEgo(kSpeed);
    recipe.addActor("Merger", lane, kLead, kSpeed);
    const float travelled = ending ? ending->ahead - kLead - kOverBeforeTheEnd : 50;
    recipe.changeLane(kOther, afterTravelling(travelled), recipe.lane, 3);
    const float merged = travelled / kSpeed + 6;  // s, and some more to see it
    recipe.scenario.duration = std::max(15.f, merged);
    recipe.secondBest |= merged > 15;
    return true;
}

bool crossingPedestrian(Recipe& recipe) {
    if (!recipe.needAhead(90)) return false;
    pedestrianWalks(recipe, 70, 45, kWalkingPace);
    return true;
}

bool suddenPedestrian(Recipe& recipe) {
    if (!recipe.needAhead(65)) return false;
    pedestrianWalks(recipe, 45, 20, 3);
    return true;
}

bool oncoming(Recipe& recipe) {
    const int lane = recipe.oncomingLane();
    if (!recipe.need(lane >= 0, "An oncoming vehicle needs a lane in the other direction.")) return false;
    if (!recipe.needAhead(170)) return false;
    recipe.addEgo(16.7f);
    recipe.addActor("Oncoming", lane, 160, 16.7f);
    recipe.scenario.duration = 12;
    return true;
}

bool wrongWay(Recipe& recipe) {
    if (!recipe.needAhead(190)) return false;
    recipe.addEgo(22.2f);
    recipe.addActor("WrongWay", recipe.lane, 180, 13.9f).reverse = true;
    makeWay(recipe, 70, 2.5f, 5);
    recipe.scenario.duration = 10;
    return true;
}

bool emergency(Recipe& recipe) {
    if (!recipe.need(recipe.behind >= 55, "An emergency vehicle needs 55 m of lane behind the ego.")) return false;
    if (!recipe.needAhead(150)) return false;
    recipe.addEgo(16.7f);
    recipe.addActor("Ambulance", recipe.lane, -50, 27.8f, ActorKind::Emergency);
    makeWay(recipe, 35, 3, 4);
    if (const int passing = recipe.oncomingLane(); recipe.towardsKerb(recipe.lane) < 0 && passing >= 0) {
        recipe.changeLane(kOther, closerThan(35, kEgo), passing, 2.5f);
        recipe.changeLane(kOther, afterTravelling(140), recipe.lane, 2);
    }
    recipe.scenario.duration = 15;
    return true;
}

bool overtaking(Recipe& recipe) {
    int lane = recipe.towardsMiddle(recipe.lane);
    if (lane < 0) lane = recipe.oncomingLane();
    if (!recipe.need(lane >= 0, "Overtaking needs a second lane.")) return false;
    if (!recipe.needAhead(260)) return false;
    recipe.addEgo(25);
    recipe.addActor("Slow", recipe.lane, 50, 13.9f, ActorKind::Truck);
    recipe.changeLane(kEgo, closerThan(30, kOther), lane, 3);
    recipe.changeLane(kEgo, afterTravelling(170), recipe.lane, 3);
    recipe.scenario.duration = 14;
    return true;
}

bool followLead(Recipe& recipe) {
    if (!recipe.needAhead(230)) return false;
    recipe.addEgo(13.9f);
    recipe.addActor("Lead", recipe.lane, 40, 8.3f);
    ScenarioEvent& follow =
        recipe.addEvent(kEgo, {.kind = ScenarioCondition::Kind::TimeGap, .other = kOther, .value = 3, .at = {}}, Action::KeepGap);
    follow.other = kOther;
    follow.gap = 2;
    follow.timeGap = true;
    recipe.scenario.criteria.push_back({.kind = ScenarioCriterion::Kind::TimeToCollision, .actor = -1, .value = 2, .at = {}});
    recipe.scenario.duration = 20;
    return true;
}
