// What lane changes and ramps make of a road depends neither on the end from which it was drawn nor on the side that traffic
// keeps.

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <glm/geometric.hpp>
#include <optional>
#include <random>
#include <string>
#include <utility>
#include <vector>

#include "editor/editor.h"
#include "editor/tools/lanes_tool.h"
#include "support/maps.h"
#include "topology/keep_joins.h"
#include "topology/ramps.h"

namespace {

// A click with the Lanes tool: where, and the settings at that time.
struct LaneClick {
    glm::vec3 place{0};    // on the middle of a lane...
    glm::vec3 heading{0};  // ...and where its traffic goes
    std::optional<LaneChangeKind> change;
    RampSpec ramp;  // without a `change`
    float taper = 0;
    TaperShape shape = TaperShape::Smooth;
    bool takeRoom = true;

    std::string what() const;
};

std::string LaneClick::what() const {
    static constexpr const char *kChanges[] = {"lane ends", "lane begins", "lane added", "turn pocket"},
                                *kRamps[] = {"exit", "entrance", "lane split"};
    const std::string name = change ? kChanges[int(*change)] : kRamps[int(ramp.kind)];
    return name + " at x = " + std::to_string(int(place.x)) + ", z = " + std::to_string(place.z).substr(0, 5);
}

// The same place and heading in a mirror.
glm::vec3 mirrored(const glm::vec3& v) { return {v.x, v.y, -v.z}; }

LaneClick mirrored(LaneClick click) {
    click.place = mirrored(click.place);
    click.heading = mirrored(click.heading);
    return click;
}

struct LanePlace {
    uint32_t road = 0;
    int lane = -1;
    float s = 0;
};

// The open lane whose middle lies nearest, with traffic that goes the same way.
LanePlace placeOf(const Network& map, const LaneClick& click) {
    constexpr float kOpen = 0.5f;  // m
    LanePlace found;
    float nearest = INFINITY;
    for (const Road& road : map.roads) {
        const Curve curve = map.roadCurve(road);
        const float s = curve.closest(click.place);
        const CurveSample at = curve.at(s);
        const std::vector<float> edges = edgesAt(road.profile, s);
        for (int i = 0; i < laneCount(road.profile); ++i) {
            const int dir = road.profile.lanes[i].dir;
            const float ahead = glm::dot(click.heading, at.dir) * float(dir);
            if (edges[i + 1] - edges[i] < kOpen || ahead <= 0) continue;
            const glm::vec3 middle = at.pos + at.side * ((edges[i] + edges[i + 1]) / 2);
            const float away = std::hypot(middle.x - click.place.x, middle.z - click.place.z);
            if (away < nearest) nearest = away, found = {road.id, i, s};
        }
    }
    return found;
}

// Does what the editor does after a click. Returns why it cannot.
std::string apply(Editor& editor, Network& map, const LaneClick& click) {
    const LanePlace at = placeOf(map, click);
    if (!at.road) return "no lane";
    std::string error;
    if (!click.change) {
        // Some name a distance.
        if (!addRampRoad(map, at.road, at.lane, at.s, click.ramp, &error))
            return error.substr(0, error.find_first_of("0123456789"));
    } else {
        LanesTool& tool = *editor.lanesTool;
        tool.laneChangeKind = *click.change;
        tool.taperLength = click.taper;
        tool.taperShape = click.shape;
        tool.takeRoomFromEdge = click.takeRoom;
        editor.network = map;
        editor.geoCache.roads[at.road].curve = map.roadCurve(*map.road(at.road));
        Profile changed;
        if (!planLaneChange(editor, at.road, at.lane, at.s, changed, error, nullptr)) return error;
        map.setLanes(at.road, std::move(changed));
    }
    for (int i = 0; i < 10 && !keepJoins(map).empty(); ++i) {
    }
    return "";
}

// The road of another map that lies where this one does, perhaps drawn from its other end.
const Road* sameRoad(const Network& map, const glm::vec3& middle) {
    constexpr float kSame = 0.5f;  // m
    for (const Road& road : map.roads) {
        const Curve curve = map.roadCurve(road);
        if (const glm::vec3 at = curve.at(curve.length / 2).pos; std::hypot(at.x - middle.x, at.z - middle.z) < kSame)
            return &road;
    }
    return nullptr;
}

constexpr float kSame = 0.25f;  // m: as near as a road that was cut stays to its line

bool hasLineAt(const Road& road, float s, float t, Marking mark) {
    bool found = false;
    for (int i = 0; i <= laneCount(road.profile); ++i)
        found |= std::abs(road.profile.edge(i, s) - t) < kSame && road.profile.hasLine(i, s) && road.profile.markAt(i, s) == mark;
    return found;
}

// Whether a lane beside the boundary is so narrow that a few centimetres along the road decide about its lines.
bool opens(const std::vector<float>& edges, int boundary) {
    const auto justOpen = [&](size_t lane) {
        return lane + 1 < edges.size() && std::abs(edges[lane + 1] - edges[lane] - 0.3f) < 0.1f;
    };
    return justOpen(boundary) || (boundary > 0 && justOpen(boundary - 1));
}

// Where a lane of `map` has no like in the other one: its edges, its lines, its type and the way of its traffic. Empty when all
// have.
std::string missing(const Network& map, const Network& other, bool inMirror) {
    constexpr float kStep = 10, kNarrowest = 0.3f;  // m
    const auto see = [&](const glm::vec3& v) { return inMirror ? mirrored(v) : v; };
    for (const Road& road : map.roads) {
        const Curve curve = map.roadCurve(road);
        const Road* like = sameRoad(other, see(curve.at(curve.length / 2).pos));
        if (!like) return "no road like " + road.profile.name;
        const Curve there = other.roadCurve(*like);
        const auto where = [&](float s) { return " of " + road.profile.name + " at " + std::to_string(int(s)) + " m"; };
        const bool turned = glm::dot(see(curve.at(0).dir), there.at(0).dir) < 0;
        for (float s = 0; s <= curve.length; s += kStep) {
            const CurveSample here = curve.at(s), across = there.at(turned ? there.length - s : s);
            const std::vector<float> edges = edgesAt(road.profile, s), others = edgesAt(like->profile, across.s);
            const auto offset = [&](float t) { return glm::dot(see(here.pos + here.side * t) - across.pos, across.side); };
            const bool flipped = glm::dot(see(here.side), across.side) < 0;
            for (int i = 0; i <= laneCount(road.profile); ++i) {
                const Marking mark = road.profile.markAt(i, s);
                if (mark == Marking::None || !road.profile.hasLine(i, s) || opens(edges, i)) continue;
                if (!hasLineAt(*like, across.s, offset(edges[i]), flipped ? mirrored(mark) : mark))
                    return std::string(markingName(mark)) + " line " + std::to_string(i) + where(s);
            }
            for (int i = 0; i < laneCount(road.profile); ++i) {
                if (edges[i + 1] - edges[i] < kNarrowest) continue;
                float left = offset(edges[i]), right = offset(edges[i + 1]);
                if (left > right) std::swap(left, right);
                const Lane& lane = road.profile.lanes[i];
                const int dir = turned ? -lane.dir : lane.dir;
                bool found = false;
                for (int k = 0; k < laneCount(like->profile); ++k)
                    found |= std::abs(others[k] - left) < kSame && std::abs(others[k + 1] - right) < kSame &&
                             like->profile.lanes[k].type == lane.type && like->profile.lanes[k].dir == dir;
                if (!found) return std::string(laneInfo(lane.type).name) + " lane " + std::to_string(i) + where(s);
            }
        }
    }
    return "";
}

std::string difference(const Network& map, const Network& other, bool inMirror) {
    if (map.roads.size() != other.roads.size()) return "other roads";
    const std::string here = missing(map, other, inMirror);
    return here.empty() ? missing(other, map, inMirror) : here;
}

struct Story {
    std::mt19937 dice;

