// Edits that are taken back by hand leave lanes, signs, arrows and structures where they were, also the third time. The ground
// has a test of its own.

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <glm/geometric.hpp>
#include <random>
#include <set>
#include <string_view>
#include <tuple>
#include <type_traits>
#include <utility>

#include "model/on_road.h"
#include "support/there_and_back.h"
#include "topology/keep_joins.h"
#include "topology/movements.h"

using namespace there_and_back;

namespace {

constexpr float kSame = 0.1f;  // m

// --- Measures ---

// The largest of several, and where it was found.
struct Worst {
    float value = 0;
    std::string where;

    void note(float found, const std::string& place) {
        if (found <= value) return;
        value = found;
        where = place;
    }
};

std::string nameOf(const char* kind, uint32_t id) { return std::string(kind) + " " + std::to_string(id); }

float farthestFrom(const std::vector<float>& edges, const std::vector<float>& others, float side) {
    float farthest = 0;
    for (const float edge : edges) {
        float nearest = INFINITY;
        for (const float other : others) nearest = std::min(nearest, std::abs(edge - side * other));
        farthest = std::max(farthest, nearest);
    }
    return farthest;
}

// Where lanes had farther to go into line for a while, their way stays longer. What lies there is not compared.
bool isOnLongerEase(const Profile& was, const Profile& now, float s, float length) {
    const auto eased = [&](const Profile& profile) { return profile.easeA.len + profile.easeB.len; };
    if (std::abs(eased(was) - eased(now)) < kSame) return false;
    const float reach = std::max(now.easeA.len, now.easeB.len);  // perhaps the road was turned round
    return s < reach || s > length - reach;
}

// How far the road's line and the edges of its lanes lie from where they were.
void compareLanes(const Network& was, const Road& road, const Network& map, Worst& apart) {
    constexpr int kPlaces = 40;
    const Curve curve = was.roadCurve(road);
    const Road& like = roadLike(map, road.id, middleOf(was, road));
    const Curve now = map.roadCurve(like);
    for (int i = 1; i < kPlaces; ++i) {
        const CurveSample at = curve.at(curve.length * i / kPlaces), there = now.at(now.closest(at.pos));
        const std::string place = nameOf("road", road.id) + " at " + std::to_string(int(at.s)) + " m";
        apart.note(glm::distance(at.pos, there.pos), place);
        if (isOnLongerEase(road.profile, like.profile, at.s, curve.length)) continue;
        const std::vector<float> edges = edgesAt(road.profile, at.s), others = edgesAt(like.profile, there.s);
        const float side = glm::dot(at.side, there.side) < 0 ? -1 : 1;
        apart.note(farthestFrom(edges, others, side), place + ", an edge");
        apart.note(farthestFrom(others, edges, side), place + ", a new edge");
    }
}

// Where an element stands, or its ends are.
template <class Element>
std::vector<glm::vec3> placesOf(const Network& map, const Element& element) {
    const Curve curve = map.roadCurve(*map.road(element.road));
    if constexpr (requires { element.pts; }) {
        std::vector<glm::vec3> corners;
        for (const glm::vec2& p : element.pts) corners.push_back(curve.pointAt(p.x, p.y, 0));
        return corners;
    } else if constexpr (requires { element.s0; }) {
        return {curve.pointAt(element.s0, 0, 0), curve.pointAt(element.s1, 0, 0)};
    } else if constexpr (requires { element.lateral; }) {
        return {curve.pointAt(element.s, element.lateral, 0)};
    } else {
        return {curve.pointAt(element.s, element.t, 0)};
    }
}

// What runs along its road, and piers, may have been placed anew, or be two since a cut: they are looked for among all.
template <class Element>
void compareElements(const char* kind, const Network& was, const Network& map, std::vector<Element> Network::*list,
                     Worst& apart) {
    constexpr bool kRuns = requires(Element element) { element.s0; }
    || std::is_same_v<Element, Pier>;
    constexpr float kGone = 1000;
    for (const Element& element : was.*list) {
        const Road &road = *was.road(element.road), &like = roadLike(map, road.id, middleOf(was, road));
        if constexpr (requires { element.s; })
            if (isOnLongerEase(road.profile, like.profile, element.s, was.roadCurve(road).length)) continue;
        const std::string name = nameOf(kind, element.id) + " on " + nameOf("road", element.road);
        std::vector<glm::vec3> now;
        for (const Element& other : map.*list)
            if (kRuns || other.id == element.id)
                for (const glm::vec3& place : placesOf(map, other)) now.push_back(place);
        if (now.empty()) apart.note(kGone, name + " is gone");
        for (const glm::vec3& place : placesOf(was, element)) {
            float nearest = kGone;
            for (const glm::vec3& other : now) nearest = std::min(nearest, glm::distance(place, other));
            apart.note(nearest, name);
        }
    }
}

Worst apart(const Network& was, const Network& map) {
    Worst found;
    for (const Road& road : was.roads) compareLanes(was, road, map, found);
    compareElements("sign", was, map, &Network::signs, found);
    compareElements("symbol", was, map, &Network::decals, found);
    compareElements("pier", was, map, &Network::piers, found);
    compareElements("tunnel", was, map, &Network::tunnels, found);
    compareElements("rail", was, map, &Network::barriers, found);
    compareElements("island", was, map, &Network::areas, found);
    return found;
}

// By how much any lane is wider than its own width.
Worst tooWide(const Network& map) {
    constexpr int kPlaces = 60;
    Worst found;
    for (const Road& road : map.roads) {
        const float length = map.roadCurve(road).length;
        for (int i = 0; i <= kPlaces; ++i)
            for (int lane = 0; lane < laneCount(road.profile); ++lane)
                found.note(road.profile.laneWidthAt(lane, length * i / kPlaces) - road.profile.lanes[lane].width,
                           nameOf("road", road.id) + ", lane " + std::to_string(lane));
    }
    return found;
}

int elementCount(const Network& map) {
    return int(map.signs.size() + map.decals.size() + map.piers.size() + map.tunnels.size() + map.barriers.size() +
               map.areas.size());
}

// Signs in the traffic of their own road, and symbols beside the middle of every lane.
int misplaced(const Network& map) {
    constexpr float kIn = 0.1f, kBeside = 0.5f;  // m
    int count = 0;
    for (const Sign& sign : map.signs) {
        const Profile& profile = map.road(sign.road)->profile;
        for (int i = 0; i < laneCount(profile); ++i)
            count += trafficLane(profile.lanes[i]) && sign.lateral > profile.edge(i, sign.s) + kIn &&
                     sign.lateral < profile.edge(i + 1, sign.s) - kIn;
    }
    for (const Decal& decal : map.decals) {
        const Profile& profile = map.road(decal.road)->profile;
        float beside = INFINITY;
        for (int i = 0; i < laneCount(profile); ++i)
            beside = std::min(beside, std::abs(decal.t - profile.laneMiddle(i, decal.s)));
        count += beside > kBeside;
    }
    return count;
}

// From how many lanes traffic goes on at nodes.
int lanesThatLeadOn(Editor& editor) {
    std::set<std::tuple<uint32_t, uint32_t, int>> lanes;
    for (const Node& node : editor.network.nodes)
        if (editor.network.degree(node.id) > 1)
            for (const LaneMove& move : nodeMoves(editor.network, editor.geoCache, node.id))
                if (move.kind != kTurnU) lanes.insert({node.id, move.fromRoad, move.fromLane});
    return int(lanes.size());
}

// --- What must hold ---

struct State {
    float wide;
    int elements, misplaced, leadOn;

