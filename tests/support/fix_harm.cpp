#include "support/fix_harm.h"

#include <algorithm>
#include <cmath>
#include <glm/geometric.hpp>
#include <map>
#include <set>
#include <unordered_set>
#include <utility>

#include "geometry/buried_roads.h"
#include "geometry/map_changes.h"
#include "model/text.h"
#include "scenario/scenario_points.h"
#include "support/geometry_checks.h"
#include "support/lane_ways.h"
#include "topology/keep_joins.h"
#include "topology/movements.h"
#include "topology/settle.h"
#include "topology/upkeep.h"
#include "validate/fixes.h"
#include "validate/known_findings.h"
#include "validate/road_scan.h"
#include "validate/validator.h"

namespace {

using RoadSet = std::set<uint32_t>;
using Harm = std::vector<FixHarm>;

RoadSet roadsAround(const GeoCache& geo, const glm::vec3& place) {
    constexpr float kAround = 120;  // m
    const std::vector<uint32_t> found = geo.roadBoxes.touching(place - kAround, place + kAround);
    return {found.begin(), found.end()};
}

RoadSet allRoads(const Network& map) {
    RoadSet roads;
    for (const Road& road : map.roads) roads.insert(road.id);
    return roads;
}

// The places that scenarios and routes name, by what names them.
std::vector<std::pair<std::string, glm::vec3>> namedPlaces(const Network& map, const GeoCache& geo) {
    std::vector<std::pair<std::string, glm::vec3>> places;
    const auto add = [&](std::string what, const ScenarioPoint& point) {
        glm::vec3 pos(NAN);
        pointPosition(map, geo, point, pos);
        places.emplace_back(std::move(what), pos);
    };
    for (const Scenario& scenario : map.scenarios)
        for (const ScenarioActor& actor : scenario.actors) {
            ScenarioPoint point;
            point.road = actor.road;
            point.lane = actor.lane;
            point.s = actor.s;
            add(scenario.name + ": " + actor.name, point);
        }
    for (const MapRoute& route : map.routes)
        for (const ScenarioPoint& point : route.points) add(route.name, point);
    return places;
}

// Whether no lane leads into this one, though other roads are there: then nobody starts from it.
bool isNeverEntered(const Network& map, const GeoCache& geo, const LaneSpot& spot) {
    const Road& road = *map.road(spot.road);
    const uint32_t start = road.profile.lanes[spot.lane].dir > 0 ? road.a : road.b;
    return map.degree(start) > 1 && std::ranges::none_of(nodeMoves(map, geo, start), [&](const LaneMove& move) {
               return move.toRoad == spot.road && move.toLane == spot.lane;
           });
}

// What a fix may not change for the worse.
struct State {
    std::vector<LaneSpot> spots;
    std::vector<bool> neverEntered;  // of the spots
    std::vector<LaneWays::Reach> reach;
    std::map<uint32_t, float> buried;  // m of each road
    std::vector<std::pair<std::string, glm::vec3>> named;
};

State stateOf(const Network& map, const GeoCache& geo, const RoadSet& roads, const std::vector<LaneSpot>* spots = nullptr) {
    const LaneWays ways(map, geo, roads);
    State state;
    state.spots = spots ? *spots : ways.spots();
    if (!spots)
        for (const LaneSpot& spot : state.spots) state.neverEntered.push_back(isNeverEntered(map, geo, spot));
    state.reach = ways.reach(state.spots);
    for (const uint32_t id : roads) state.buried[id] = buriedLength(map, geo, id);
    state.named = namedPlaces(map, geo);
    return state;
}

template <class List>
void compareLists(const List& before, const List& after, const char* what, Harm& harm) {
    std::unordered_set<uint32_t> left;
    for (const auto& item : after) left.insert(item.id);
    for (const auto& item : before)
        if (!left.contains(item.id)) harm.push_back({FixHarm::ThingsLost, formatted("%s %u is gone", what, item.id)});
}

void compareThings(const Network& before, const Network& after, Harm& harm) {
    compareLists(before.roads, after.roads, "road", harm);
    compareLists(before.signs, after.signs, "sign", harm);
    compareLists(before.barriers, after.barriers, "barrier", harm);
    compareLists(before.tunnels, after.tunnels, "tunnel", harm);
    compareLists(before.areas, after.areas, "area", harm);
    compareLists(before.decals, after.decals, "decal", harm);
    compareLists(before.piers, after.piers, "pier", harm);
}

void comparePlaces(const State& before, const State& after, Harm& harm) {
    constexpr float kSamePlace = 2, kMoreBuried = 1;  // m
    for (size_t i = 0; i < std::min(before.named.size(), after.named.size()); ++i) {
        const auto& [name, place] = before.named[i];
        if (!std::isnan(place.x) && !(glm::distance(place, after.named[i].second) < kSamePlace))
            harm.push_back({FixHarm::ThingsLost, name + " stands elsewhere"});
    }
    for (const auto& [road, now] : after.buried) {
        const auto known = before.buried.find(road);
        const float then = known == before.buried.end() ? 0 : known->second;
        if (now > then + kMoreBuried)
            harm.push_back({FixHarm::RoadMoved, formatted("road %u: %.0f m buried instead of %.0f", road, now, then)});
    }
}

void compareHeights(const std::vector<LaneSpot>& spots, const Network& map, const GeoCache& geo, Harm& harm) {
    constexpr float kNear = 10, kRaised = 0.3f, kSlope = 0.08f;  // m; m per m that a road moved aside
    for (const LaneSpot& spot : spots) {
        if (!map.road(spot.road) || !geo.road(spot.road)) continue;
        const Curve& curve = geo.road(spot.road)->curve;
        float away;
        const float higher = curve.at(curve.closest(spot.pos, &away)).pos.y - spot.pos.y;
        if (away > kNear || std::abs(higher) <= kRaised + kSlope * away) continue;
        harm.push_back({FixHarm::RoadMoved, formatted("road %u lies %+.1f m higher", spot.road, higher)});
        return;
    }
}

void compareLanes(const State& before, const State& after, const Network& map, Harm& harm) {
    Lane lane;
    lane.dir = 1;
    const auto forCars = [&](const LaneSpot& spot) {
        lane.type = spot.type;
        return trafficLane(lane);
    };
    const auto named = [](const LaneSpot& spot) { return formatted("lane %d of road %u", spot.lane + 1, spot.road); };
    int ways = 0, gone = 0;
    std::string example;
    std::map<std::pair<uint32_t, uint32_t>, std::pair<bool, bool>> roads;  // whether others than cars got there, and get there
    for (size_t i = 0; i < before.spots.size(); ++i) {
        const LaneSpot& from = before.spots[i];
        if (!map.road(from.road) || !before.reach[i].there) continue;
        if (!after.reach[i].there) {
            harm.push_back({FixHarm::LaneGone, named(from) + " is gone"});
            continue;
        }
        for (size_t j = 0; j < before.spots.size(); ++j) {
            const LaneSpot& to = before.spots[j];
            const bool then = before.reach[i].others[j], now = after.reach[i].others[j];
            if (!after.reach[j].there) continue;
            if (!forCars(from)) {  // who comes in another lane than before is there all the same
                std::pair<bool, bool>& reached = roads[{from.road, to.road}];
                reached.first |= then;
                reached.second |= now;
            } else if (then && !before.neverEntered[i]) {
                ++ways;
                if (!now && !gone++) example = named(from) + " to " + named(to);
            }
        }
    }
    if (gone) harm.push_back({FixHarm::CarsLoseAWay, formatted("%d of %d ways are gone: %s", gone, ways, example.c_str())});
    for (const auto& [pair, reached] : roads)
        if (reached.first && !reached.second)
            harm.push_back({FixHarm::OthersCutOff, formatted("from road %u to road %u", pair.first, pair.second)});
}

bool isBend(const std::string& code) { return code == "tight-curve" || code == "abrupt-curvature" || code == "radius-for-speed"; }

// Whether it tells of lanes that nobody can leave or reach.
bool isWay(const std::string& code) {
    static constexpr const char* kCodes[] = {"head-on",          "lanes-apart",     "one-way-dead-end",  "split-mismatch",
                                             "road-unreachable", "lane-count-jump", "lane-no-successor", "lane-no-predecessor"};
    return std::ranges::find(kCodes, code) != std::end(kCodes);
}

bool near(const Diagnostic& a, const Diagnostic& b) { return glm::distance(a.pos, b.pos) < 10; }

// The checks name only the worst bend and slope of a road: once it is mended they name the next one, which is not new.
bool samePlace(const Diagnostic& a, const Diagnostic& b) {
    const bool worst = isBend(a.code) || a.code == "steep-grade" || a.code == "grade-for-speed";
    return a.code == b.code && (near(a, b) || (worst && a.id == b.id));
}
bool sameFinding(const Diagnostic& a, const Diagnostic& b) {
    return a.code == b.code && near(a, b) && a.target == b.target && a.id == b.id && a.sub == b.sub;
}

// What a fix is there to change is no harm.
struct Purpose {
    bool traffic = false;  // where it goes
    bool course = false;   // of a road, with all on it
    bool roads = false;    // which there are
};
Purpose purposeOf(DiagFix::Type type) {
    switch (type) {
        case DiagFix::kTurnRound:
            return {.traffic = true};
        case DiagFix::kSmoothCurve:
        case DiagFix::kEvenGrade:
        case DiagFix::kRaiseOver:
            return {.course = true};
        case DiagFix::kJoinCrossing:
        case DiagFix::kJoinEnds:
        case DiagFix::kDeleteRoad:
            return {.traffic = true, .course = true, .roads = true};
        default:
            return {};
    }
}

// What a fix may leave or bring, because nobody could do better without asking. `code` is of the new finding, or empty where the
// mended one stays.
const char* whyKnown(const Diagnostic& mended, const DiagFix& fix, const std::string& code) {
    const auto isSmall = [](const std::string& of) { return of == "abrupt-width" || of == "unsupported-bridge"; };
    if (fix.type == DiagFix::kSmoothCurve && (code.empty() || isBend(code)))
        return "a street is smoothed by a lane's width at most, and its bend may need more";
    if (fix.type == DiagFix::kSmoothCurve && (code == "end-no-junction" || code == "steep-grade"))
        return "a street that is smoothed may come too near to what lies beside it, or be shorter and steeper";
    if (fix.type == DiagFix::kEvenGrade && code.empty())
        return "a street is evened out between its ends, and stays steep where they are too far apart in height";
    if (fix.type == DiagFix::kTurnRound && isWay(code))
        return "who turns a one-way street round turns its neighbours, too, or wants it to end there";
    if (fix.type == DiagFix::kDeleteRoad && isWay(code)) return "who deletes a road parts those that it joined";
    if (isSmall(code) && !isSmall(mended.code))
        return "lanes that widen abruptly, and a bridge without piers, are better than what was mended";
    return nullptr;
}

void compareFindings(const Diagnostic& mended, const DiagFix& fix, const Purpose& purpose, const ValidationReport& before,
                     const ValidationReport& after, const std::function<bool(const Diagnostic&)>& isOld, Harm& harm) {
    const auto count = [](const ValidationReport& report, const Diagnostic& finding, const auto& same) {
        return std::ranges::count_if(report.findings, [&](const Diagnostic& other) { return same(finding, other); });
    };
    if (count(after, mended, sameFinding) >= count(before, mended, sameFinding))
        harm.push_back({FixHarm::NothingDone, "the finding is still there", whyKnown(mended, fix, "")});
    // A street that is turned round may end in the open at its other end, as one did at this end.
    if (purpose.traffic && after.errors <= before.errors) return;
    for (const Diagnostic& finding : after.findings)
        if (finding.severity <= std::min(mended.severity, Severity::Warning) &&
            count(after, finding, samePlace) > count(before, finding, samePlace) && !isOld(finding))
            harm.push_back({finding.severity == Severity::Error ? FixHarm::NewError : FixHarm::NewWarning,
                            finding.code + ": " + finding.message, whyKnown(mended, fix, finding.code)});
}

// Whether a road lies where it did: then none of its bends is new, though a smaller junction may no longer hide it.
bool sameCourse(const Network& before, const Network& map, uint32_t id) {
    const Road *then = before.road(id), *now = map.road(id);
    return then && now && before.roadPoints(*then) == map.roadPoints(*now);
}

// A fix of a road's bends or slopes may leave some, but none that is worse. What a smaller junction shows of it is not compared.
void compareShapes(const RoadGeo& before, const RoadGeo& after, const DiagFix& fix, Harm& harm) {
    constexpr float kAlike = 1.05f;
    const RoadScan was = scanRoad(before.curve, before.trimStart, before.curve.length - before.trimEnd);
    const RoadScan now = scanRoad(after.curve, std::max(before.trimStart, after.trimStart),
                                  after.curve.length - std::max(before.trimEnd, after.trimEnd));
    if (fix.type == DiagFix::kSmoothCurve && kAlike * now.radius < was.radius)
        harm.push_back({FixHarm::RoadMoved, formatted("bends with a %.1f m radius, not %.1f", now.radius, was.radius)});
    if (fix.type == DiagFix::kEvenGrade && now.grade > kAlike * was.grade)
        harm.push_back({FixHarm::RoadMoved, formatted("is %.0f%% steep, not %.0f%%", 100 * now.grade, 100 * was.grade)});
}

// One map, its geometry, and what the checks find there.
class Trial {
public:
    Trial(Network map, bool small) : map_(std::move(map)), small_(small) {
        geo_.gpu = false;
        geo_.detail = GeoDetail::Paint;
        rebuildWithUpkeep(map_, geo_);
        geo_.update(map_);
        report_ = validated();
    }

