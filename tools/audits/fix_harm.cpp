// Makes every one-click fix that the checks offer, each alone, and names those that do harm:
//   korvantis_fix_harm [--part I] [--parts N] [--list] joints crossings streets lanes splits MAP.json...
// The words stand for small made-up maps, which are tried with traffic on either side. On every map `--fix` also runs twice: the
// second time it must find nothing to do, unless it made as many fixes as it may the first time. Returns 1 when something is
// wrong.

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <functional>
#include <map>
#include <numbers>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "audit.h"
#include "model/text.h"
#include "support/fix_harm.h"
#include "support/geometry_checks.h"
#include "support/maps.h"
#include "topology/movements.h"
#include "validate/auto_fix.h"

namespace {

// Builds many small maps, or opens given ones, and on each tries the offered one-click fixes one
// by one, tallying those that do harm. The generators return lists of named maps, and each map
// passes through a common step that puts objects on its roads, so that a fix which loses one of
// them can be noticed. The main loop deals the cases out between parallel runs, tries each as
// built and mirrored, and collects all results in one set of counters. After the single fixes, the
// automatic fixer runs twice on a copy, and a second run that still finds work counts against the
// map.
struct Case {
    std::string name;
    Network map;
};

// --- Small maps that raise findings ---

Profile named(Profile profile, std::string name) {
    profile.name = std::move(name);
    return profile;
}

// The built-in cross-sections, and plain lanes, also with an island, a shoulder or a bicycle lane between them.
std::vector<Profile> crossSections() {
    // Each number is one lane: 1 runs along the road, -1 against it. {-1, 1, 1} gives a profile
    // named "lanes-++".
    const std::vector<std::vector<int>> plain = {{1}, {1, 1}, {1, 1, 1}, {-1, 1}, {-1, 1, 1}, {-1, -1, 1}, {-1, -1, 1, 1}};
    const std::pair<LaneType, const char*> between[] = {
        {LaneType::Median, " island"}, {LaneType::Shoulder, " shoulder"}, {LaneType::Bike, " bike"}};
    std::vector<Profile> all = builtinProfiles();
    for (const std::vector<int>& dirs : plain) {
        std::string name = "lanes";
        for (const int dir : dirs) name += dir > 0 ? "+" : "-";
        Profile profile = named(lanesProfile(dirs), name);
        for (int line = 1; line < laneCount(profile); ++line)
            profile.marks[line] = dirs[line - 1] == dirs[line] ? Marking::DashedWhite : Marking::SolidWhite;
        all.push_back(profile);
        // A single lane has nothing to part, so it gets no variants.
        if (dirs.size() < 2) continue;
        for (const auto& [type, suffix] : between) {
            Lane lane;
            lane.type = type;
            lane.width = 1.5f;
            // A bicycle lane has to run some way, while an island or a shoulder has no direction
            // and keeps 0.
            lane.dir = type == LaneType::Bike ? 1 : 0;
            Profile parted = named(profile, name + suffix);
            // Two lanes are parted at index 1 and four at index 2. Three lanes that start with a
            // backward one are parted at 1 + 1 = 2, which for {-1, -1, 1} is the place where the
            // direction changes.
            parted.insertLane(laneCount(profile) / 2 + (dirs.size() == 3 && dirs[0] < 0 ? 1 : 0), lane, Marking::SolidWhite);
            all.push_back(parted);
        }
    }
    return all;
}

// What an edit may lose, on every road: a sign, a barrier, paint and a car.
void settleOnRoads(Network& map) {
    // The cars below go into scenarios[0], so this new scenario has to be the map's first.
    map.scenarios.emplace_back().name = "here";
    for (const Road& road : map.roads) {
        const float length = map.roadCurve(road).length;
        // The first lane for traffic carries the car. A road without one still gets a car, on lane
        // 0, so that each road has something to lose.
        const auto driven = std::ranges::find_if(road.profile.lanes, trafficLane);
        // Half the width plus 1 m puts the sign beside the cross-section, not on it. Every object
        // takes a fresh id from the map's own counter, so ids stay distinct from those of nodes
        // and roads made before.
        map.signs.push_back({.id = map.nextId++, .road = road.id, .s = length / 2, .lateral = road.profile.width() / 2 + 1});
        map.barriers.push_back({.id = map.nextId++, .road = road.id, .s0 = length / 3, .s1 = length / 2});
        map.decals.push_back({.id = map.nextId++, .road = road.id, .s = length / 2});
        ScenarioActor& car = map.scenarios[0].actors.emplace_back();
        car.name = "car on road " + std::to_string(road.id);
        car.road = road.id;
        car.lane = driven == road.profile.lanes.end() ? 0 : int(driven - road.profile.lanes.begin());
        car.s = length / 2;
    }
}

// The objects are placed last, when the generator has finished the roads: their positions come
// from the final lengths and profiles, and would not fit if a road were changed afterwards.
void add(std::vector<Case>& cases, std::string name, Network map) {
    settleOnRoads(map);
    cases.push_back({std::move(name), std::move(map)});
}

// Both ends get nodes of their own, so two streets made this way share none, even where they
// cross.
uint32_t street(Network& map, const glm::vec3& from, const glm::vec3& to, const Profile& profile) {
    const uint32_t a = map.addNode(from), b = map.addNode(to);
    return map.addRoad(a, b, profile);
}

// One street goes on in another, which may be drawn the other way.
std::vector<Case> joints() {
    std::vector<Case> cases;
    const std::vector<Profile> all = crossSections();
    for (const Profile& west : all)
        for (const Profile& east : all)
            for (const bool turned : {false, true}) {
                // Both loops walk the same vector, so equal addresses mean the same cross-section.
                // Such a pair is one plain street unless the east half is drawn backwards; then
                // lanes that run "along" meet lanes that run "along" head on, and the case is
                // worth keeping.
                if (&west == &east && !turned) continue;
                Network map;
                const uint32_t middle = map.addNode({0, 0, 0});
                map.addRoad(map.addNode({-150, 0, 0}), middle, west);
                const uint32_t road = map.addRoad(middle, map.addNode({150, 0, 0}), east);
                // The road is reversed after it is joined to the middle node, so it keeps its
                // place and only its drawing direction, and what is measured by it, changes.
                if (turned) map.reverseRoad(road);
                add(cases, "joint: " + west.name + " > " + east.name + (turned ? " (drawn from the east)" : ""), std::move(map));
            }
    return cases;
}

// Streets that cross or end on one another, at all angles and heights.
std::vector<Case> crossings() {
    std::vector<Case> cases;
    const std::vector<Profile> all = builtinProfiles();
    for (size_t i = 0; i < all.size(); ++i)
        for (const float angle : {90.f, 60.f, 30.f, 150.f})
            for (const float height : {0.f, 1.f, 3.f, 4.4f, 5.2f})
                for (const float past : {100.f, 30.f, 3.f}) {
                    // Each profile is crossed with one partner picked by index, not with all of
                    // them, to keep the number of maps down. With ten profiles, the first would
                    // meet number 3 and the second number 8, counted from 0.
                    const Profile &first = all[i], &second = all[(i * 5 + 3) % all.size()];
                    // Lanes of a motorway that ends on a parking aisle lead nowhere, whoever joins the two.
                    if (past < 10 && first.name == "Parking aisle" && second.name == "Highway 3+3") continue;
                    const float turn = angle * std::numbers::pi_v<float> / 180;
                    // `along` is a unit vector in the ground plane, as y points up. At 90 degrees
                    // it is (0, 0, 1), so the second street runs from z = -120 to z = `past`.
                    const glm::vec3 along(std::cos(turn), 0, std::sin(turn)), up(0, height, 0);
                    Network map;
                    street(map, {-120, 0, 0}, {120, 0, 0}, first);
                    // The whole second street is lifted by the same height, so it stays level.
                    // With `past` at 100 it clearly crosses the first; with 3 it ends 3 m beyond
                    // the first one's middle line.
                    street(map, -120.f * along + up, past * along + up, second);
                    add(cases,
                        formatted("crossing: %s x %s, %.0f degrees, %.1f m up, %.0f m past", first.name.c_str(),
                                  second.name.c_str(), angle, height, past),
                        std::move(map));
                }
    return cases;
}

// Junctions joined by a street too short to be seen, and bends and slopes.
std::vector<Case> streets() {
    std::vector<Case> cases;
    const std::vector<Profile> all = builtinProfiles();
    for (size_t i = 0; i < all.size(); ++i) {
        const Profile &main = all[i], &side = all[(i * 3 + 1) % all.size()];
        for (const float apart : {0.5f, 3.f, 9.f, 16.f})
            for (const int arms : {1, 2, 3}) {
                Network map;
                const uint32_t left = map.addNode({0, 0, 0}), right = map.addNode({apart, 0, 0});
                map.addRoad(map.addNode({-120, 0, 0}), left, main);
                map.addRoad(left, right, main);
                map.addRoad(right, map.addNode({120, 0, 0}), main);
                // `arms` is a pair of bits: 1 puts a side street at the left node, 2 at the right
                // node, 3 at both.
                if (arms & 1) map.addRoad(map.addNode({0, 0, -100}), left, side);
                if (arms & 2) map.addRoad(map.addNode({apart, 0, 100}), right, side);
                add(cases, formatted("short street: %s, %s, %.1f m, arms %d", main.name.c_str(), side.name.c_str(), apart, arms),
                    std::move(map));
            }
        for (const float bend : {4.f, 15.f, 40.f})
            for (const float climb : {0.f, 12.f, 30.f})
                for (const bool joined : {false, true}) {
                    Network map;
                    Road& road = *map.road(street(map, {0, 0, 0}, {100, climb / 2, 100}, main));
                    // The smaller `bend` is, the closer both points come to the corner at x = 100,
                    // z = 0: 4 puts them at (86, 2) and (100, 4), 40 at (50, 2) and (100, 40).
                    // Both lie at the full climb while the road ends at half of it, so the slope
                    // is uneven.
                    road.ctrl = {{90 - bend, climb, 2}, {100, climb, bend}};
                    for (Lane& lane : road.profile.lanes) lane.speed = 70;
                    // The end nodes are copied before more roads are added, because addRoad may
                    // move the map's roads and leave `road` referring to nothing.
                    const uint32_t a = road.a, b = road.b;
                    if (joined) {
                        map.addRoad(b, map.addNode({100, climb / 2, 200}), main);
                        map.addRoad(map.addNode({-100, 0, 0}), a, main);
                        map.addRoad(map.addNode({0, 0, -100}), a, side);
                    }
                    add(cases,
                        formatted("bend: %s, %.0f m, %.0f m up%s", main.name.c_str(), bend, climb, joined ? ", joined" : ""),
                        std::move(map));
                }
    }
    return cases;
}

// Writes the derived links down as the node's own list. A fault can then add or drop a single
// entry while the rest of the list stays complete.
void linkByHand(Network& map, Node& node) {
    node.links = autoLinks(map, builtFrom(map), node.id);
    node.manualLinks = true;
}

// Something is wrong with one lane at a junction.
std::vector<Case> lanes() {
    using Spoil = std::function<void(Network&, int lane)>;
    // Each entry spoils the map in place and touches roads[0] or nodes[0], so the other roads stay
    // sound to compare with. The lane index has to be valid in the profile of roads[0].
    const std::pair<const char*, Spoil> faults[] = {
        {"narrow", [](Network& map, int lane) { map.roads[0].profile.lanes[lane].width = 2; }},
        {"wide", [](Network& map, int lane) { map.roads[0].profile.lanes[lane].width = 7; }},
        {"turns nowhere", [](Network& map, int lane) { map.roads[0].profile.lanes[lane].turns = kTurnU; }},
        {"runs the other way", [](Network& map, int lane) { map.roads[0].profile.lanes[lane].dir *= -1; }},
        {"stale link",
         [](Network& map, int lane) {
             // The full list has to be there first; the extra entry is then the only one that
             // differs from the derived links.
             linkByHand(map, map.nodes[0]);
             map.nodes[0].links.push_back({map.roads[0].id, map.roads[1].id, lane, 17});
         }},
        {"links missing",
         [](Network& map, int lane) {
             linkByHand(map, map.nodes[0]);
             std::erase_if(map.nodes[0].links,
                           [&](const Node::LaneLink& link) { return link.fromRoad == map.roads[0].id && link.fromLane == lane; });
         }},
        {"banned",
         [](Network& map, int) {
             // Both directions are banned for each pair, so nothing may pass between the first
             // road and the others, while those may still be used among themselves.
             const uint32_t first = map.roads[0].id;
             for (const Road& other : map.roads)
                 if (other.id != first)
                     map.nodes[0].banned.insert(map.nodes[0].banned.end(), {{first, other.id}, {other.id, first}});
         }},
        {"folds",
         [](Network& map, int lane) {
             // The edge moves by the lane's width and 1 m more: by 4 m for a lane of 3 m, which
             // leaves -1 m.
             Profile& profile = map.roads[0].profile;
             profile.moveEdge(lane, 1, 40, -profile.lanes[lane].width - 1, TaperShape::Smooth);
         }},
        {"closes at once",
         [](Network& map, int lane) {
             // Here the edge moves by exactly the width, so the lane ends at 0 and does not fold
             // over.
             Profile& profile = map.roads[0].profile;
             profile.moveEdge(lane, 1, 40, -profile.lanes[lane].width, TaperShape::Smooth);
         }},
    };
    std::vector<Case> cases;
    for (const Profile& profile : builtinProfiles())
        for (int lane = 0; lane < laneCount(profile); ++lane)
            for (const auto& [what, spoil] : faults) {
                if (!trafficLane(profile.lanes[lane])) continue;
                Network map = crossingMap();
                // All arms get the profile under test before the fault is made, so the spoiled
                // lane is the one thing in which they differ.
                for (Road& road : map.roads) road.profile = profile;
                spoil(map, lane);
                add(cases, formatted("lane %d of %s: %s", lane + 1, profile.name.c_str(), what), std::move(map));
            }
    return cases;
}

// A road divides, and one branch has another cross-section or lies beside its lanes.
std::vector<Case> splits() {
    std::vector<Case> cases;
    for (const Profile& other : crossSections())
        for (const int branch : {1, 2})
            for (const float aside : {0.f, 0.6f, 2.f}) {
                // Who comes back on the tram street could turn round into the other branch, across the gore that is to be closed.
                if (branch == 2 && aside == 2 && other.name == "Tram street") continue;
                Network map = splitMap();
                Profile& profile = map.roads[branch].profile;
                // The offset is read before the profile is replaced, because the assignment below
                // overwrites it. `aside` is added to the place the branch already had: 0 leaves it
                // there, 2 moves it 2 m sideways.
                const float offset = profile.offset + aside;
                profile = other;
                profile.offset = offset;
                add(cases, formatted("split: branch %d is %s, %.1f m aside", branch, other.name.c_str(), aside), std::move(map));
            }
    return cases;
}

// --- Trying and counting ---

struct Counts {
    // The first two count fixes, the last counts maps.
    int fixes = 0, harmful = 0, unsettled = 0;
    std::map<FixHarm::Kind, int> byKind;  // fixes that do such harm
    std::map<std::string, int> known;     // what is no fault, and why
};

// `wanted` lets the caller leave out fixes, which then appear in no counter. The callback below is
// called with one tried fix at a time and adds it to `counts`.
void tryAll(const std::string& name, const Network& map, bool small, const std::function<bool(const DiagFix&)>& wanted, bool list,
            Counts& counts) {
    tryFixes(map, small, wanted, [&](const TriedFix& tried) {
        ++counts.fixes;
        // Sets, so that a fix counts once for each kind however often it does that harm. Two lost
        // signs and a lost car, if these are two kinds, add 1 to `harmful` and 1 to each kind; the
        // kinds may thus add up to more than `harmful`.
        std::set<FixHarm::Kind> kinds;
        std::set<std::string> known;
        // Harm that carries a reason in `known` goes to that reason and not to its kind.
        for (const FixHarm& harm : tried.harm) harm.known ? void(known.insert(harm.known)) : void(kinds.insert(harm.kind));
        for (const std::string& why : known) ++counts.known[why];
        // A fix with nothing but known harm ends here: it is in `fixes` and `known`, but does not
        // make the run fail.
        if (kinds.empty()) return;
        ++counts.harmful;
        for (const FixHarm::Kind kind : kinds) ++counts.byKind[kind];
        if (!list) return;
        std::printf("%s | %s | %s\n", name.c_str(), tried.finding.code.c_str(), tried.fix.label.c_str());
        for (const FixHarm& harm : tried.harm)
            if (!harm.known) std::printf("    %s: %s\n", nameOf(harm.kind), harm.text.c_str());
    });
}

// What `--fix` does.
std::vector<std::string> mend(Network& map) {
    // The geometry is built anew on each call, since an earlier call has changed the map it
    // belongs to.
    GeoCache geo = geometryOf(map, GeoDetail::Paint);
    AutoFixer fixer(map, geo);
    std::vector<std::string> made;
    while (made.size() < kMostFixes) {
        made.push_back(fixer.fixOne());
        if (made.back().empty()) {
            // An empty text means that nothing was left to fix. It is taken out again, so that the
            // size of the list is the number of fixes made.
            made.pop_back();
            break;
        }
    }
    return made;
}

// Takes the map by value, because mending changes it and the caller's map has to stay as it was.
void mendTwice(const std::string& name, Network map, bool list, Counts& counts) {
    const size_t first = mend(map).size();
    // A first run that stopped at the limit may well have left work over, so a second run would
    // prove nothing.
    if (first == kMostFixes) return;
    const std::vector<std::string> second = mend(map);
    if (second.empty()) return;
    ++counts.unsettled;
    if (!list) return;
    std::printf("%s | --fix made %zu fixes, then %zu\n", name.c_str(), first, second.size());
    for (const std::string& made : second) std::printf("    %s\n", made.c_str());
}

}  // namespace

