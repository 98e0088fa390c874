#include "scenario/recipe.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <glm/geometric.hpp>
#include <utility>

#include "model/country.h"
#include "model/lane_type.h"
#include "scenario/lane_room.h"
#include "scenario/scenario_points.h"

namespace {

constexpr float kBesideRoad = 1;  // m beyond its edge

ScenarioCondition condition(ScenarioCondition::Kind kind, float value, int other = kEgo) {
    return {.kind = kind, .other = other, .value = value, .at = {}};
}

}  // namespace

ScenarioCondition atTime(float seconds) { return condition(ScenarioCondition::Kind::AtTime, seconds); }
ScenarioCondition closerThan(float metres, int other) { return condition(ScenarioCondition::Kind::CloserThan, metres, other); }
ScenarioCondition afterTravelling(float metres) { return condition(ScenarioCondition::Kind::AfterTravelling, metres); }

Recipe::Recipe(const Network& map, const GeoCache& geo, const ScenarioKindInfo& kind, const Road& road, const RoadGeo& roadGeo,
               int lane, float s, Scenario& scenario, Refusal& refusal)
    : map(map), geo(geo), kind(kind), road(road), roadGeo(roadGeo), lane(lane), s(s), scenario(scenario), refusal(refusal) {
    drivesLeft = countryProfile(map.country).drivesLeft;
    dir = road.profile.lanes[lane].dir < 0 ? -1 : 1;
    kerb = drivesLeft ? -dir : dir;
    const float before = s - roadGeo.trimStart, after = roadGeo.curve.length - roadGeo.trimEnd - s;
    toRoadEnd = dir > 0 ? after : before;
    ahead = openAhead(road.profile, lane, s, dir, toRoadEnd);
    behind = openAhead(road.profile, lane, s, -dir, dir > 0 ? before : after);
    node = dir > 0 ? road.b : road.a;
    toNode = toRoadEnd + (dir > 0 ? roadGeo.trimEnd : roadGeo.trimStart);
}

bool Recipe::need(bool there, const char* elseSentence) {
    if (there)
        ++met;
    else if (met > refusal.met)
        refusal = {elseSentence, met};
    return there;
}

bool Recipe::needWhat(bool there, const char* what) {
    return there ? need(true, "") : need(false, (std::string(kind.name) + " needs " + what + ".").c_str());
}

bool Recipe::needAhead(float metres) {
    return needWhat(ahead >= metres, (std::to_string(static_cast<int>(metres)) + " m of lane ahead of the ego").c_str());
}

bool Recipe::sameWay(int from, int to) const {
    const std::vector<Lane>& lanes = road.profile.lanes;
    return to >= 0 && to < laneCount(road.profile) && trafficLane(lanes[to]) && lanes[to].dir == lanes[from].dir;
}

glm::vec3 Recipe::inLane(float metresAhead) const {
    glm::vec3 point(0);
    pointPosition(map, geo, pointAhead(metresAhead), point);
    return point;
}

float Recipe::backAlongLane(float metresAhead, float toGo) const {
    constexpr float kStep = 1;  // m
    while (toGo > 0 && metresAhead > 0) {
        toGo -= glm::distance(inLane(metresAhead), inLane(metresAhead - kStep));
        metresAhead -= kStep;
    }
    return metresAhead;
}

bool Recipe::comesStraight(float metresAhead, float toGo, float longer) const {
    const glm::vec3 place = inLane(metresAhead);
    float from = backAlongLane(metresAhead, toGo);
    const float apart = glm::distance(inLane(from), place);
    while (--from > 0)
        if (glm::distance(inLane(from), place) < apart) return false;
    return toGo - apart <= longer;
}

float Recipe::openFrom(int onLane, float metresAhead) const {
    if (!roomInLane(road.profile, onLane, at(metresAhead))) return 0;
    return openAhead(road.profile, onLane, at(metresAhead), dir, std::max(toRoadEnd - metresAhead, 0.f));
}

bool Recipe::isOpen(int onLane, const Stretch& stretch) const {
    return roomInLane(road.profile, onLane, at(stretch.from)) &&
           openFrom(onLane, stretch.from) >= std::min(stretch.to, toRoadEnd) - stretch.from;
}

bool Recipe::endsBeyondNode(int onLane) const {
    return openBeyondNode(map, geo, LaneRouter(map, geo), {road.id, onLane, dir}) < INFINITY;
}

int Recipe::neighbour(int from, int side, const Stretch& stretch) const {
    for (const int towards : {side, -side}) {
        const int next = openLaneBeside(road.profile, from, towards, at(stretch.from));
        if (next >= 0 && isOpen(next, stretch)) return next;
    }
    return -1;
}