    const ValidationReport& report() const { return report_; }

    Harm harmOf(const Diagnostic& finding, const DiagFix& fix) {
        const Network before = map_;
        const RoadSet roads = small_ ? allRoads(map_) : roadsAround(geo_, finding.pos);
        const State state = stateOf(map_, geo_, roads);
        const bool shapes = fix.type == DiagFix::kSmoothCurve || fix.type == DiagFix::kEvenGrade;
        const RoadGeo shape = shapes ? *geo_.road(fix.id) : RoadGeo{};
        Harm harm;
        if (apply(fix, before)) {
            compare(before, state, roads, finding, fix, harm);
            if (shapes) compareShapes(shape, *geo_.road(fix.id), fix, harm);
        } else {
            harm.push_back({FixHarm::NothingDone, "nothing to change", whyKnown(finding, fix, "")});
        }
        const Network tried = std::exchange(map_, before);
        touchDifferences(map_, tried, geo_);
        geo_.update(map_);
        return harm;
    }

private:
    ValidationReport validated() { return validateNetwork(map_, geo_, false, "", nullptr, &known_); }

    bool apply(const DiagFix& fix, const Network& before) {
        Intent intent = intentOf(fix);
        if (!applyDiagFix(map_, geo_, fix, kUsualPierSpacing, &intent.joined)) return false;
        settle(map_, before, geo_, intent, [&] { rebuildWithUpkeep(map_, geo_); });
        rebuildWithUpkeep(map_, geo_);
        return true;
    }

