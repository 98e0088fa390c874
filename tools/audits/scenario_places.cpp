// Do the ready-made scenarios play as they say on real streets, and does background traffic keep to them? Plays each kind at
// random places of maps, then five minutes of traffic, and counts what nobody should see:
//   korvantis_scenario_places MAP.json... [--places N] [--seed N] [--kind ID|traffic] [--vehicles N] [--list]

#include <algorithm>
#include <cstdio>
#include <glm/geometric.hpp>
#include <random>
#include <string>
#include <utility>
#include <vector>

#include "audit.h"
#include "scenario/lane_room.h"
#include "scenario/make_scenario.h"
#include "scenario/scenario_run.h"
#include "topology/lane_router.h"

namespace {

// Plays scenarios of each kind at random places of the given maps, then runs background traffic
// alone, and prints how often something odd was seen. Places are drawn first, with a scenario made
// for each; these are run in parallel, and every run is reduced to a few counters which are then
// summed up in one row per kind. The traffic is stepped through once, comparing each vehicle with
// its state one step before. Both ways of watching ask the same helper whether a lane is closed
// and whether a road leads on.
constexpr int kTriesPerPlace = 300;
constexpr float kLongStand = 150;    // s, longer than a red light
constexpr float kTrafficTime = 300;  // s
constexpr float kJump = 12;          // m; further, and a background vehicle has come back onto the map elsewhere
constexpr float kMeets = 8;          // m between the middles of two who meet
constexpr float kCrawls = 5;         // m/s

struct Options {
    std::vector<std::string> maps;
    int places = 100;
    unsigned seed = 1;
    std::string kind;
    int vehicles = 200;
    bool list = false;
};

Options optionsFrom(int argc, char** argv) {
    Options options;
    options.maps = readArguments(argc, argv,
                                 {{"--places", &options.places},
                                  {"--seed", &options.seed},
                                  {"--kind", &options.kind},
                                  {"--vehicles", &options.vehicles},
                                  {"--list", &options.list}});
    return options;
}

// What one sees of a vehicle's lanes.
class Watcher {
public:
    // Keeps references to the map and its geometry, so both have to outlive the watcher.
    Watcher(const Network& map, const GeoCache& geo) : map_(map), geo_(geo), router_(map, geo) {}

    bool onClosedLane(const ActorFrame& frame) const {
        const RoadGeo* entry = geo_.road(frame.road);
        if (!frame.active || !entry) return false;
        const RoadSpan span = drivableSpan(*entry);
        // Judged strictly inside the drivable span only, so a vehicle at or beyond its ends is not
        // reported. The width is taken at the vehicle's own position, as a lane may be open at one
        // place and closed at another.
        return frame.s > span.s0 && frame.s < span.s1 && !laneOpen(router_.laneWidth(frame.road, frame.lane, frame.s));
    }

