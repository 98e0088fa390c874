// Do exported scenarios play elsewhere as they do here? Makes random scenes, exports them, lets the player esmini run the files,
// and tells who is somewhere else than in our own run:
//   korvantis_scene_drift ESMINI MAP.json... [--scenes N] [--seed N] [--only SCENE] [--ready-made] [--folder DIR] [--list]
//
// ESMINI is the path of the player's program, from esmini's releases on GitHub. With --only, it also tells how an actor strays
// second by second. Every second scene has the traffic on the other side of the road. An actor counts until it comes to the end
// of all roads. With --ready-made, the scenes are the ready-made scenarios. The exported files stay in the folder.

#include <cmath>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <glm/geometric.hpp>
#include <random>
#include <sstream>
#include <string>
#include <utility>
#include <vector>

#include "audit.h"
#include "formats/openscenario/osc_axles.h"
#include "formats/openscenario/osc_export.h"
#include "model/country.h"
#include "scenario/lane_room.h"
#include "scenario/make_scenario.h"
#include "scenario/scenario_edit.h"
#include "scenario/scenario_run.h"
#include "services/process.h"
#include "topology/lane_router.h"

namespace {

namespace fs = std::filesystem;
using Action = ScenarioEvent::Action;
using Kind = ScenarioCondition::Kind;

// A distance has to be above this, not just equal to it, before a scene counts as far off. The
// summary at the end prints it too.
constexpr float kFarOff = 3;  // m

// The player is the first name on the command line, the maps are the names after it. An only of -1
// stands for all scenes, so that 0 can name the first one.
struct Options {
    std::string player;
    std::vector<std::string> maps;
    int scenes = 60, only = -1;
    unsigned seed = 1;
    bool readyMade = false, list = false;
    std::string folder = (fs::temp_directory_path() / "korvantis_scene_drift").string();
};

// What readArguments leaves over is the player's path and then the maps. Without a single name
// front() would have nothing to give, so the options go back as they are and main finds no map to
// go through.
Options optionsFrom(int argc, char** argv) {
    Options options;
    options.maps = readArguments(argc, argv,
                                 {{"--scenes", &options.scenes},
                                  {"--seed", &options.seed},
                                  {"--only", &options.only},
                                  {"--ready-made", &options.readyMade},
                                  {"--folder", &options.folder},
                                  {"--list", &options.list}});
    if (options.maps.empty()) return options;
    options.player = options.maps.front();
    options.maps.erase(options.maps.begin());
    return options;
}

// The C++ standard fixes the numbers that mt19937 gives for a seed, but not those of its
// distributions. With the arithmetic done here instead, a seed gives the same rolls with every
// standard library.
class Dice {
public:
    explicit Dice(unsigned seed) : random_(seed) {}
    // The count must be above 0; the result goes from 0 to count - 1.
    int below(int count) { return static_cast<int>(random_() % static_cast<unsigned>(count)); }
    bool oneIn(int count) { return below(count) == 0; }
    // The division by 2 to the power of 32 gives a fraction below 1, though the rounding to float
    // can still bring the result up to most.
    float between(float least, float most) { return least + (most - least) * static_cast<float>(random_() / 4294967296.); }

private:
    std::mt19937 random_;
};

// The geometry is worked out from the map, so a change of the map needs a geo.update after it, as
// main does for the swapped stage.
struct Stage {
    Network map;
    GeoCache geo;
};

// Scenes of a few vehicles and people, who do whatever a user can tell them to.
class SceneMaker {
public:
    // The stage is kept by reference and has to outlive the maker. The router is made from map_
    // and geo_, which must stay declared before it, since members are made in the order of their
    // declaration.
    SceneMaker(const Stage& stage, unsigned seed) : map_(stage.map), geo_(stage.geo), router_(map_, geo_), dice_(seed) {}

    // Actors come before events, because an event is fitted to the road, lane and speed of its
    // actor. The scenario is moved out at the end, so a maker is good for one scene.
    Scenario make() {
        scenario_.name = "Random";
        scenario_.duration = dice_.between(8, 60);
        const int actors = 1 + dice_.below(4);
        for (int i = 0; i < actors; ++i) addActor(i);
        for (int i = 0; i < actors; ++i) addEvents(i);
        return std::move(scenario_);
    }

private:
    struct Place {
        LaneWay way;
        float s = 0;
    };

