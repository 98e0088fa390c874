/*
 * Builds a collection of small named road maps on which traffic can be tried: closing lanes,
 * motorway ramps, crossings, roundabouts and towns. trafficPlaces hands one Places object through
 * the functions that add each group, and these run through combinations of lanes, sides, arms and
 * controls. For each combination a builder returns a fresh Network, so no map depends on another.
 * Places then stores every map twice, as built and mirrored, with the parameters spelled out in
 * the name.
 */
#include "traffic_places.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <utility>

#include "support/maps.h"
#include "topology/lane_operations.h"
#include "topology/ramps.h"

namespace {

using Ramps = std::vector<std::pair<RampSpec::Kind, float>>;  // and where they meet the motorway, m

// The name must be exactly that of a built-in profile. The result is a copy, as the list it is
// found in ends with the call.
Profile builtin(const char* name) {
    const std::vector<Profile> all = builtinProfiles();
    return *std::ranges::find(all, name, &Profile::name);
}

// The round brackets matter: they make as many ones as there are lanes, while braces would make a
// list of two numbers.
Profile oneWay(int lanes) { return lanesProfile(std::vector(lanes, 1)); }

// The first half of the lanes runs against the road and the second along it: two lanes each give
// -1, -1, 1, 1.
Profile bothWays(int lanesEach) {
    std::vector<int> dirs(2 * lanesEach, 1);
    std::fill_n(dirs.begin(), lanesEach, -1);
    return lanesProfile(dirs);
}

// A one-way road on which lanes close along a taper, on one side (-1 left, 1 right) or on both.
Network narrowingRoad(int before, int after, int side, float width = 3.5f) {
    // The road is 600 m long, so the lanes begin to close in its middle, at x 0.
    constexpr float kFrom = 300, kTaper = 60;  // m
    Network map;
    map.addRoad(map.addNode({-300, 0, 0}), map.addNode({300, 0, 0}), oneWay(before));
    Profile& profile = map.roads[0].profile;
    for (Lane& lane : profile.lanes) lane.width = width;
    // When both sides close, an odd number leaves the extra lane to the right: from 10 to 3 lanes
    // 7 close, 3 on the left and 4 on the right.
    const int closed = before - after, left = side < 0 ? closed : side > 0 ? 0 : closed / 2, right = closed - left;
    // The right side takes the last lanes and the left side the first. From 10 to 3 these are
    // lanes 6 to 9 and 0 to 2, which leaves 3, 4 and 5 open.
    if (right > 0) collapseLanes(profile, before - right, before - 1, 1, kFrom, kTaper, false);
    if (left > 0) collapseLanes(profile, 0, left - 1, -1, kFrom, kTaper, false);
    return map;
}

// The same where two roads meet, without a taper.
Network narrowerRoad(int before, int after) {
    Network map;
    const uint32_t middle = map.addNode({0, 0, 0});
    map.addRoad(map.addNode({-300, 0, 0}), middle, oneWay(before));
    map.addRoad(middle, map.addNode({300, 0, 0}), oneWay(after));
    return map;
}

// A straight one-way road of 1400 m towards growing x, to which the ramps are added one by one.
// Each has to be looked up anew by its x, since the road it belongs to may be only a piece by
// then.
Network motorway(const Ramps& ramps, int lanes, int rampLanes, bool onLeft) {
    Network map;
    map.addRoad(map.addNode({-700, 0, 0}), map.addNode({700, 0, 0}), oneWay(lanes));
    for (const auto& [kind, x] : ramps) {
        // Ramps before have cut the motorway into pieces.
        const auto lies = [&](const Road& road) {
            const glm::vec3 a = map.node(road.a)->pos, b = map.node(road.b)->pos;
            // Only pieces of the motorway have both ends at z 0; ramps lead away from it. As the
            // end is left out and the start is not, an x right at a cut belongs to one piece
            // alone.
            return std::abs(a.z) < 1 && std::abs(b.z) < 1 && a.x <= x && b.x > x;
        };
        const Road& piece = *std::ranges::find_if(map.roads, lies);
        RampSpec spec;
        spec.kind = kind;
        spec.lanes = rampLanes;
        spec.length = 250;
        std::string error;
        // The road is straight along x, so the distance from its start is a plain difference: a
        // ramp at x 350 on the uncut motorway is at s 1050.
        const float s = x - map.node(piece.a)->pos.x;
        // Starts at the outermost lane of the chosen side and goes inwards until a lane is open at
        // s.
        int lane = onLeft ? 0 : laneCount(piece.profile) - 1;
        while (!laneOpen(piece.profile.laneWidthAt(lane, s))) lane += onLeft ? 1 : -1;  // that of another ramp
        if (!addRampRoad(map, piece.id, lane, s, spec, &error)) std::fprintf(stderr, "no ramp at %.0f m: %s\n", x, error.c_str());
    }
    return map;
}

Network crossing(int arms, JunctionControl control, const Profile& main, const Profile& side) {
    Network map = crossingMap(arms);
    map.nodes.front().control = control;
    // Moves the outer ends twice as far out, which gives the traffic longer arms; the first node
    // is the junction and stays.
    for (size_t i = 1; i < map.nodes.size(); ++i) map.nodes[i].pos *= 2.f;
    // The main road takes arm 0 and the one half way round: arms 0 and 2 of four, but 0 and 1 of
    // three.
    for (int i = 0; i < arms; ++i) map.roads[i].profile = i == 0 || i == arms / 2 ? main : side;
    return map;
}

Network roundabout(int arms, int lanes, float island) {
    Network map = crossing(arms, JunctionControl::Roundabout, bothWays(lanes), bothWays(lanes));
    map.nodes.front().islandRadius = island;
    // The ring gets 5 m for each lane around the island: an island of 7 m with one lane makes a
    // radius of 12 m.
    map.nodes.front().roundaboutRadius = island + 5 * static_cast<float>(lanes);
    return map;
}

Network town(JunctionControl control, const Profile& profile) {
    Network map = cityMap(4);
    for (Node& node : map.nodes) node.control = control;
    for (Road& road : map.roads) road.profile = profile;
    return map;
}

// One-way streets, every other one the other way.
Network oneWayTown(JunctionControl control) {
    Network map = town(control, builtin("One-way 2-lane"));
    for (Road& road : map.roads) {
        const glm::vec3 a = map.node(road.a)->pos, b = map.node(road.b)->pos;
        const bool alongX = a.z == b.z;
        const int street = static_cast<int>(std::lround((alongX ? a.z : a.x) / 100));
        // Swapping the ends turns a one-way road round. Of the streets along x the odd ones are
        // swapped, of the others the even ones, so those at z 100 and at x 200 turn and those at z
        // 200 and x 100 do not.
        if (street % 2 == (alongX ? 1 : 0)) std::swap(road.a, road.b);
    }
    return map;
}

// Two side streets, one on each side, so near each other that hardly anybody fits between them.
Network staggeredCrossing(float apart, JunctionControl control) {
    Network map;
    const uint32_t west = map.addNode({0, 0, 0}), east = map.addNode({apart, 0, 0});
    const Profile street = builtin("2-lane street");
    map.addRoad(west, east, street);
    map.addRoad(map.addNode({-200, 0, 0}), west, street);
    map.addRoad(east, map.addNode({apart + 200, 0, 0}), street);
    map.addRoad(map.addNode({0, 0, -200}), west, street);
    map.addRoad(east, map.addNode({apart, 0, 200}), street);
    // Both junctions get the same control, so the short piece between them has to cope with it at
    // either end.
    map.node(west)->control = map.node(east)->control = control;
    return map;
}

class Places {
public:
    void add(std::string name, Network map) {
        // The mirror image must be made first, because the next line moves the map away.
        Network mirror = mirrored(map);
        all.push_back({name, std::move(map)});
        all.push_back({name + " GB", std::move(mirror)});
    }