    int pick(int count) { return int(dice() % unsigned(count)); }

    Network road() {
        std::vector<Profile> profiles = builtinProfiles();
        std::erase_if(profiles, [](const Profile& profile) {
            return std::none_of(profile.lanes.begin(), profile.lanes.end(), trafficLane);
        });
        Network map;
        map.addRoad(map.addNode({-500, 0, 0}), map.addNode({500, 20, 0}), profiles[pick(int(profiles.size()))]);
        if (pick(2)) map.roads[0].ctrl = {{0, 5, 100}};
        return map;
    }
    // Somewhere on a lane with a direction: others begin and end nowhere.
    LaneClick click(const Network& map, bool ramps) {
        constexpr float kEnd = 12;  // m
        LaneClick click;
        while (click.heading == glm::vec3(0)) {
            const Road& road = map.roads[pick(int(map.roads.size()))];
            const Curve curve = map.roadCurve(road);
            const CurveSample at = curve.at(float(5 * pick(1 + int(curve.length / 5))));
            const int lane = pick(laneCount(road.profile));
            // Where two roads meet, a place is on either.
            const bool atEnd = std::any_of(map.nodes.begin(), map.nodes.end(),
                                           [&](const Node& node) { return glm::distance(node.pos, at.pos) < kEnd; });
            if (atEnd || !laneOpen(road.profile.laneWidthAt(lane, at.s))) continue;
            click.place = at.pos + at.side * road.profile.laneMiddle(lane, at.s);
            click.heading = at.dir * float(road.profile.lanes[lane].dir);
        }
        if (!ramps || pick(2)) click.change = LaneChangeKind(pick(4));
        click.taper = pick(2) ? 0 : 50;
        click.takeRoom = click.ramp.takeRoom = pick(2);
        click.shape = TaperShape(pick(4));
        click.ramp.kind = RampSpec::Kind(pick(3));
        click.ramp.lanes = 1 + pick(2);
        click.ramp.innerEdge = pick(2);
        return click;
    }
};

struct EitherSide : testing::Test {
    EitherSide() { editor.geoCache.gpu = false; }