    // Draws until a place passes all checks, so the map needs at least one lane with a driving
    // direction, room in it and more than 5 m of drivable road. People start from such a lane too,
    // as the place is drawn before the kind of actor.
    Place randomPlace() {
        while (true) {
            const Road& road = map_.roads[dice_.below(static_cast<int>(map_.roads.size()))];
            const RoadGeo* entry = geo_.road(road.id);
            if (!entry) continue;
            const RoadSpan span = drivableSpan(*entry);
            // One place in twelve is drawn from the whole curve rather than the drivable span, so
            // that some actors start inside a junction.
            const bool inJunction = dice_.oneIn(12);
            const float s = inJunction ? dice_.between(0, entry->curve.length) : dice_.between(span.s0, span.s1);
            const int lane = dice_.below(laneCount(road.profile));
            const int dir = router_.laneDir(road.id, lane);
            // The length of the span is tested only here, after s was drawn from it. A span too
            // short for that costs just another round.
            if (span.s1 - span.s0 > 5 && dir != 0 && roomInLane(road.profile, lane, s)) return {{road.id, lane, dir}, s};
        }
    }

    void addActor(int i) {
        constexpr std::pair<ActorKind, const char*> kKinds[] = {{ActorKind::Car, "car"},     {ActorKind::Car, "car"},
                                                                {ActorKind::Car, "van"},     {ActorKind::Truck, "truck"},
                                                                {ActorKind::Bus, "bus"},     {ActorKind::Motorbike, "motorbike"},
                                                                {ActorKind::Pedestrian, ""}, {ActorKind::Car, "car"}};
        const Place place = randomPlace();
        // The first actor takes entry 0 without a roll and so is a car. For the others, "car"
        // stands in three of eight entries and comes up that much more often.
        const auto& [kind, entry] = kKinds[i == 0 ? 0 : dice_.below(static_cast<int>(std::size(kKinds)))];
        ScenarioActor& actor = scenario_.actors.emplace_back();
        actor.name = i == 0 ? "Ego" : "Actor" + std::to_string(i);
        actor.kind = kind;
        actor.catalog = entry;
        actor.ego = i == 0;
        actor.road = place.way.road;
        actor.lane = place.way.lane;
        actor.s = place.s;
        actor.speed = kind == ActorKind::Pedestrian ? 0 : dice_.between(4, 20);
        if (kind == ActorKind::Pedestrian) actor.lateral = 0.5f;  // so that one side of the road is nearer
        // Only a complete route is kept, see addRoute; otherwise the actor stays without one,
        // which act also looks at before it lets somebody take a road.
        if (isVehicle(kind) && dice_.oneIn(4)) addRoute(actor, place);
    }

    // Whoever makes a route sees at once whether it can be driven.
    void addRoute(ScenarioActor& actor, const Place& start) {
        // Walks one to four roads on from the start, each time into a random lane that the router
        // offers, and drops waypoints in the middle of the drivable spans. The walk ends early
        // where no lane goes on.
        LaneWay way = start.way;
        std::vector<ScenarioPoint> route;
        for (int roads = 1 + dice_.below(4); roads > 0; --roads) {
            const std::vector<LaneNext> next = router_.next(way);
            if (next.empty()) break;
            way = next[dice_.below(static_cast<int>(next.size()))].way;
            const RoadSpan span = drivableSpan(*geo_.road(way.road));
            // The last road gets a waypoint for certain, those before it in half of the cases.
            // With three roads, the route has one to three points, and gaps between them are left
            // to the planner.
            if (roads == 1 || dice_.oneIn(2)) route.push_back({way.road, way.lane, (span.s0 + span.s1) / 2, 0});
        }
        if (!route.empty() && router_.planFrom(start.way, start.s, route).complete) actor.route = std::move(route);
    }

    void addEvents(int i) {
        // The index of this actor's latest event in the list that all actors share. It moves on
        // only when an event is really added, so a trigger never points to a dropped event or to
        // somebody else's.
        int last = -1;
        for (int count = dice_.below(4); count > 0; --count) {
            ScenarioEvent event;
            event.actor = i;
            event.when = {trigger(i, last)};
            if (!act(event)) continue;
            // A drawn path begins where the actor will be at the moment of its trigger. A delay
            // would let the actor drive past that start, so paths get none.
            if (event.action != Action::FollowPath && dice_.oneIn(5)) event.delay = dice_.between(0.5f, 2);
            scenario_.events.push_back(std::move(event));
            last = static_cast<int>(scenario_.events.size()) - 1;
        }
    }

