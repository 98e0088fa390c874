// Does background traffic get through? Plays places of every kind at two densities, or maps, and counts what nobody should see:
//   korvantis_traffic_watch [MAP.json...] [--place TEXT] [--minutes N] [--seeds N] [--density N] [--list]
// The density is in vehicles for each km of lane. A vehicle is stuck when it has stood for over three minutes: the last of those
// that it waits for has a free way, or waits for one of them.

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <glm/geometric.hpp>
#include <map>
#include <mutex>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "audit.h"
#include "scenario/encounter.h"
#include "scenario/scenario_run.h"
#include "scenario/sim_state.h"
#include "traffic_places.h"

namespace {

using Agent = ScenarioSim::Impl::Agent;
using Wait = ScenarioSim::Impl::Wait;

constexpr float kLongStand = 180;  // s
constexpr float kStanding = 0.1f;  // m/s
constexpr float kJump = 0.35f;     // m in a step, beyond what a vehicle's speed explains...
constexpr float kComesBack = 12;   // ...and from which on it has left the map and come back elsewhere
constexpr float kInside = 0.15f;   // m that bodies must be in one another
constexpr size_t kMostNamed = 4;   // of those who wait for each other
constexpr size_t kMostLines = 40;  // for each run of a list

struct Options {
    std::vector<std::string> maps;
    std::string place;
    int minutes = 20, seeds = 1, density = 0;  // 0 = two of them
    bool list = false;
};

Options optionsFrom(int argc, char** argv) {
    Options options;
    options.maps = readArguments(argc, argv,
                                 {{"--place", &options.place},
                                  {"--minutes", &options.minutes},
                                  {"--seeds", &options.seeds},
                                  {"--density", &options.density},
                                  {"--list", &options.list}});
    return options;
}

struct Place {
    std::string name;
    Network map;
    GeoCache geo;
};

// Maps named on the command line take the place of the built-in places, and --place picks among
// the built-in ones alone. Without it the text is empty, which find() meets at 0 in each name, so
// they all run.
std::vector<Place> placesFor(const Options& options) {
    std::vector<Place> places;
    for (const std::string& path : options.maps) {
        Place& place = places.emplace_back();
        place.name = std::filesystem::path(path).stem().string();
        if (!openMap(path, place.map, place.geo)) places.pop_back();
    }
    // Asks whether maps were named, not whether one opened: if none of them opens, the list stays
    // empty and the built-in places don't step in.
    if (!options.maps.empty()) return places;
    for (TrafficPlace& found : trafficPlaces()) {
        if (found.name.find(options.place) == std::string::npos) continue;
        Place& place = places.emplace_back();
        place.name = std::move(found.name);
        place.map = std::move(found.map);
        place.geo.gpu = false;
        place.geo.update(place.map);
    }
    return places;
}

struct Job {
    const Place* place;
    int density;
    uint32_t seed;
};

// Turns a density into a number of vehicles, from the length of each road times its traffic lanes.
// A single road of 2 km with two such lanes makes 4000 m, which at 15 for each km is 60 vehicles.
// Roads without geometry add nothing.
Scenario trafficOf(const Job& job) {
    double metres = 0;
    for (const Road& road : job.place->map.roads)
        if (const RoadGeo* entry = job.place->geo.road(road.id))
            metres += entry->curve.length * static_cast<double>(std::ranges::count_if(road.profile.lanes, trafficLane));
    Scenario scenario;
    scenario.traffic.vehicles = std::max(static_cast<int>(metres / 1000 * job.density), 2);
    scenario.traffic.seed = job.seed;
    return scenario;
}

// Sums over all vehicles of a run. `standing` is in vehicle seconds and `metres` in vehicle
// metres, until report() divides them by the time of all vehicles together; `longest` is in
// seconds.
struct Counts {
    int free = 0, circle = 0;  // stuck vehicles
    int touches = 0, jumps = 0, offLane = 0, red = 0;
    int passed = 0;  // junctions, or ends of the only road
    double standing = 0, metres = 0, longest = 0;
    std::string text;
};

const char* reasonOf(Wait wait) {
    switch (wait) {
        case Wait::GivesWay:
            return "lets go first";
        case Wait::Crossed:
            return "is crossed by";
        case Wait::Joins:
            return "has no room behind";
        case Wait::AtRed:
            return "at red before";
        case Wait::Behind:
            return "behind";
    }
    return "";
}

// Plays one job and compares each vehicle before and after every step. A vehicle is known by its
// index in sim_.agents, also in the sets that outlast a step, so an index has to keep meaning the
// same vehicle. A Watch is good for one run, since run() moves the counts out.
class Watch {
public:
    explicit Watch(const Job& job) : map_(job.place->map), geo_(job.place->geo), sim_(map_, geo_, trafficOf(job)) {}