    // Tells the edits after which the road that was drawn or driven the other way differs; how many comparisons were made.
    int compare(uint32_t seed, int edits, bool ramps, std::vector<std::string>& differing) {
        Story story{std::mt19937(seed)};
        Network map = story.road();
        struct View {
            const char* name;
            Network map;
            bool inMirror, differs = false;
        };
        View views[] = {{"drawn from the other end", map, false},
                        {"in left-hand traffic", mirrored(map), true},
                        {"in left-hand traffic, drawn from the other end", mirrored(map), true}};
        for (const int turned : {0, 2}) views[turned].map.reverseRoad(map.roads[0].id);
        std::string told = std::to_string(seed) + ": " + map.roads[0].profile.name;
        int made = 0;
        for (int i = 0; i < edits; ++i) {
            const LaneClick click = story.click(map, ramps);
            const std::string refused = apply(editor, map, click);
            told += "; " + click.what() + (refused.empty() ? "" : " (" + refused + ")");
            for (View& view : views) {
                if (view.differs) continue;
                ++made;
                const std::string refusedThere = apply(editor, view.map, view.inMirror ? mirrored(click) : click);
                const std::string found =
                    refused != refusedThere ? "\"" + refusedThere + "\"" : difference(map, view.map, view.inMirror);
                view.differs = !found.empty();
                if (view.differs) differing.push_back(told + ". " + view.name + ": " + found);
            }
        }
        return made;
    }

    void expectSame(int edits, bool ramps) {
        std::vector<std::string> differing;
        int made = 0;
        for (uint32_t seed = 0; seed < 250; ++seed) made += compare(seed, edits, ramps, differing);
        EXPECT_GT(made, 500 * edits);
        for (const std::string& story : differing) ADD_FAILURE() << story;
        EXPECT_TRUE(differing.empty()) << differing.size() << " of " << made << " comparisons differ";
    }

    Renderer renderer;
    Editor editor{renderer};
};

}  // namespace

TEST_F(EitherSide, LaneChangesComeOutTheSame) { expectSame(3, false); }

TEST_F(EitherSide, LaneChangesAndRampsComeOutTheSame) { expectSame(3, true); }