    // Rolls 4 and 5 keep the default kind of condition with a value of 1 to 10. So do the other
    // rolls when they do not fit: no earlier event, no vehicle, or a point beyond the road.
    ScenarioCondition trigger(int actor, int lastEvent) {
        ScenarioCondition when;
        when.value = dice_.between(1, 10);
        switch (dice_.below(6)) {
            case 0:
                when.kind = Kind::AfterTravelling;
                when.value = dice_.between(10, 100);
                break;
            case 1:
            case 2:
                if (lastEvent < 0) break;
                when.kind = Kind::AfterEvent;
                when.event = lastEvent;
                when.end = dice_.oneIn(2);
                break;
            case 3: {
                const ScenarioActor& driver = scenario_.actors[actor];
                if (!isVehicle(driver.kind)) break;
                // 40 m on from the start in the driving direction. From s 100 in a lane of
                // direction -1 that is s 60; from s 30 it would be -10, which is off the road, and
                // the default condition stays.
                const float s = driver.s + static_cast<float>(router_.laneDir(driver.road, driver.lane)) * 40;
                if (s < 0 || s > geo_.road(driver.road)->curve.length) break;
                when.kind = Kind::ReachesPoint;
                when.at = {driver.road, driver.lane, s, 0};
                when.value = 3;
                break;
            }
        }
        return when;
    }

    // Fills in a random action and tells whether it suits the actor. On false the event may be
    // half filled, and addEvents throws it away, so an actor can end up with fewer events than
    // were rolled.
    bool act(ScenarioEvent& event) {
        const ScenarioActor& actor = scenario_.actors[event.actor];
        const Profile& profile = map_.road(actor.road)->profile;
        const int dir = router_.laneDir(actor.road, actor.lane);
        event.duration = dice_.between(1, 5);
        if (actor.kind == ActorKind::Pedestrian) {
            event.action = dice_.oneIn(2) ? Action::WalkAcross : Action::FollowPath;
            return event.action != Action::FollowPath || drawPath(event, dir);
        }
        switch (dice_.below(7)) {
            case 0:
                event.action = Action::ChangeSpeed;
                event.target = dice_.between(3, 20);
                // No speed drawn here is above 20 m/s, so the time is enough for a change by all
                // of that. With a maxAccel of 2.5 the event takes at least 8 s, whatever duration
                // was rolled.
                event.duration = std::max(event.duration, 20 / catalogEntry(actor).maxAccel);
                return true;
            case 1:
                event.action = Action::Stop;
                // Again sized for the highest speed, from 20 m/s down to a standstill.
                event.duration = std::max(event.duration, 20 / catalogEntry(actor).maxDecel);
                return true;
            case 2:
                event.action = Action::MoveSideways;
                event.offset = dice_.between(-1.2f, 1.2f);
                return true;
            case 3:
                event.action = Action::FollowPath;
                return drawPath(event, dir);
            case 4: {
                const Road& road = *map_.road(actor.road);
                const std::vector<LaneNext> next = router_.next({actor.road, actor.lane, dir});
                // An actor with a route already has its way laid down, so it is not also told to
                // take a road.
                if (next.empty() || !actor.route.empty()) return false;
                event.action = Action::TakeRoad;
                event.road = next[dice_.below(static_cast<int>(next.size()))].way.road;
                // A lane can lead back onto its own road, and then there is no other road to take.
                return event.road != road.id;
            }
            default:
                event.action = Action::ChangeLane;
                event.lane = dice_.below(laneCount(profile));
                // The new lane must differ from the one at the start and run the same way, so
                // nobody is sent into oncoming traffic. Lane changes by earlier events are not
                // taken into account.
                return event.lane != actor.lane && router_.laneDir(actor.road, event.lane) == dir;
        }
    }