    void compare(const Network& before, const State& state, RoadSet roads, const Diagnostic& finding, const DiagFix& fix,
                 Harm& harm) {
        for (const Road& road : map_.roads)
            if (!before.road(road.id)) roads.insert(road.id);
        const Purpose purpose = purposeOf(fix.type);
        const auto isOld = [&](const Diagnostic& other) {
            // A lane's end, where it is told, lies elsewhere when the junction got smaller.
            return std::ranges::find(report_.findings, other.message, &Diagnostic::message) != report_.findings.end() ||
                   (isBend(other.code) && sameCourse(before, map_, other.id));
        };
        compareFindings(finding, fix, purpose, report_, validated(), isOld, harm);
        if (!purpose.roads) compareThings(before, map_, harm);
        const State now = stateOf(map_, geo_, roads, &state.spots);
        if (!purpose.course) {
            comparePlaces(state, now, harm);
            compareHeights(state.spots, map_, geo_, harm);
        }
        // Lanes are found again by their places.
        if (!purpose.course && !purpose.traffic) compareLanes(state, now, map_, harm);
        if (!small_) return;
        GeoCache anew;
        anew.gpu = false;
        anew.detail = GeoDetail::Paint;
        anew.update(map_);
        if (const std::string differs = firstDifference(geo_, anew); !differs.empty())
            harm.push_back({FixHarm::OpensOtherwise, differs});
        Network opened = map_;
        if (!keepJoins(opened).empty()) harm.push_back({FixHarm::OpensOtherwise, "lanes move"});
    }

    Network map_;
    const bool small_;
    GeoCache geo_;
    KnownFindings known_;
    ValidationReport report_;
};

}  // namespace

const char* nameOf(FixHarm::Kind kind) {
    static constexpr const char* kNames[] = {"nothing is mended",
                                             "a new error",
                                             "a new warning",
                                             "cars lose a way",
                                             "bicycles or trams are cut off",
                                             "a lane is gone",
                                             "things are lost or stand elsewhere",
                                             "a road lies higher, lower or under the ground",
                                             "the map looks otherwise when it is opened"};
    return kNames[kind];
}

void tryFixes(Network map, bool small, const std::function<bool(const DiagFix&)>& wanted,
              const std::function<void(const TriedFix&)>& tell) {
    Trial trial(std::move(map), small);
    for (const Diagnostic& finding : trial.report().findings)
        for (const DiagFix& fix : finding.fixes)
            if (!fix.opensEditor() && wanted(fix)) tell({finding, fix, trial.harmOf(finding, fix)});
}