    explicit State(Editor& editor)
        : wide(tooWide(editor.network).value),
          elements(elementCount(editor.network)),
          misplaced(::misplaced(editor.network)),
          leadOn(lanesThatLeadOn(editor)) {}
};

void checkThere(Editor& editor, const Trip& trip, const State& before) {
    constexpr float kTaper = 0.3f;  // m by which a lane may be wider where two tapers meet
    const State there(editor);
    EXPECT_LE(there.wide, before.wide + trip.wider + kTaper) << tooWide(editor.network).where;
    EXPECT_LE(std::abs(there.elements - before.elements), trip.elements) << "elements came or went";
    EXPECT_LE(there.misplaced, before.misplaced) << "signs in the traffic, symbols off their lanes";
    if (!trip.lanesEnd) {
        EXPECT_GE(there.leadOn, before.leadOn) << "lanes end";
    }

    Network openedAgain = editor.network;
    openedAgain.normalizeTunnels();
    keepJoins(openedAgain);
    EXPECT_EQ(openedAgain.tunnels.size(), editor.network.tunnels.size()) << "when the map is opened again";
    const Worst moved = apart(editor.network, openedAgain);
    EXPECT_LE(moved.value, kSame) << moved.where << " when the map is opened again";
}

void goThereAndBack(OpenMap& open, const Trip& trip, uint32_t road) {
    Editor& editor = open.editor;
    const State before(editor);
    const glm::vec3 middle = middleOf(editor.network, *editor.network.road(road));
    Network home = editor.network;
    float first = 0;
    int elements = 0;
    for (int round = 0; round < 3; ++round) {
        const WayBack back = trip.go(editor, roadLike(editor.network, road, middle).id);
        if (!back) return;
        open.rebuild();
        if (round == 0) checkThere(editor, trip, before);
        if (trip.again && round == 0) home = editor.network;
        back();
        open.rebuild();

        const Worst left = apart(home, editor.network);
        const State now(editor);
        if (round == 0) {
            EXPECT_LE(left.value, kSame + trip.aside) << left.where;
            EXPECT_LE(now.misplaced, before.misplaced) << "signs in the traffic, symbols off their lanes";
            EXPECT_EQ(now.leadOn, before.leadOn) << "lanes that lead on";
            first = left.value;
            elements = now.elements;
        } else {
            EXPECT_LE(left.value, first + float(round) * kSame) << left.where << " creeps, round " << round;
            EXPECT_EQ(now.elements, elements) << "elements creep, round " << round;
            EXPECT_LE(now.wide, before.wide + kSame) << tooWide(editor.network).where << ", round " << round;
        }
    }
}

// What is left: why an edit of this road is not tried at a place, or nothing.
const char* whyLeftOut(const Place& place, const Trip& trip, uint32_t road) {
    constexpr uint32_t kAny = 0;
    static constexpr struct {
        const char *place, *trip;
        uint32_t road;
        bool asDrawn;  // or only in left-hand traffic, and drawn from the other end
        const char* why;
    } kLeft[] = {
        {"exit of ", "lanes swapped", 6, false, "a ramp's sidewalk comes back as narrow as the lane was at the gore"},
        {"entrance of ", "lanes swapped", 6, false, "a ramp's sidewalk comes back as narrow as the lane was at the gore"},
        {"country road after Highway 3+3", "a lane more", 5, false,
         "a symbol gets onto the next lane where its own has no width"},
        {"city", "cut and joined", kAny, true, "a street that goes on round a sharp corner keeps its course there to 0.9 m"},
    };
    const bool isAsDrawn = place.name.find(',') == std::string::npos;
    const auto left = std::ranges::find_if(kLeft, [&](const auto& each) {
        return place.name.starts_with(each.place) && trip.name.starts_with(each.trip) &&
               (each.road == road || each.road == kAny) && (each.asDrawn || !isAsDrawn);
    });
    return left == std::end(kLeft) ? nullptr : left->why;
}

void goEverywhere(std::string_view placeName, std::string_view tripName) {
    const std::vector<Trip> all = trips(tripName);
    for (const Place& place : places(placeName)) {
        OpenMap open(place.map);
        for (const Trip& trip : all)
            for (const Road& road : open.opened.roads) {
                const std::string name = place.name + ": " + trip.name + ", " + nameOf("road", road.id);
                if (const char* why = whyLeftOut(place, trip, road.id)) {
                    std::printf("Left out: %s: %s\n", name.c_str(), why);
                    continue;
                }
                SCOPED_TRACE(name);
                goThereAndBack(open, trip, road.id);
                open.reset();
            }
    }
}

// Whether a junction or another road reaches now to where a sign stood, in the world or so far from either end of its own road:
// it goes to the other one with the traffic. Then it may have made way, and stays there.
bool madeWay(const Network& was, const Sign& sign, const Editor& editor) {
    constexpr float kBeside = 5;  // m by which lanes may reach farther until they are in line again
    const Network& map = editor.network;
    const Road* road = map.road(sign.road);
    const auto now = std::ranges::find(map.signs, sign.id, &Sign::id);
    if (!road || now == map.signs.end()) return false;
    const RoadGeo& built = *editor.geoCache.road(road->id);
    const Curve then = was.roadCurve(*was.road(sign.road)), &curve = built.curve;
    const auto isTaken = [&](float s) {
        if (s < built.trimStart || s > curve.length - built.trimEnd) return true;
        const glm::vec3 place = curve.pointAt(s, now->lateral, 0);
        return std::ranges::any_of(map.roads, [&](const Road& other) {
            return other.id != road->id && placeOnRoad(map.roadCurve(other), other.profile, place, kBeside);
        });
    };
    return isTaken(sign.s) || isTaken(curve.length - sign.s) || isTaken(curve.length - then.length + sign.s) ||
           isTaken(then.length - sign.s) || isTaken(curve.closest(then.at(sign.s).pos));
}

// A few edits, one after the other, and taken back in the other order.
void goFarther(OpenMap& open, const Place& place, const std::vector<Trip>& all, std::mt19937& dice) {
    Editor& editor = open.editor;
    const State before(editor);
    Network home = open.opened;
    const auto rebuild = [&] {
        open.rebuild();
        std::erase_if(home.signs, [&](const Sign& sign) { return madeWay(open.opened, sign, editor); });
    };
    std::vector<WayBack> backs;
    std::string told;
    bool endMoved = false;
    for (int i = 0; i < 3; ++i) {
        const Trip& trip = all[dice() % all.size()];
        const uint32_t road = editor.network.roads[dice() % editor.network.roads.size()].id;
        if (whyLeftOut(place, trip, road)) continue;
        if (trip.again || trip.aside > 0) continue;  // a road that was joined is another one for those that come after
        // Two moves of a road's end would leave what stands there no place.
        if (trip.name.starts_with("end ") && std::exchange(endMoved, true)) continue;
        if (WayBack back = trip.go(editor, road)) backs.push_back(std::move(back));
        rebuild();
        told += trip.name + ", " + nameOf("road", road) + "; ";
    }
    for (; !backs.empty(); backs.pop_back()) {
        backs.back()();
        rebuild();
    }
    const Worst left = apart(home, editor.network);
    const State now(editor);
    EXPECT_LE(left.value, 3 * kSame) << told << left.where;
    EXPECT_LE(now.wide, before.wide + kSame) << told << tooWide(editor.network).where;
    EXPECT_EQ(now.leadOn, before.leadOn) << told;
}

// Which part to try, as "exit of Tram:turned round". Everything takes half an hour.
std::pair<std::string, std::string> wantedPart() {
    const char* part = std::getenv("KORVANTIS_TRIP");
    const std::string names = part ? part : "";
    const size_t colon = std::min(names.find(':'), names.size());
    return {names.substr(0, colon), names.substr(std::min(colon + 1, names.size()))};
}

}  // namespace