    // From somewhere ahead of where the actor will be on to the side, as a mouse would draw it.
    bool drawPath(ScenarioEvent& event, int dir) {
        const ScenarioActor& actor = scenario_.actors[event.actor];
        const Road& road = *map_.road(actor.road);
        const Curve& curve = geo_.road(actor.road)->curve;
        const bool walks = actor.kind == ActorKind::Pedestrian;
        // Replaces the condition from trigger by a fixed time, because the path can only be laid
        // ahead of the actor if it is known when it starts.
        event.when = {{.kind = Kind::AtTime, .value = dice_.between(0.5f, 4), .at = {}}};
        // Where the actor is by then if it keeps its first speed: from s 100 at 10 m/s and after 2
        // s, s 120. People have speed 0, so their paths start out from where they stand.
        float s = actor.s + static_cast<float>(dir) * actor.speed * event.when[0].value;
        float t = road.profile.laneMiddle(actor.lane, actor.s);
        for (int points = 2 + dice_.below(3); points > 0; --points) {
            s += static_cast<float>(dir) * dice_.between(5, walks ? 10 : 30);
            if (s < 0 || s > curve.length) break;
            // The sideways steps add up, so a path can wander several metres away from the middle
            // of the lane.
            t += dice_.between(-3, 3);
            event.path.push_back(curve.pointAt(s, t, 0));
        }
        if (walks && dice_.oneIn(2)) event.target = 1.5f;
        // The loop stops at the end of the road, which can leave one point or none. That makes no
        // path, and the event is dropped.
        return event.path.size() > 1;
    }

