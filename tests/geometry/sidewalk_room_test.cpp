#include "geometry/sidewalk_room.h"

#include <gtest/gtest.h>

#include "support/geometry_checks.h"

namespace {

// Two straight streets beside each other that never meet.
Network sideBySide(float apart) {
    Network map;
    for (const float z : {0.f, apart}) map.addRoad(map.addNode({0, 0, z}), map.addNode({200, 0, z}), builtinProfiles().front());
    return map;
}

}  // namespace

TEST(SidewalkRoom, NoSidewalkLiesOnTheNextStreet) {
    const Profile profile = builtinProfiles().front();
    float left, right;
    profile.carriageway(left, right);
    const float carriageway = right - left, sidewalk = profile.width() - carriageway;  // of both sides
    const struct { float between, share; } cases[] = {{sidewalk + 1, 1}, {sidewalk / 2, 0.5f}, {0.1f, 0}};
    for (const auto& c : cases) {
        const Network map = sideBySide(carriageway + c.between);
        const GeoCache geometry = builtFrom(map);
        const auto covered = coveredCarriageways(map, geometry);
        EXPECT_TRUE(covered.empty()) << c.between << " m: " << summary(covered);
        const std::vector<SidewalkRoom>& rooms = geometry.road(map.roads[0].id)->sidewalks;
        EXPECT_NEAR(c.share, rooms.empty() ? 1 : rooms[rooms.size() / 2].share.y, 0.01f) << c.between << " m";
    }
}

TEST(SidewalkRoom, NoSidewalkHangsLowOverTheNextStreet) {
    const struct {
        float above;
        bool room;
    } cases[] = {{1.5f, false}, {3, false}, {6, true}};
    for (const auto& c : cases) {
        Network map = sideBySide(7);
        for (const uint32_t node : {map.roads[1].a, map.roads[1].b}) map.node(node)->pos.y = c.above;
        const GeoCache geometry = builtFrom(map);
        for (const Road& road : map.roads) EXPECT_EQ(c.room, geometry.road(road.id)->sidewalks.empty()) << c.above << " m";
    }
}

TEST(SidewalkRoom, GrowsBackWhenTheNextStreetMovesAway) {
    Network map = sideBySide(8);
    GeoCache geometry = builtFrom(map);
    for (const uint32_t node : {map.roads[1].a, map.roads[1].b}) {
        map.node(node)->pos.z += 30;
        geometry.dirtyNodes.insert(node);
    }
    geometry.dirtyRoads.insert(map.roads[1].id);
    geometry.decalsDirty = true;
    geometry.update(map);
    EXPECT_TRUE(geometry.road(map.roads[0].id)->sidewalks.empty());
    EXPECT_EQ("", firstDifference(geometry, builtFrom(map)));
}

TEST(SidewalkRoom, StreetsThatGoOnFromEachOtherKeepTheirs) {
    for (const float aside : {0.f, 20.f, 60.f}) {
        Network map;
        const uint32_t middle = map.addNode({0, 0, 0});
        map.addRoad(map.addNode({-150, 0, 0}), middle, builtinProfiles().front());
        map.addRoad(middle, map.addNode({150, 0, aside}), builtinProfiles().front());
        const GeoCache geometry = builtFrom(map);
        for (const Road& road : map.roads) EXPECT_TRUE(geometry.road(road.id)->sidewalks.empty()) << aside;
    }
}

// A street passes a junction of others on the side where nothing branches off.
TEST(SidewalkRoom, CornersKeepOffAStreetThatPassesTheJunction) {
    Network map = sideBySide(8);
    const uint32_t passing = map.roads[1].id, node = map.splitRoad(map.roads[0].id, 100);
    map.addRoad(node, map.addNode({100, 0, -80}), builtinProfiles().front());
    GeoCache geometry = builtFrom(map);
    const auto covered = coveredCarriageways(map, geometry);
    EXPECT_TRUE(covered.empty()) << summary(covered);

    // Without the street it is a junction like any other.
    map.removeRoad(passing, true);
    geometry.decalsDirty = true;
    geometry.update(map);
    EXPECT_EQ("", firstDifference(geometry, builtFrom(map)));
}

// Imported streets can cross where their data has no junction.
TEST(SidewalkRoom, NoSidewalkLiesAcrossAStreetThatCrosses) {
    for (const float above : {0.f, 6.f}) {
        Network map = sideBySide(200);
        map.addRoad(map.addNode({80, above, -60}), map.addNode({120, above, 60}), builtinProfiles().front());
        const GeoCache geometry = builtFrom(map);
        const auto covered = coveredCarriageways(map, geometry);
        EXPECT_LE(covered.size(), 1u) << summary(covered);  // they end in steps, and the tip of one may reach the kerb
        EXPECT_EQ(above > 0, geometry.road(map.roads[0].id)->sidewalks.empty()) << "a bridge leaves the street its sidewalks";
    }
}