int Recipe::oncomingLane(const Stretch& stretch) const {
    int found = -1;
    for (int i = 0; i < laneCount(road.profile); ++i) {
        const Lane& other = road.profile.lanes[i];
        if (!trafficLane(other) || other.dir != -road.profile.lanes[lane].dir || !isOpen(i, stretch)) continue;
        if (found < 0 || std::abs(i - lane) < std::abs(found - lane)) found = i;
    }
    return found;
}

void Recipe::addEgo(float speed) { addActor("Ego", lane, 0, speed).ego = true; }

void Recipe::addEgoFor(int goal, float speed) {
    constexpr float kChangeTime = 3;  // s
    int start = goal;
    for (int away = 1; away < laneCount(road.profile) && !isOpen(start, {}); ++away)
        for (const int side : {-kerb, kerb})
            if (const int other = goal + side * away; !isOpen(start, {}) && sameWay(goal, other) && isOpen(other, {}))
                start = other;
    lane = start;
    addEgo(speed);
    if (start == goal) return;
    float open = 0;
    while (open < toRoadEnd && !isOpen(goal, {open, open})) ++open;
    secondBest |= open + speed * kChangeTime > toRoadEnd;
    changeLane(kEgo, afterTravelling(open), goal, kChangeTime);
}

ScenarioActor& Recipe::addActor(const char* name, int onLane, float metresAhead, float speed, ActorKind type) {
    return addActorOn(road, name, onLane, at(metresAhead), speed, type);
}

ScenarioActor& Recipe::addActorOn(const Road& onRoad, const char* name, int onLane, float station, float speed, ActorKind type) {
    ScenarioActor& actor = scenario.actors.emplace_back();
    actor.name = name;
    actor.kind = type;
    actor.road = onRoad.id;
    actor.lane = onLane;
    actor.s = station;
    actor.speed = speed;
    secondBest |= type != ActorKind::Pedestrian && !roomInLane(onRoad.profile, onLane, station);
    return actor;
}

ScenarioActor& Recipe::addPedestrian() { return addActor("Pedestrian", lane, 0, 0, ActorKind::Pedestrian); }

// Lanes open and close along the road, and its edge moves with them.
void Recipe::waitBeside(ScenarioActor& pedestrian, bool farSide) const {
    const Profile& profile = road.profile;
    const int side = farSide ? -kerb : kerb, last = laneCount(profile) - 1;
    const auto middle = [&](int of) { return profile.laneMiddle(of, pedestrian.s); };
    pedestrian.lateral = 0;
    for (int i = lane; i >= 0 && i <= last; i += side) {
        pedestrian.lane = i;
        // From one in the middle of the road the way across may lead the other way.
        const bool leadsOver = (acrossRoad(profile, pedestrian.s, middle(i)) - middle(i)) * static_cast<float>(side) < 0;
        const bool sidewalk =
            laneUse(profile.lanes[i].type) == LaneUse::Walking && laneOpen(profile.laneWidthAt(i, pedestrian.s));
        if (sidewalk && leadsOver) return;
    }
    pedestrian.lateral = static_cast<float>(side) * (profile.laneWidthAt(pedestrian.lane, pedestrian.s) / 2 + kBesideRoad);
}

float Recipe::placeAhead(ScenarioActor& pedestrian, bool farSide, float ahead, float behind,
                         const std::function<float(float way)>& needed) {
    constexpr float kStep = 1;  // m further at least, so that it ends
    while (needAhead(ahead + behind)) {
        pedestrian.s = at(ahead);
        waitBeside(pedestrian, farSide);
        const float enough = needed(wayOnFoot(pedestrian));
        if (enough <= ahead) return ahead;
        ahead = std::max(enough, ahead + kStep);
    }
    return 0;
}

float Recipe::wayOnFoot(const ScenarioActor& pedestrian) const {
    const auto across = [&](int of) { return road.profile.laneMiddle(of, pedestrian.s); };
    return std::abs(across(pedestrian.lane) + pedestrian.lateral - across(lane));
}

ScenarioEvent& Recipe::addEvent(int actor, const ScenarioCondition& when, Action action) {
    ScenarioEvent& event = scenario.events.emplace_back();
    event.actor = actor;
    event.when = {when};
    event.action = action;
    return event;
}

void Recipe::changeLane(int actor, const ScenarioCondition& when, int to, float duration) {
    ScenarioEvent& event = addEvent(actor, when, Action::ChangeLane);
    event.lane = to;
    event.duration = duration;
}

void Recipe::takeRoad(int actor, uint32_t to) {
    ScenarioEvent& event = addEvent(actor, atTime(0), Action::TakeRoad);
    event.road = to;
    event.duration = 0;
}

void Recipe::addParam(ScenarioParam param, const char* field) {
    scenario.bindings.push_back({field, static_cast<int>(scenario.params.size())});
    scenario.params.push_back(std::move(param));
}
