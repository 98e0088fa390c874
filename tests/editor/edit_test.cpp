// What follows an edit follows by itself: nobody who edits the map has to think of it.

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <functional>

#include "editor/conform_terrain.h"
#include "editor/undo.h"
#include "geometry/map_changes.h"
#include "model/on_road.h"
#include "support/catalogue.h"
#include "support/geometry_checks.h"
#include "support/panel_frames.h"
#include "support/sloping_streets.h"
#include "topology/branches.h"

namespace {

constexpr float kSignAt = 75, kRailFrom = 30, kRailTo = 60;  // m along the street

// Three streets meet on a slope. On the western one stands a sign 25 m before the crossing, and a rail; a tree stands close to
// its left side, and a lamp on the ground beside it.
struct HillsideStreet : testing::Test {
    HillsideStreet() : panel(streetsOn(slopeWithWaves)) {
        std::vector<uint32_t> roads;
        for (const Road& road : editor.network.roads) roads.push_back(road.id);
        conformTerrain(editor, roads);
        const auto put = [&](const char* model, const glm::vec2& at) {
            editor.network.props.push_back({editor.network.nextId++, model, {at.x, ground(at), at.y}});
        };
        put("tree_oak", {-50, -leftEdge() - 1.5f});
        put("lamp", {-20, 30});
        editor.network.signs.push_back({.id = editor.network.nextId++, .road = west, .s = kSignAt, .lateral = 6});
        editor.network.barriers.push_back({.id = editor.network.nextId++, .road = west, .s0 = kRailFrom, .s1 = kRailTo});
        editor.geoCache.allDirty = true;
        editor.refreshGeometry();
        editor.undoStack.clear();
    }

    float leftEdge() { return editor.network.road(west)->profile.width() / 2; }
    float ground(const glm::vec2& p) { return editor.network.terrain.heightAt(p.x, p.y); }
    glm::vec2 placeOf(uint32_t road, float s) {
        const glm::vec3 p = editor.network.roadCurve(*editor.network.road(road)).at(s).pos;
        return {p.x, p.z};
    }
    size_t trees() const { return std::ranges::count(editor.network.props, "tree_oak", &Prop::model); }