    Counts run(float seconds) {
        while (sim_.clock < seconds) {
            const std::vector<Agent> before = sim_.agents;
            std::vector<bool> atRed;
            for (const Agent& agent : before) {
                // Lights are read before the step, because they may change during it. Vehicles
                // that are not on a lane get an entry too, so that atRed and before share their
                // indices.
                const SignalState* light = agent.onLane() ? sim_.lightAhead(agent.road, agent.dirSign) : nullptr;
                atRed.push_back(light && *light == SignalState::Red);
            }
            sim_.step(kRunStep, {});
            // A vehicle that appears or vanishes in this step has no two positions to compare.
            for (size_t i = 0; i < before.size(); ++i)
                if (before[i].active && sim_.agents[i].active) look(static_cast<int>(i), before[i], atRed[i]);
            findTouches();
        }
        return std::move(counts_);
    }

    size_t vehicles() const { return sim_.agents.size(); }

private:
    void tell(int i, const char* what, const std::string& more = {}) {
        // The limit is on lines only: callers have already raised their counts, so these stay
        // right after the 40th line.
        if (++lines_ > kMostLines) return;
        const Agent& agent = sim_.agents[i];
        char line[200];
        std::snprintf(line, sizeof line, "    %.1f s: %d %s, road %u lane %d s %.1f%s, %.1f m/s", sim_.clock, i, what, agent.road,
                      agent.lane, agent.s, agent.onJunction ? " on the junction behind" : "", agent.speed);
        counts_.text += line + more + "\n";
    }

    void look(int i, const Agent& before, bool atRed) {
        const Agent& now = sim_.agents[i];
        counts_.standing += now.speed < kStanding ? kRunStep : 0;
        counts_.metres += now.speed * kRunStep;
        counts_.longest = std::max<double>(counts_.longest, now.stillTime);
        // True only in the step in which the stand passes the limit, so a vehicle that stands for
        // 500 s counts once, and again only after it has moved.
        if (now.stillTime > kLongStand && before.stillTime <= kLongStand) findCause(i);

        const float way = glm::distance(before.pos, now.pos);
        const bool turnedRound = before.onLane() && now.onLane() && now.dirSign != before.dirSign && now.road == before.road;
        // Three signs that a vehicle was put elsewhere: it moved over 12 m in a step, it faces the
        // other way on the same road, or it is on a road that is neither its old one nor the one
        // it was turning into. Such a step must not reach the tests below, which would take it for
        // a jump.
        const bool cameBack = way > kComesBack || turnedRound || (now.road != before.road && now.road != before.turn.road);
        if (cameBack) {
            counts_.passed += map_.roads.size() == 1;
            return;
        }
        // The speed is the one after the step, so a braking vehicle has come further than it
        // explains; the factor and kJump make room for that. For one that has just stopped the
        // limit is 0.35 m.
        if (way > 1.6f * now.speed * kRunStep + kJump) {
            ++counts_.jumps;
            tell(i, "jumps");
        }
        if (before.onLane() && now.road != before.road) ++counts_.passed;  // where lanes just go on
        if (before.onLane() && now.onJunction) {
            // A node where the road merely ends is no junction passed.
            counts_.passed += !sim_.deadEnds.contains(now.turn.node);
            if (atRed) {
                ++counts_.red;
                tell(i, "passes a red light");
            }
        }
        if (!now.onLane()) return;
        const bool closed = !laneOpen(map_.road(now.road)->profile.laneWidthAt(sim_.laneNow(now), now.s));
        // offLane_ remembers who is on a closed lane, so each visit counts once, however many
        // steps it takes. The entry goes when the vehicle is on an open lane again.
        if (closed && offLane_.insert(i).second) {
            ++counts_.offLane;
            tell(i, "drives on a closed lane");
        } else if (!closed) {
            offLane_.erase(i);
        }
    }

    // The last one of those who wait for each other tells why all of them stand.
    void findCause(int i) {
        // Follows waitsFor until nobody comes next or somebody comes up twice. If 3 waits for 7, 7
        // for 9 and 9 for nobody (below 0), the chain is 3, 7, 9 and the way is free. If 9 waits
        // for 7, it is a circle, and 3 counts as stuck in it although it only stands behind.
        std::vector<int> chain;
        int next = i;
        for (; next >= 0 && !std::ranges::count(chain, next); next = sim_.agents[next].waitsFor) chain.push_back(next);
        std::string line = " the last of " + std::to_string(chain.size());
        // Names the end of the chain, where the cause is: of six vehicles the last four, from k =
        // 2. The min keeps the unsigned difference from wrapping round for shorter chains.
        for (size_t k = chain.size() - std::min(chain.size(), kMostNamed); k < chain.size(); ++k) {
            const Agent& agent = sim_.agents[chain[k]];
            line += "; " + std::to_string(chain[k]) + (agent.onJunction ? " on a junction" : "") +
                    (agent.asksInto >= 0 ? " at its lane's end" : "") + " " + reasonOf(agent.wait) + " " +
                    std::to_string(agent.waitsFor);
        }
        const bool circle = next >= 0;
        ++(circle ? counts_.circle : counts_.free);
        tell(i, circle ? "stands in a circle" : "stands with a free way", ":" + line);
    }