    // Whether any lane beside the last one seen leads on past the node ahead.
    bool roadGoesOn(const ActorFrame& last) const {
        const Road* road = map_.road(last.road);
        const RoadGeo* entry = geo_.road(last.road);
        if (!road || !entry) return false;
        // The direction comes from the way the vehicle faced: against the curve of the road it is
        // -1. All lanes of that direction are then asked, so a vehicle that disappears at the end
        // of its own lane still counts if a neighbouring lane leads on.
        const int dir = glm::dot(last.dir, entry->curve.at(last.s).dir) < 0 ? -1 : 1;
        for (int lane = 0; lane < laneCount(road->profile); ++lane)
            if (road->profile.lanes[lane].dir == dir && trafficLane(road->profile.lanes[lane]) &&
                !router_.next({road->id, lane, dir}).empty())
                return true;
        return false;
    }

private:
    const Network& map_;
    const GeoCache& geo_;
    LaneRouter router_;
};

struct Place {
    uint32_t road = 0;
    int lane = 0;
    float s = 0;
    Scenario scenario;
};

std::vector<Place> randomPlaces(const Network& map, const GeoCache& geo, ScenarioKind kind, const Options& options) {
    std::vector<std::pair<double, const Road*>> roads;  // m up to the end of each
    double length = 0;
    // Stores running totals: roads of 100 m and 300 m give 100 and 400. Roads without geometry are
    // left out and cannot be drawn.
    for (const Road& road : map.roads)
        if (const RoadGeo* entry = geo.road(road.id)) roads.emplace_back(length += entry->curve.length, &road);
    // The generator starts afresh for each kind, so a kind gets the same places whether it is
    // played alone or with the others.
    std::mt19937 random(options.seed);
    std::vector<Place> places;
    // Some kinds fit few places, so the search gives up after 300 tries for each place wanted, or
    // 30000 with the default of 100. Fewer places may then come back, and the table shows how
    // many.
    for (int tries = 0; tries < kTriesPerPlace * options.places && static_cast<int>(places.size()) < options.places; ++tries) {
        // The quotient is at least 0 and below 1, so `at` falls within the total length and longer
        // roads are drawn more often. With totals 100 and 400, `at` = 250 finds the second road.
        const double at = length * (random() / 4294967296.);
        const auto found = std::ranges::lower_bound(roads, at, {}, &std::pair<double, const Road*>::first);
        const Road& road = *found->second;
        // The position is measured back from the road's end: 400 - 250 gives s = 150 on a road of
        // 300 m.
        Place place{road.id, static_cast<int>(random() % road.profile.lanes.size()), static_cast<float>(found->first - at), {}};
        const Lane& lane = road.profile.lanes[place.lane];
        if (!trafficLane(lane) || !laneOpen(road.profile.laneWidthAt(place.lane, place.s))) continue;
        // makeScenario fills in the place's scenario, and the place is kept only if that succeeds.
        if (makeScenario(kind, map, geo, place.road, place.lane, place.s, place.scenario)) places.push_back(std::move(place));
    }
    return places;
}

struct Sights {
    // A value above 0 means "seen". `apart` holds metres and `crawls` is 0 or 1, so they are not
    // numbers of events.
    int closedLane = 0, vanished = 0, egoTouches = 0, apart = 0, crawls = 0;
    std::string text;  // the first of each, for a list
};

// Kinds about two who come to a junction at the same time.
bool meetAtJunction(ScenarioKind kind) { return kind >= ScenarioKind::RedLight && kind <= ScenarioKind::Roundabout; }

Sights play(const Network& map, const GeoCache& geo, const Watcher& watcher, ScenarioKind kind, const Place& place) {
    const Scenario& scenario = place.scenario;
    const ScenarioRun run = runScenario(map, geo, scenario, kRunStep, {});
    Sights sights;
    // Counts every call but writes text for the first only, so a sight that recurs does not fill
    // the list.
    const auto see = [&](int& sight, const char* what, int actor, float t) {
        if (sight++ == 0) sights.text += std::string(" ") + scenario.actors[actor].name + what + std::to_string(t) + " s;";
    };
    float nearest = 1e9f;
    for (size_t k = 0; k < run.frames.size(); ++k)
        for (int i = 0; i < static_cast<int>(scenario.actors.size()); ++i) {
            // Pedestrians are left out of the lane checks and also of the nearest distance below.
            if (scenario.actors[i].kind == ActorKind::Pedestrian) continue;
            const ActorFrame& now = run.frames[k][i];
            const float t = static_cast<float>(k) * run.dt;
            // Distances are taken to actor 0, and only in frames where both are active.
            if (i > 0 && now.active && run.frames[k][0].active)
                nearest = std::min(nearest, glm::distance(now.pos, run.frames[k][0].pos));
            // The first frame is held to a stricter rule, room for a vehicle in its lane, because
            // the starting place was chosen by the scenario and not reached by driving.
            const bool tooNarrow = k == 0 && !roomInLane(map.road(now.road)->profile, now.lane, now.s);
            if (!sights.closedLane && (tooNarrow || watcher.onClosedLane(now)))
                see(sights.closedLane, " on a closed lane at ", i, t);
            // Looks at the last active frame, since that one tells where the vehicle was when it
            // went. Leaving at a road that ends is no fault.
            if (k > 0 && run.frames[k - 1][i].active && !now.active && watcher.roadGoesOn(run.frames[k - 1][i]))
                see(sights.vanished, " vanishes at ", i, t);
        }
    if (!run.contacts.empty()) see(sights.egoTouches, " touches somebody at ", 0, run.contacts[0].t);
    // The two sights below make sense only for kinds in which two are to meet; for the others they
    // stay 0.
    if (!meetAtJunction(kind)) return sights;
    // Whole metres are kept: 12.7 m becomes 12, and as the limit is 8 the result is above 0. If
    // the two were never active together, the distance is still the huge starting value, which
    // counts as apart.
    if (nearest > kMeets) sights.text += " they stay " + std::to_string(sights.apart = static_cast<int>(nearest)) + " m apart;";
    for (const ScenarioActor& actor : scenario.actors) sights.crawls |= actor.speed < kCrawls;
    return sights;
}

void playKind(const Network& map, const GeoCache& geo, ScenarioKind kind, const Options& options) {
    const std::vector<Place> places = randomPlaces(map, geo, kind, options);
    // Sized beforehand, so that each job writes an element of its own and the results stay in the
    // order of the places.
    std::vector<Sights> seen(places.size());
    // The outer lambda makes a job that owns its Watcher, so jobs made by separate calls do not
    // share a router.
    shareOut(places.size(),
             [&] { return [&, watcher = Watcher(map, geo)](size_t i) { seen[i] = play(map, geo, watcher, kind, places[i]); }; });
    // Counts places and not events: a place where three vehicles vanish adds 1.
    const auto count = [&](int Sights::*sight) {
        return static_cast<int>(std::ranges::count_if(seen, [&](const Sights& sights) { return sights.*sight > 0; }));
    };
    std::printf("  %-20s %6zu %12d %8d %11d %9d %7d\n", scenarioKindInfo(kind).id, places.size(), count(&Sights::closedLane),
                count(&Sights::vanished), count(&Sights::egoTouches), count(&Sights::apart), count(&Sights::crawls));
    if (!options.list) return;
    for (size_t i = 0; i < places.size(); ++i)
        if (!seen[i].text.empty())
            std::printf("    road %u lane %d s %.0f:%s\n", places[i].road, places[i].lane, places[i].s, seen[i].text.c_str());
}

void watchTraffic(const Network& map, const GeoCache& geo, const Options& options) {
    // The scenario has no actors, so what moves is background traffic alone.
    Scenario scenario;
    scenario.traffic.vehicles = options.vehicles;
    scenario.traffic.seed = options.seed;
    ScenarioSim sim(map, geo, scenario);
    const Watcher watcher(map, geo);
    std::vector<ActorFrame> last = sim.traffic();
    std::vector<bool> closed(last.size());
    std::vector<float> still(last.size());  // s
    int stuck = 0, vanished = 0, gone = 0;
    double metres = 0;
    const auto say = [&](const char* what, size_t i, const ActorFrame& frame) {
        if (options.list)
            std::printf("    vehicle %zu %s at %.1f s: road %u lane %d s %.1f\n", i, what, sim.time(), frame.road, frame.lane,
                        frame.s);
    };
    while (sim.time() < kTrafficTime) {
        for (size_t i = 0; i < last.size(); ++i) {
            const ActorFrame& now = sim.traffic()[i];
            // Each vehicle is reported once at most, however long it stays on closed lanes.
            if (!closed[i] && watcher.onClosedLane(now)) {
                closed[i] = true;
                say("on a closed lane", i, now);
            }
            // A vehicle that leaves may be set down elsewhere without being inactive in between,
            // so a leap within one step counts as leaving too.
            const bool left = last[i].active && (!now.active || glm::distance(last[i].pos, now.pos) > kJump);
            if (left && watcher.roadGoesOn(last[i])) {
                ++vanished;
                say("vanishes", i, last[i]);
            }
            still[i] = now.active && now.speed < 0.1f ? still[i] + kRunStep : 0;
            // True just in the step in which the time passes the limit, so one long stand counts
            // once. Moving sets the time back to 0, and a later stand can count again.
            if (still[i] > kLongStand && still[i] - kRunStep <= kLongStand) {
                ++stuck;
                say("stands for long", i, now);
            }
            metres += now.active ? now.speed * kRunStep : 0;
            gone += last[i].active && !now.active;
        }
        // The state is kept before the step is made; the other way round, both would be the same
        // and no vehicle would seem to leave.
        last = sim.traffic();
        sim.step(kRunStep);
    }
    // The mean speed is spread over all vehicles and the full time, including those that stand or
    // are away: 200 vehicles that cover 600000 m in 300 s give 10 m/s. The lower bound of 1 avoids
    // dividing by zero without traffic.
    std::printf(
        "  traffic: of %zu vehicles %d drive on a closed lane, %d times one vanishes where its road goes on, %d stay away, "
        "%d stand for over %.0f s; %.1f m/s\n",
        last.size(), static_cast<int>(std::ranges::count(closed, true)), vanished, gone, stuck, kLongStand,
        metres / kTrafficTime / std::max<double>(last.size(), 1));
}

}  // namespace

int main(int argc, char** argv) {
    const Options options = optionsFrom(argc, argv);
    findAssets(argv[0]);
    for (const std::string& path : options.maps) {
        Network map;
        GeoCache geo;
        // A map that does not open ends the run with 1. What is seen on the maps is only printed
        // and does not change the exit code.
        if (!openMap(path, map, geo)) return 1;
        std::printf("%s\n  %-20s places  closed lane vanishes ego touches apart>8m <5 m/s\n", path.c_str(), "kind");
        for (int i = 0; i < kScenarioKindCount; ++i) {
            const auto kind = static_cast<ScenarioKind>(i);
            if (options.kind.empty() || options.kind == scenarioKindInfo(kind).id) playKind(map, geo, kind, options);
            // Playing a kind can take long, so its row is written out at once.
            std::fflush(stdout);
        }
        if (options.kind.empty() || options.kind == "traffic") watchTraffic(map, geo, options);
    }
}