    const Network& map_;
    const GeoCache& geo_;
    LaneRouter router_;
    Dice dice_;
    Scenario scenario_;
};

struct Seen {
    glm::vec2 at;   // x east, y north
    float heading;  // rad
};
using Track = std::vector<Seen>;  // by step

// Cuts a line at its commas and drops the spaces before each cell, so "a, b," gives "a" and "b".
// The min keeps substr within a cell of nothing but spaces, which becomes empty.
std::vector<std::string> cells(const std::string& line) {
    std::vector<std::string> all;
    std::istringstream stream(line);
    for (std::string cell; std::getline(stream, cell, ',');)
        all.push_back(cell.substr(std::min(cell.find_first_not_of(' '), cell.size())));
    return all;
}

// What the player wrote down, one track for each actor.
std::vector<Track> playedTracks(const std::string& path, size_t actors) {
    // One track per actor from the start, so those the player wrote nothing about have an empty
    // one, and so have all if the file cannot be read.
    std::vector<Track> tracks(actors);
    std::ifstream file(path);
    std::string line;
    while (std::getline(file, line) && !line.starts_with("Index")) continue;
    const std::vector<std::string> names = cells(line);
    // Looks for the first heading that begins with the name and gives the number of columns if
    // there is none. The space in "#1 " keeps it from also matching "#10".
    const auto column = [&](const std::string& name) {
        return static_cast<size_t>(std::ranges::find_if(names, [&](const std::string& cell) { return cell.starts_with(name); }) -
                                   names.begin());
    };
    // Each actor has a block of equally many columns, so the cells of actor i lie i blocks behind
    // those of the first. Without a second actor the block reaches to the end of the headings.
    const size_t first = column("#1 "), each = column("#2 ") - first;  // a lone actor's row ends behind it
    const size_t x = column("#1 World_Position_X"), y = column("#1 World_Position_Y"), heading = column("#1 World_Heading_Angle");
    while (std::getline(file, line)) {
        const std::vector<std::string> row = cells(line);
        for (size_t i = 0; i < actors; ++i) {
            // A row too short for this actor is too short for those after it as well. The track
            // then simply gets no further steps.
            if (heading + i * each >= row.size()) break;
            const auto number = [&](size_t cell) { return std::strtof(row[cell + i * each].c_str(), nullptr); };
            tracks[i].push_back({{number(x), number(y)}, number(heading)});
        }
    }
    return tracks;
}

// When an actor comes to a dead end, where it turns round on the spot, or to the end of all roads.
size_t endOfRoads(const Network& map, const ScenarioRun& run, int i) {
    // Gives the number of frames that count, as the index of the first one that does not. It
    // starts at 1 since each frame is compared with the one before.
    for (size_t k = 1; k < run.frames.size(); ++k) {
        const ActorFrame &last = run.frames[k - 1][i], &now = run.frames[k][i];
        if (!now.active) return k;
        const Road* road = map.road(now.road);
        // A turn counts as the end only on a road where one of the two nodes joins no other road.
        // Turns elsewhere are part of the drive and are compared.
        if (!turnedRound(last, now) || (map.degree(road->a) > 1 && map.degree(road->b) > 1)) continue;
        while (k > 1 && run.frames[k - 2][i].s == last.s) --k;
        // The loop above goes back over the time the actor stood before turning. If the turn shows
        // in frame 10 and s was the same in frames 7 to 9, k comes down to 8 and the result is 7,
        // so frames 0 to 6 count.
        return k - 1;
    }
    return run.frames.size();
}

// Directions have z to the south, the flat vectors here have y to the north, hence the minus.
float ahead(const glm::vec2& way, const glm::vec3& dir) { return glm::dot(way, glm::vec2(dir.x, -dir.z)); }
// The direction turned left by a quarter: for one to the east, (1, 0, 0), the left is (0, 1),
// which is north.
float toLeft(const glm::vec2& way, const glm::vec3& dir) { return glm::dot(way, glm::vec2(dir.z, dir.x)); }

// An empty refused means that both sides have played the scene. The -1 in since means never far
// off, and the -1 in actor that no distance above 0 was met.
struct Drift {
    std::string refused;
    std::vector<std::string> notes;
    float worst = 0, at = 0, since = -1;
    int actor = -1;
};

// Exports the scene, lets the player run the file, runs it here as well, and then compares both
// actor by actor and step by step. If the export or the player fails, it returns early with the
// reason in refused.
Drift playBoth(const Stage& stage, const Scenario& scenario, const Options& options, const std::string& name) {
    Drift drift;
    const std::string file = (fs::path(options.folder) / (name + ".xosc")).string(), track = options.folder + "/" + name + ".csv";
    FormatStats stats;
    if (!exportScenario(stage.map, stage.geo, scenario, file, &drift.refused, {}, &stats)) return drift;
    drift.notes = std::move(stats.notes);
    // Otherwise the track of an earlier run would be read as the result of this one if the player
    // wrote none.
    fs::remove(track);
    // Steps are matched by their number alone, so the timestep here has to be the same as
    // kRunStep. The fixed seed makes the player repeat itself from run to run.
    const ProcessResult played = runProcess({options.player, "--headless", "--fixed_timestep", "0.05", "--seed", "1",
                                             "--disable_log", "--osc", file, "--csv_logger", track});
    if (played.code != 0) {
        drift.refused = "the player ended with code " + std::to_string(played.code);
        return drift;
    }
    const ScenarioRun run = runScenario(stage.map, stage.geo, scenario, kRunStep, {});
    const std::vector<Track> tracks = playedTracks(track, scenario.actors.size());
    for (int i = 0; i < static_cast<int>(scenario.actors.size()); ++i) {
        const float axle = osc::axleToMiddle(catalogEntry(scenario.actors[i]));
        const size_t end = std::min(endOfRoads(stage.map, run, i), tracks[i].size());
        for (size_t k = 0; k < end; ++k) {
            const Seen& there = tracks[i][k];
            // The player reports a point that lies axle metres behind the middle along the
            // heading, while our frames hold the middle. Without this shift a long vehicle would
            // seem to be off all the time, and more so in turns.
            const glm::vec2 middle = there.at + axle * glm::vec2(std::cos(there.heading), std::sin(there.heading));
            const ActorFrame& here = run.frames[std::min(k, run.frames.size() - 1)][i];
            const glm::vec2 at(here.pos.x, -here.pos.z);
            const float away = glm::distance(middle, at), t = static_cast<float>(k) * run.dt;
            // Every tenth step, which at 0.05 s is twice a second.
            if (options.only >= 0 && k % 10 == 0)
                std::printf("%s at %.1f s: %.2f m ahead, %.2f m to the left of (%.1f, %.1f), road %u lane %d s %.1f\n",
                            scenario.actors[i].name.c_str(), t, ahead(middle - at, here.dir), toLeft(middle - at, here.dir), at.x,
                            at.y, here.road, here.lane, here.s);
            // The actors are gone through one after another, so a later one can have strayed
            // earlier. This keeps the earliest time of all, which need not belong to the actor
            // with the worst distance.
            if (away > kFarOff && (drift.since < 0 || t < drift.since)) drift.since = t;
            if (away <= drift.worst) continue;
            drift.worst = away;
            drift.at = t;
            drift.actor = i;
        }
    }
    return drift;
}

void describe(const Scenario& scenario) {
    for (const ScenarioActor& actor : scenario.actors)
        std::printf("      %s: %s on road %u lane %d at %.1f, %.1f m/s, %zu waypoints\n", actor.name.c_str(),
                    catalogEntry(actor).id.c_str(), actor.road, actor.lane, actor.s, actor.speed, actor.route.size());
    for (int e = 0; e < static_cast<int>(scenario.events.size()); ++e) {
        const ScenarioEvent& event = scenario.events[e];
        // Shows only the first condition; the random scenes have just one for each event.
        const ScenarioCondition& when = event.when.front();
        std::printf("      %s: %s (target %.1f, lane %d, road %u, offset %.1f, %.1f s), %s %.1f\n",
                    eventName(scenario, e).c_str(), actionName(event.action), event.target, event.lane, event.road, event.offset,
                    event.duration, conditionName(when.kind), when.value);
    }
}

}  // namespace