int main(int argc, char** argv) {
    // A word found here builds its maps when its turn comes; any other word is taken as the path
    // of a map file.
    const std::pair<const char*, std::vector<Case> (*)()> kinds[] = {
        {"joints", joints}, {"crossings", crossings}, {"streets", streets}, {"lanes", lanes}, {"splits", splits}};
    int part = 0, parts = 1;
    bool list = false;
    Counts counts;
    for (const std::string& word : readArguments(argc, argv, {{"--part", &part}, {"--parts", &parts}, {"--list", &list}})) {
        const auto kind = std::ranges::find_if(kinds, [&](const auto& each) { return word == each.first; });
        int number = 0;
        // Deals out by turns, counting parts from 0: `--part 1 --parts 3` takes items 1, 4, 7 and
        // so on. Each call moves the count on, so it has to be asked exactly once per item. The
        // count starts again for each word.
        const auto isMine = [&] { return number++ % std::max(parts, 1) == part; };
        if (kind == std::end(kinds)) {
            Network map;
            GeoCache geo;
            if (!openMap(word, map, geo)) return 1;
            // A single large map is shared out by its fixes, not as a whole. The parts agree on
            // who takes which as long as each run meets the fixes in the same order.
            tryAll(
                word, map, false, [&](const DiagFix&) { return isMine(); }, list, counts);
            // The double run cannot be divided, so the first part alone does it. The map may be
            // moved away here, as the fixes have been tried by then.
            if (part == 0) mendTwice(word, std::move(map), list, counts);
            continue;
        }
        for (const Case& each : kind->second()) {
            if (!isMine()) continue;
            // Both sides of the road are tried for a case within the same part, so the number of
            // parts does not separate them.
            for (const bool left : {false, true}) {
                const std::string name = each.name + (left ? " [left-hand]" : "");
                const Network map = left ? mirrored(each.map) : each.map;
                tryAll(
                    name, map, true, [](const DiagFix&) { return true; }, list, counts);
                mendTwice(name, map, list, counts);
            }
        }
    }
    std::printf("%d fixes, %d do harm\n", counts.fixes, counts.harmful);
    for (const auto& [kind, fixes] : counts.byKind) std::printf("  %-46s %5d\n", nameOf(kind), fixes);
    std::printf("%d maps on which a second --fix finds more\n", counts.unsettled);
    if (!counts.known.empty()) std::printf("Known, and no harm:\n");
    for (const auto& [why, fixes] : counts.known) std::printf("  %5d: %s\n", fixes, why.c_str());
    // Known harm is printed above but does not count here.
    return counts.harmful || counts.unsettled;
}