TEST(ThereAndBack, WhatWasFoundOnceStaysMended) {
    static constexpr std::pair<const char*, const char*> kParts[] = {
        {"exit of 2-lane street", "traffic the other way"},
        {"entrance of 2-lane street", "width point"},
        {"exit of Residential", "end A moved by 12"},
        {"exit of One-way", "traffic on the other side"},
        {"cut tunnel", "moved by 12"},
        {"tunnel", "cut and joined"},
    };
    for (const auto& [place, trip] : kParts) goEverywhere(place, trip);
}

TEST(ThereAndBack, DISABLED_EveryEditLeavesEveryMapAsItWas) {
    const auto [place, trip] = wantedPart();
    goEverywhere(place, trip);
}

// Other edits with `--gtest_random_seed=7`.
TEST(ThereAndBack, DISABLED_SoDoSeveralInTurn) {
    const auto [placeName, tripName] = wantedPart();
    const std::vector<Trip> all = trips(tripName);
    std::mt19937 dice(testing::GTEST_FLAG(random_seed));
    for (const Place& place : places(placeName)) {
        SCOPED_TRACE(place.name);
        OpenMap open(place.map);
        for (int i = 0; i < 30; ++i) {
            goFarther(open, place, all, dice);
            open.reset();
        }
    }
}