    void findTouches() {
        // Bodies are taken in by kInside on every side, so that vehicles which barely brush each
        // other don't count.
        const auto body = [](const Agent& agent) {
            return boxAt(agent.pos, agent.dir, agent.halfLength - kInside, agent.halfWidth - kInside);
        };
        const std::vector<Agent>& all = sim_.agents;
        std::set<std::pair<int, int>> touching;
        for (int i = 0; i < static_cast<int>(all.size()); ++i)
            for (int j = 0; j < i; ++j) {
                const Agent &a = all[i], &b = all[j];
                // A cheap test before the costly one. The extra metre is for corners, which are
                // further from the middle than half the length.
                if (!a.active || !b.active || glm::distance(a.pos, b.pos) > a.halfLength + b.halfLength + 1) continue;
                // On a bridge and below it, two bodies overlap on the map without meeting.
                if (!overlap(body(a), body(b)) || !onOneLevel(geo_, a.frame(), b.frame())) continue;
                // Noted even if the pair touched before: touching_ is replaced as a whole below,
                // so a pair counts once while it stays in contact and anew after it has parted. As
                // j < i, each pair has one form.
                touching.emplace(i, j);
                if (touching_.contains({i, j})) continue;
                ++counts_.touches;
                const bool through = std::ranges::count(a.drivesThrough, j) || std::ranges::count(b.drivesThrough, i);
                tell(i, "touches",
                     " " + std::to_string(j) + (through ? " to end a standstill" : "") +
                         (a.targetLane >= 0 || b.targetLane >= 0 ? " changing lanes" : ""));
            }
        touching_ = std::move(touching);
    }

    // Has to stay above sim_, together with geo_: members are set up in this order, and sim_ is
    // built from both.
    const Network& map_;
    const GeoCache& geo_;
    ScenarioSim::Impl sim_;
    Counts counts_;
    size_t lines_ = 0;
    std::set<int> offLane_;
    std::set<std::pair<int, int>> touching_;
};

std::string report(const Job& job, const Options& options) {
    Watch watch(job);
    const double seconds = 60 * options.minutes;
    const Counts found = watch.run(static_cast<float>(seconds));
    // Vehicle seconds: 60 vehicles in 20 minutes make 72000. Metres divided by that are the mean
    // speed, standing time the share that stands. The 1 avoids a division by zero without
    // vehicles.
    const double all = seconds * static_cast<double>(std::max<size_t>(watch.vehicles(), 1));
    char line[200];
    std::snprintf(line, sizeof line, "%-34s %4zu %4u %8.0f %5.1f %7.1f %7.0f %5d %6d %7d %5d %3d %3d\n", job.place->name.c_str(),
                  watch.vehicles(), job.seed, found.passed / seconds * 3600, found.metres / all, 100 * found.standing / all,
                  found.longest, found.free, found.circle, found.touches, found.jumps, found.offLane, found.red);
    return options.list ? line + found.text : line;
}

}  // namespace

int main(int argc, char** argv) {
    const Options options = optionsFrom(argc, argv);
    findAssets(argv[0]);
    // Jobs point into this list, so it must be complete before the first job is made and must not
    // change afterwards.
    const std::vector<Place> places = placesFor(options);
    std::vector<Job> jobs;
    for (const Place& place : places)
        for (const int density : options.density ? std::vector{options.density} : std::vector{15, 50})
            for (int seed = 1; seed <= options.seeds; ++seed) jobs.push_back({&place, density, static_cast<uint32_t>(seed)});

    std::printf("%-34s cars seed passed/h   m/s stand %% longest  free circle touches jumps off red\n", "place");
    std::vector<std::string> reports(jobs.size());
    size_t printed = 0;
    std::mutex printing;
    shareOut(jobs.size(), [&] {
        return [&](size_t i) {
            // Played outside the lock, so that workers wait for each other only while they store
            // and print.
            std::string text = report(jobs[i], options);
            const std::lock_guard lock(printing);
            reports[i] = std::move(text);
            // Prints in the order of the jobs, whichever ends first. If job 1 is done before job
            // 0, it waits in its slot; job 0 then prints both. An empty slot means not done yet,
            // which works because a report has at least its line of numbers.
            for (; printed < reports.size() && !reports[printed].empty(); ++printed) std::fputs(reports[printed].c_str(), stdout);
            std::fflush(stdout);
        };
    });
}