    std::vector<TrafficPlace> all;
};

void addLaneEnds(Places& places) {
    for (const auto& [before, after] : {std::pair(2, 1), {3, 1}, {3, 2}, {4, 2}, {5, 3}, {6, 3}, {10, 3}}) {
        const std::string lanes = std::to_string(before) + " to " + std::to_string(after);
        places.add("taper " + lanes + " left", narrowingRoad(before, after, -1));
        places.add("taper " + lanes + " right", narrowingRoad(before, after, 1));
        // A single closing lane cannot be shared between two sides, so 2 to 1 and 3 to 2 have no
        // such place.
        if (before - after > 1) places.add("taper " + lanes + " both", narrowingRoad(before, after, 0));
        places.add("no taper " + lanes, narrowerRoad(before, after));
    }
    for (const int booths : {5, 7, 10}) {
        // About a third of the booths go on as lanes: 5 booths lead to 2, 7 to 3 and 10 to 3.
        const int lanes = booths / 3 + (booths < 10);
        places.add("toll plaza " + std::to_string(booths) + " to " + std::to_string(lanes),
                   narrowingRoad(booths, lanes, 0, 5.4f));
    }
}

void addRamps(Places& places) {
    using enum RampSpec::Kind;
    for (const bool onLeft : {false, true})
        for (const int lanes : {1, 2, 3}) {
            const std::string where = " on " + std::to_string(lanes) + (onLeft ? " left" : " right");
            places.add("entrance" + where, motorway({{Entrance, 0}}, lanes, 1, onLeft));
            places.add("exit" + where, motorway({{Exit, 0}}, lanes, 1, onLeft));
            places.add("entrance, exit" + where, motorway({{Entrance, -350}, {Exit, 350}}, lanes, 1, onLeft));
            places.add("exit, entrance" + where, motorway({{Exit, -350}, {Entrance, 350}}, lanes, 1, onLeft));
            // A ramp of two lanes and a split are built only on motorways with at least two lanes.
            if (lanes == 1) continue;
            places.add("entrance of 2" + where, motorway({{Entrance, 0}}, lanes, 2, onLeft));
            places.add("split" + where, motorway({{Split, 0}}, lanes, 1, onLeft));
        }
}

void addCrossings(Places& places) {
    const Profile street = builtin("2-lane street"), avenue = builtin("Avenue 4-lane divided"), wide = bothWays(2);
    // Goes through the controls by number, so one added to the enum gets its places without a
    // change here, as long as the values run from 0 without gaps.
    for (int i = 0; i < kJunctionControlCount; ++i) {
        const auto control = static_cast<JunctionControl>(i);
        const std::string name = junctionControlName(control);
        for (int arms = 3; arms <= 6; ++arms) {
            const std::string with = name + " " + std::to_string(arms) + " arms";
            places.add(with, crossing(arms, control, street, street));
            places.add(with + " wide", crossing(arms, control, wide, wide));
            if (arms < 5) places.add(with + " avenue", crossing(arms, control, avenue, street));
        }
        places.add(name + " town", town(control, street));
        places.add(name + " one-way town", oneWayTown(control));
        for (const int apart : {15, 30})
            places.add(name + " staggered " + std::to_string(apart), staggeredCrossing(static_cast<float>(apart), control));
    }
    // Stands outside the loop since these maps are made from the distance alone and take no
    // control.
    for (const int apart : {16, 25, 45})
        places.add("divided crossing " + std::to_string(apart), dividedCrossingMap(static_cast<float>(apart)));
}

void addRoundabouts(Places& places) {
    for (const int lanes : {1, 2})
        for (int arms = 3; arms <= 5; ++arms) {
            const std::string name = "ring " + std::to_string(lanes) + " lanes " + std::to_string(arms) + " arms";
            places.add(name + " small", roundabout(arms, lanes, 7));
            // The medium island grows with the ring: 12 m for one lane and 16 m for two.
            places.add(name, roundabout(arms, lanes, 8 + 4 * static_cast<float>(lanes)));
            places.add(name + " large", roundabout(arms, lanes, 30));
        }
}

}  // namespace

std::vector<TrafficPlace> trafficPlaces() {
    Places places;
    addLaneEnds(places);
    addRamps(places);
    addCrossings(places);
    addRoundabouts(places);
    for (const char* name : {"Alley", "Bus corridor", "3-lane with centre turn", "Residential + parking", "Tram street"})
        places.add(std::string("town of ") + name, town(JunctionControl::Priority, builtin(name)));
    // A member is not moved by itself on return, so without the move every map would be copied.
    return std::move(places.all);
}