    ScopedCatalogue catalogue{{"tree_oak", "lamp"}};
    PanelFrames panel;
    Editor& editor = panel.editor;
    const uint32_t crossing = editor.network.nodes[0].id, west = editor.network.roads[0].id, far = editor.network.roads[0].a;
};

TEST_F(HillsideStreet, KeepsInOrderWhateverIsEdited) {
    const auto widen = [&](Network& map, int at) {
        map.editLanes(west, [&](Profile& lanes) {
            const float left = lanes.laneLeft(0);
            lanes.insertLane(at, lanes.lanes[0], Marking::DashedWhite);
            if (at == 0) lanes.offset += left - lanes.lanes[0].width - lanes.laneLeft(0);
            if (at > 0) lanes.offset += left - lanes.laneLeft(0);
        });
    };
    const struct {
        const char* what;
        std::function<void(Network&)> change;
        bool fells = false;      // the tree
        bool signMoves = false;  // for a junction has come to it
    } edits[] = {
        {"the start is moved out", [&](Network& map) { map.node(far)->pos.x -= 30; }},
        {"and in", [&](Network& map) { map.node(far)->pos += glm::vec3(20, 1, 0); }},
        {"a bend comes before them",
         [&](Network& map) {
             map.road(west)->ctrl = {{-90, map.node(far)->pos.y, 4}, {-75, map.node(far)->pos.y, 0}};
         }},
        {"the crossing goes down", [&](Network& map) { map.node(crossing)->pos.y -= 3; }},
        {"the crossing comes near", [&](Network& map) { map.node(crossing)->pos.x -= 25; }, false, true},
        {"a roundabout reaches the sign",
         [&](Network& map) {
             map.node(crossing)->control = JunctionControl::Roundabout;
             map.node(crossing)->roundaboutRadius = 35;
         },
         false, true},
        {"a lane on the tree's side", [&](Network& map) { widen(map, 0); }, true},
        {"a lane on the other side", [&](Network& map) { widen(map, laneCount(map.road(west)->profile)); }},
        {"the street is cut", [&](Network& map) { map.splitRoad(west, 15); }},
        {"the street is banked",
         [&](Network& map) {
             map.road(west)->bankMode = Road::Bank::Fixed;
             map.road(west)->bank = 12;
         }},
        {"and to the other side",
         [&](Network& map) {
             map.road(west)->bankMode = Road::Bank::Fixed;
             map.road(west)->bank = -12;
         }},
        {"the street is turned round", [&](Network& map) { map.reverseRoad(west); }},
        {"a street is added",
         [&](Network& map) {
             map.addRoad(crossing, map.addNode({60, 14, 90}), lanesProfile({-1, 1}));
         }},
    };
    const Network before = editor.network;
    const glm::vec2 sign = placeOf(west, kSignAt), railFrom = placeOf(west, kRailFrom), railTo = placeOf(west, kRailTo);
    for (const auto& c : edits) {
        SCOPED_TRACE(c.what);
        ASSERT_TRUE(edit(editor, c.change));
        const Network& map = editor.network;
        editor.refreshGeometry();
        EXPECT_EQ(1u, editor.undoStack.size());
        const GeoCache built = builtFrom(map);
        const std::vector<GeometryFault> buried = buriedSurfaces(map, built);
        EXPECT_TRUE(buried.empty()) << summary(buried);
        EXPECT_EQ("", firstDifference(editor.geoCache, built)) << "all that changed was marked";

        constexpr float kSamePlace = 1;  // m
        const glm::vec2 signNow = placeOf(map.signs[0].road, map.signs[0].s);
        if (c.signMoves) {
            EXPECT_FALSE(built.nodes.at(crossing).covers({signNow.x, 0, signNow.y}));
        } else {
            EXPECT_LT(glm::distance(sign, signNow), kSamePlace);
        }
        const Barrier& rail = map.barriers[0];
        const glm::vec2 from = placeOf(rail.road, std::min(rail.s0, rail.s1)),
                        to = placeOf(rail.road, std::max(rail.s0, rail.s1));
        EXPECT_LT(std::min(glm::distance(from, railFrom), glm::distance(to, railFrom)), kSamePlace);
        EXPECT_LT(std::min(glm::distance(from, railTo), glm::distance(to, railTo)), kSamePlace);
        EXPECT_EQ(c.fells ? 0u : 1u, trees());
        for (const Prop& prop : map.props) EXPECT_NEAR(ground({prop.pos.x, prop.pos.z}), prop.pos.y, 0.01f) << prop.model;

        editor.undo();
        EXPECT_TRUE(sameMap(before, map));
        editor.refreshGeometry();
    }
}

// Beside a street of 100 m into a crossing stand two signs 3 m apart, and one farther out.
TEST(EditedStreets, SignsMakeWayForTraffic) {
    constexpr float kBeside = 4, kOuter = 40, kFirst = 75, kSecond = 78;  // m
    const struct {
        const char* what;
        std::function<void(Network&)> change;
    } edits[] = {
        {"a roundabout",
         [](Network& map) {
             map.nodes[0].control = JunctionControl::Roundabout;
             map.nodes[0].roundaboutRadius = 35;
         }},
        {"a roundabout of which only a short street leads there",
         [](Network& map) {
             map.splitRoad(map.roads[0].id, 95);
             map.nodes[0].control = JunctionControl::Roundabout;
             map.nodes[0].roundaboutRadius = 35;
         }},
        {"another street up to this one",
         [](Network& map) {
             const float x = map.nodes[1].pos.x + kOuter;
             map.addRoad(map.addNode({x, 0, 60}), map.addNode({x, 0, kBeside}), lanesProfile({-1, 1}));
         }},
    };
    for (const auto& c : edits) {
        SCOPED_TRACE(c.what);
        PanelFrames panel(crossingMap(3));
        Network& map = panel.editor.network;
        for (const float s : {kOuter, kFirst, kSecond})
            map.signs.push_back({.id = map.nextId++, .road = map.roads[0].id, .s = s, .lateral = kBeside});
        ASSERT_TRUE(edit(panel.editor, c.change));
        const GeoCache built = builtFrom(map);
        float last = 0;
        for (const Sign& sign : map.signs) {
            EXPECT_GT(sign.s, last + 0.9f) << "one after the other, as before";
            last = sign.s;
            const CurveSample at = built.road(sign.road)->curve.at(sign.s);
            const glm::vec3 place = at.pos + sign.lateral * at.side;
            EXPECT_FALSE(built.nodes.at(map.nodes[0].id).covers(place)) << sign.s;
            for (const Road& other : map.roads)
                EXPECT_FALSE(other.id != sign.road && placeOnRoad(built.road(other.id)->curve, other.profile, place)) << sign.s;
        }
    }
}

// Only what lies in a new place asks for room.
TEST_F(HillsideStreet, ACutLeavesTheHillOverAStreetAlone) {
    edit(editor, [](Network& map) {
        setGround(map.terrain, [](float x, float z) { return 20 + 5 * std::exp(-(std::pow(x + 20, 2.f) + z * z) / 200); });
    });
    const Terrain hill = editor.network.terrain;
    ASSERT_GT(hill.heightAt(-20, 0), editor.network.roadCurve(*editor.network.road(west)).at(80).pos.y);
    ASSERT_TRUE(edit(editor, [&](Network& map) { map.splitRoad(west, 15); }));
    EXPECT_EQ(hill.heights, editor.network.terrain.heights);
}

TEST_F(HillsideStreet, AnotherStateOfTheMapIsTakenAsItIs) {
    Network saved = editor.network;
    saved.node(far)->pos.x -= 30;
    for (Prop& prop : saved.props) prop.pos.y += 9;
    setGround(saved.terrain, [](float, float) { return 40.f; });
    const Network wanted = saved;
    edit(editor, [&](Network& map) { map = std::move(saved); }, {.asItIs = true});
    EXPECT_TRUE(sameMap(wanted, editor.network));
}

// The road gets another first point, and some of its length goes to the lanes beside the other road.
TEST_F(HillsideStreet, SignsStayWhenTheStartOfTheirRoadJoinsAnotherAsLanes) {
    uint32_t motorway = 0, ramp = 0;
    edit(editor, [&](Network& map) {
        map = {};
        motorway = map.addRoad(map.addNode({-300, 0, 0}), map.addNode({300, 0, 0}), lanesProfile({1, 1}));
        ramp = map.addRoad(map.addNode({40, 0, 30}), map.addNode({250, 0, 120}), lanesProfile({1}));
        map.signs.push_back({.id = map.nextId++, .road = ramp, .s = 150, .lateral = 4});
    });
    const glm::vec2 sign = placeOf(ramp, editor.network.signs[0].s);
    std::string error;
    ASSERT_TRUE(edit(editor, [&](Network& map) { return mergeRoadInto(map, ramp, false, motorway, 320, &error) != 0; })) << error;
    EXPECT_LT(glm::distance(sign, placeOf(editor.network.signs[0].road, editor.network.signs[0].s)), 6);
}

}  // namespace