int main(int argc, char** argv) {
    const Options options = optionsFrom(argc, argv);
    findAssets(argv[0]);
    fs::create_directories(options.folder);
    int far = 0, unsaid = 0, warned = 0, refused = 0, played = 0;
    for (const std::string& path : options.maps) {
        Stage stages[2];
        if (!openMap(path, stages[0].map, stages[0].geo)) return 1;
        stages[1].map = stages[0].map;
        stages[1].map.country = countryProfile(stages[0].map.country).drivesLeft ? "" : "GB";
        // The lanes change sides along with the country, so that the map and the rules of its
        // country agree. The geometry must be updated after both.
        stages[1].map.swapDrivingSide();
        stages[1].geo.gpu = false;
        stages[1].geo.update(stages[1].map);
        // Each ready-made kind is played on both stages: scene 7 is kind 3 on the swapped map, as
        // 7 / 2 is 3 and 7 % 2 is 1.
        const int count = options.readyMade ? 2 * kScenarioKindCount : options.scenes;
        std::vector<Scenario> scenes(count);
        std::vector<Drift> drifts(count);
        // Each call writes only to its own scenes[i] and drifts[i] and just reads the stages, so
        // the order of the calls does not matter. Printing waits until all are done, which keeps
        // the report in order.
        shareOut(count, [&] {
            return [&](size_t i) {
                if (options.only >= 0 && static_cast<int>(i) != options.only) return;
                const Stage& stage = stages[i % 2];
                Drift& drift = drifts[i];
                // A random scene depends only on the seed and its number, so --only brings back
                // the same scene as the full run. Seed 2 and scene 5 give 20019.
                if (!options.readyMade)
                    scenes[i] = SceneMaker(stage, options.seed * 10007 + static_cast<unsigned>(i)).make();
                else if (!makeScenarioAnywhere(ScenarioKind(i / 2), stage.map, stage.geo, scenes[i], &drift.refused))
                    return;
                for (ScenarioActor& actor : scenes[i].actors) actor.control = 0;  // nobody drives them from outside
                // The number in the name keeps the scenes of a map from writing over each other's
                // files.
                drift = playBoth(stage, scenes[i], options, fs::path(path).stem().string() + "_" + std::to_string(i));
            };
        });
        for (int i = 0; i < count; ++i) {
            if (options.only >= 0 && i != options.only) continue;
            const Drift& drift = drifts[i];
            ++played;
            refused += !drift.refused.empty();
            far += drift.since >= 0;
            unsaid += drift.since >= 0 && drift.notes.empty();
            warned += drift.since < 0 && !drift.notes.empty();
            // Without --list, only scenes that were refused or went far off are printed; the rest
            // just count.
            if (!options.list && drift.refused.empty() && drift.since < 0) continue;
            std::printf("  scene %d: ", i);
            if (!drift.refused.empty())
                std::printf("refused: %s\n", drift.refused.c_str());
            else
                std::printf("%s %.1f m off at %.1f s, far off since %.1f s\n",
                            scenes[i].actors[std::max(drift.actor, 0)].name.c_str(), drift.worst, drift.at, drift.since);
            for (const std::string& note : drift.notes) std::printf("    note: %s\n", note.c_str());
            if (options.list) describe(scenes[i]);
        }
    }
    std::printf("%d of %d scenes over %.0f m off, %d of them without a note; notes on %d others; %d refused\n", far, played,
                kFarOff, unsaid, warned, refused);
}
