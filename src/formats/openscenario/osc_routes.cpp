// Simulators choose their own way between the waypoints of a route, and any way without one. Here everybody's way is known lane
// by lane, so routes name the lanes inside junctions wherever there is a choice.

#include <algorithm>
#include <climits>
#include <cmath>
#include <glm/gtc/constants.hpp>
#include <iterator>
#include <span>

#include "formats/openscenario/osc_names.h"
#include "formats/openscenario/osc_writer.h"
#include "scenario/scenario_run.h"
#include "topology/lane_users.h"

namespace osc {

namespace {

using Connection = OdrStats::Connection;
using Way = std::vector<const Connection*>;

constexpr float kIntoRoad = 20;  // m behind a junction, where a route may end

std::span<const Connection> connectionsFrom(const OdrStats& roads, int road, int lane) {
    const auto key = [](const Connection& way) { return std::pair(way.fromRoad, way.fromLane); };
    return std::ranges::equal_range(roads.connections, std::pair(road, lane), {}, key);
}

// The one into the road, best into the lane; null when there is none.
const Connection* into(std::span<const Connection> ways, int road, int lane) {
    const Connection* found = nullptr;
    for (const Connection& way : ways)
        if (way.toRoad == road && (!found || way.toLane == lane)) found = &way;
    return found;
}

// Onto a ring, along its lane and off into the road, the first time or the second. Empty when that lane does not lead there.
Way roundRing(const OdrStats& roads, const Connection& entry, int road, int lane, bool passesBy) {
    constexpr size_t kMostJunctions = 100;
    Way way{&entry};
    while (way.size() < kMostJunctions) {
        const auto next = connectionsFrom(roads, way.back()->toRoad, way.back()->toLane);
        const Connection* exit = into(next, road, lane);
        if (exit && !passesBy) {
            way.push_back(exit);
            return way;
        }
        if (exit) passesBy = false;
        const auto onward = std::ranges::find(next, true, &Connection::ring);
        if (onward == next.end()) break;
        way.push_back(&*onward);
    }
    return {};
}

// How far a way leads round a place, rad.
float turnRound(const glm::vec3& centre, const std::vector<glm::vec3>& way) {
    float turn = 0;
    for (size_t i = 1; i < way.size(); ++i)
        turn += std::remainder(headingTo(centre, way[i]) - headingTo(centre, way[i - 1]), glm::two_pi<float>());
    return turn;
}

glm::vec3 endAt(const Network& map, const GeoCache& geo, uint32_t road, uint32_t node) {
    const RoadGeo& entry = *geo.road(road);
    return entry.curve.at(map.road(road)->a == node ? entry.trimStart : entry.curve.length - entry.trimEnd).pos;
}

}  // namespace

void writeRoute(Xml& xml, const std::string& name, const std::vector<LanePlace>& waypoints) {
    Nested action(xml, "RoutingAction");
    action.in("AssignRouteAction").in("Route", "name", name, "closed", "false");
    xml.leaf("ParameterDeclarations");
    for (const LanePlace& place : waypoints) {
        const Nested waypoint(xml, "Waypoint", "routeStrategy", "shortest");
        writePlace(xml, place);
    }
}

void Writer::startRoute(Xml& xml, const ScenarioActor& driver) {
    const ScenarioPoint start{driver.road, driver.lane, driver.s, driver.lateral};
    std::vector<LanePlace> waypoints;
    if (const auto place = lanePlace(start, &driver)) waypoints.push_back(*place);
    size_t written = 0;
    const auto writeNext = [&] {
        if (const auto place = lanePlace(driver.route[written++]))
            waypoints.push_back(*place);
        else
            fail(driver.name + "'s route: waypoint " + std::to_string(written) + " is not on an exported lane");
    };

    const std::vector<RouteLeg> legs = router.planFrom(router.wayOf(start), driver.s, driver.route).legs;
    bool inLane = true;  // simulators do not change lane for a route
    for (size_t k = 0; k < legs.size(); ++k) {
        const RouteLeg& leg = legs[k];
        inLane &= !leg.laneChange;
        if (leg.node && inLane) through({legs[k - 1].way, {leg.way, leg.node, leg.kind, leg.path}}, waypoints);
        if (leg.waypoint < 0) continue;
        writeNext();
        inLane = true;
    }
    while (written < driver.route.size()) writeNext();
    const Nested action(xml, "PrivateAction");
    writeRoute(xml, driver.name + "_route", waypoints);
}

// Adds the lanes that are driven inside a junction, if simulators could take others into the same road.
void Writer::through(const LaneTurn& turn, std::vector<LanePlace>& waypoints) const {
    const auto from = roads.roadRefs.find(turn.from.road), to = roads.roadRefs.find(turn.next.way.road);
    if (from == roads.roadRefs.end() || to == roads.roadRefs.end()) return;
    const int road = to->second.id, lane = to->second.laneIds[turn.next.way.lane];
    const auto ways = connectionsFrom(roads, from->second.id, from->second.laneIds[turn.from.lane]);
    Way way;
    if (std::ranges::any_of(ways, &Connection::ring))
        way = alongRing(turn, ways, road, lane);
    else if (std::ranges::count(ways, road, &Connection::toRoad) > 1)
        way = {into(ways, road, lane)};
    for (const Connection* inside : way)
        waypoints.push_back({.road = inside->road, .lane = inside->lane, .offset = "0", .s = number(inside->length / 2)});
}

// Of the ring's lanes that lead from road to road the one that is driven here, or the nearest to it.
Way Writer::alongRing(const LaneTurn& turn, std::span<const Connection> entries, int road, int lane) const {
    const uint32_t node = turn.next.node;
    const glm::vec3 centre = map.node(node)->pos;
    const float turned = turnRound(centre, turn.next.path), side = turned < 0 ? -1.f : 1.f;
    const float apart = side * (headingTo(centre, endAt(map, geo, turn.next.way.road, node)) -
                                headingTo(centre, endAt(map, geo, turn.from.road, node)));
    const float once = turn.from.road == turn.next.way.road ? glm::two_pi<float>() : glm::mod(apart, glm::two_pi<float>());
    const bool passesBy = std::abs(turned) > once + glm::pi<float>();  // an exit beside the entry, after a whole round

    const int driven = drivenRingLane(geo.nodes.at(node).ringLanes);
    Way best;
    int least = INT_MAX;
    for (const Connection& entry : entries) {
        const int aside = std::abs(std::abs(entry.toLane) - driven);
        if (!entry.ring || aside >= least) continue;
        Way way = roundRing(roads, entry, road, lane, passesBy);
        if (way.empty()) continue;
        least = aside;
        best = std::move(way);
    }
    return best;
}

// What drivers without a route do at the junctions that they come to while the scenario lasts.
std::vector<std::vector<Writer::LaneTurn>> Writer::turnsWithoutRoute() const {
    std::vector<std::vector<LaneTurn>> turns(scenario.actors.size());
    std::vector<int> drivers;
    for (int i = 0; i < int(scenario.actors.size()); ++i) {
        const ScenarioActor& actor = scenario.actors[i];
        const auto isSent = [i](const ScenarioEvent& event) {
            return event.actor == i && event.action == ScenarioEvent::Action::TakeRoad;
        };
        const bool vehicle = actor.kind != ActorKind::Object && actor.kind != ActorKind::Pedestrian;
        if (vehicle && actor.route.empty() && !actor.reverse && actor.control != 1 &&
            std::ranges::none_of(scenario.events, isSent))
            drivers.push_back(i);
    }
    if (drivers.empty()) return turns;

    Scenario alone = scenario;
    alone.traffic.vehicles = 0;
    ScenarioSim sim(map, geo, alone);
    std::vector<ActorFrame> last = sim.actors();
    for (int steps = runSteps(scenario.duration, kRunStep); steps > 0; --steps) {
        sim.step(kRunStep);
        for (const int i : drivers) {
            const ActorFrame &before = last[i], &now = sim.actors()[i];
            if (now.road == before.road || !now.active) continue;
            const LaneWay from{before.road, before.lane, router.laneDir(before.road, before.lane)};
            for (LaneNext& next : router.next(from))
                if (next.way.road == now.road && next.way.lane == now.lane) {
                    turns[i].push_back({from, std::move(next)});
                    break;
                }
        }
        last = sim.actors();
    }
    return turns;
}

void Writer::straightOn(Xml& xml, const ScenarioActor& driver, const std::vector<LaneTurn>& turns) {
    const auto hasChoice = [&](const LaneTurn& turn) {
        const auto from = roads.roadRefs.find(turn.from.road);
        if (from == roads.roadRefs.end()) return false;
        const auto ways = connectionsFrom(roads, from->second.id, from->second.laneIds[turn.from.lane]);
        return ways.size() > 1 || std::ranges::any_of(ways, &Connection::ring);  // a ring has several ways off
    };
    if (std::ranges::none_of(turns, hasChoice)) return;
    std::vector<LanePlace> waypoints;
    const auto add = [&](const std::optional<LanePlace>& place) {
        if (place) waypoints.push_back(*place);
    };
    add(lanePlace({driver.road, turns.front().from.lane, driver.s, 0}, &driver));
    for (size_t k = 0; k < turns.size(); ++k) {
        through(turns[k], waypoints);
        const LaneWay& way = k + 1 < turns.size() ? turns[k + 1].from : turns[k].next.way;
        add(lanePlace(behindJunction(way)));
    }
    const Nested action(xml, "PrivateAction");
    writeRoute(xml, kStraightOn, waypoints);
}

ScenarioPoint Writer::behindJunction(const LaneWay& way) const {
    const RoadGeo& entry = *geo.road(way.road);
    const float start = entry.trimStart, end = entry.curve.length - entry.trimEnd;
    return {way.road, way.lane, way.dir > 0 ? std::min(start + kIntoRoad, end) : std::max(start, end - kIntoRoad), 0};
}

void Writer::takeRoad(Xml& xml, int event) {
    const ScenarioEvent& e = scenario.events[event];
    const ScenarioActor& driver = *actor(e.actor);
    const Road *from = map.road(driver.road), *to = map.road(e.road);
    if (!from || !to || !geo.road(e.road)) return fail("A route goes to a road that no longer exists");
    if (driver.lane < 0 || driver.lane >= laneCount(from->profile)) return fail(driver.name + " is not on an exported lane");

    const int dir = to->a == from->a || to->a == from->b ? 1 : -1;
    const std::vector<Lane>& lanes = to->profile.lanes;
    const auto first = std::ranges::find_if(lanes, [&](const Lane& lane) { return trafficLane(lane) && lane.dir == dir; });
    if (first == lanes.end()) return fail("The route's road has no lane leaving the junction");
    const std::optional<LaneTurn> turn = turnInto(driver, *to);

    const std::optional<LanePlace> start = lanePlace(routeStart(driver, *to, turn ? turn->from.lane : driver.lane));
    if (!start) return fail(driver.name + " is not on an exported lane");
    std::vector<LanePlace> waypoints{*start};
    if (turn) through(*turn, waypoints);
    const std::optional<LanePlace> goal =
        lanePlace(behindJunction({e.road, turn ? turn->next.way.lane : int(first - lanes.begin()), dir}));
    if (!goal) return fail("The route's road is not exported");
    waypoints.push_back(*goal);

    const std::string name = "route" + std::to_string(event);
    Nested action(xml, "Action", "name", name);
    action.in("PrivateAction");
    writeRoute(xml, name, waypoints);
}

// Simulators refuse a route from a lane that does not lead there, also where the driver changes lane before. The driver's own
// lane comes first, then the nearest. Empty when the roads do not meet.
std::optional<Writer::LaneTurn> Writer::turnInto(const ScenarioActor& driver, const Road& to) const {
    const int dir = router.laneDir(driver.road, driver.lane);
    const std::vector<Lane>& lanes = map.road(driver.road)->profile.lanes;
    std::optional<LaneTurn> best;
    for (int lane = 0; lane < int(lanes.size()) && !driver.reverse; ++lane) {
        const LaneWay way{driver.road, lane, dir};
        if (lanes[lane].dir != dir || !sameUsers(lanes[lane], lanes[driver.lane])) continue;
        if (best && std::abs(best->from.lane - driver.lane) <= std::abs(lane - driver.lane)) continue;
        for (LaneNext& next : router.next(way))
            if (next.way.road == to.id) best = LaneTurn{way, std::move(next)};
    }
    return best;
}

// Simulators look for the way from one waypoint to the next in all directions, and give up in a dense city. So the route begins
// where the actor comes to the junction.
ScenarioPoint Writer::routeStart(const ScenarioActor& driver, const Road& to, int lane) const {
    constexpr float kBefore = 5;  // m
    const ScenarioPoint here{driver.road, lane, driver.s, 0};
    const Road& from = *map.road(driver.road);
    const RoadGeo* fromGeo = geo.road(driver.road);
    const bool toEnd = (from.profile.lanes[driver.lane].dir < 0) == driver.reverse;
    const uint32_t node = toEnd ? from.b : from.a;
    if (!fromGeo || (to.a != node && to.b != node)) return here;
    const float s = toEnd ? fromGeo->curve.length - fromGeo->trimEnd - kBefore : fromGeo->trimStart + kBefore;
    return (toEnd ? s > driver.s : s < driver.s) ? ScenarioPoint{driver.road, lane, s, 0} : here;
}

}  // namespace osc
