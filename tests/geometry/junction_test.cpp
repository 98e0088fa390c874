#include <gtest/gtest.h>

#include <cmath>
#include <glm/geometric.hpp>
#include <random>

#include "geometry/geo_cache.h"
#include "support/geometry_checks.h"
#include "support/maps.h"

namespace {

// A junction whose arms differ in direction, length, bend and cross-section.
Network randomJunction(uint32_t seed) {
    std::mt19937 random(seed);
    const auto between = [&](float lo, float hi) { return lo + (hi - lo) * (random() % 10001) / 10000; };
    Network map;
    const uint32_t centre = map.addNode({0, 0, 0});
    const int arms = 3 + random() % 3;
    for (int i = 0; i < arms; ++i) {
        const float angle = (i + between(-0.3f, 0.3f)) * 6.2831853f / arms, length = between(25, 120);
        const glm::vec3 along(std::cos(angle), 0, std::sin(angle)), side(-along.z, 0, along.x);
        const uint32_t outer = map.addNode(along * length);
        const Profile profile = builtinProfiles()[random() % builtinProfiles().size()];
        const bool outwards = random() % 2;
        Road& road = *map.road(map.addRoad(outwards ? centre : outer, outwards ? outer : centre, profile));
        road.ctrl = {along * length * 0.6f + side * between(-0.1f, 0.1f) * length};
    }
    return map;
}

void expectSound(const Network& map, const std::string& name) {
    const GeoCache geometry = builtFrom(map);
    for (const std::vector<GeometryFault>& faults :
         {junctionGaps(map, geometry), junctionHoles(map, geometry), foldedSurfaces(geometry), strayVertices(map, geometry)})
        EXPECT_TRUE(faults.empty()) << name << ": " << summary(faults);
}

}  // namespace

TEST(Junction, RoadsStopWhereTheirCornersBegin) {
    const struct { float cornerRadius, trim; } cases[] = {{0, 3.75f}, {4, 7.5f}};
    for (const auto& c : cases) {
        Network map;
        const uint32_t centre = map.addNode({0, 0, 0});
        map.node(centre)->cornerRadius = c.cornerRadius;
        for (const glm::vec3& outer : {glm::vec3(100, 0, 0), glm::vec3(0, 0, 100), glm::vec3(-100, 0, 0)})
            map.addRoad(centre, map.addNode(outer), lanesProfile({-1, 1}));
        const GeoCache geometry = builtFrom(map);
        for (const Road& road : map.roads) EXPECT_NEAR(c.trim, geometry.road(road.id)->trimStart, 0.01f);
    }
}

TEST(Junction, HowARoadEnds) {
    const Profile street = lanesProfile({-1, 1}), wide = lanesProfile({-1, -1, 1, 1});
    const struct {
        const char* what;
        glm::vec3 end;
        const Profile* next;  // goes on 100 m to the east
        EndKind kind;
        float trim;
    } cases[] = {
        {"dead end", {0, 0, 0}, nullptr, EndKind::Closed, 0},
        {"at the edge of the terrain", {-511.5f, 0, 0}, nullptr, EndKind::Open, 0},
        {"beyond the terrain", {-515, 0, 0}, nullptr, EndKind::Closed, 0},
        {"goes on alike", {0, 0, 0}, &street, EndKind::Open, 0},
        {"goes on 7 m wider", {0, 0, 0}, &wide, EndKind::Transition, 10.5f},
    };
    for (const auto& c : cases) {
        Network map;
        const uint32_t end = map.addNode(c.end);
        const uint32_t road = map.addRoad(map.addNode(c.end - glm::vec3(100, 0, 0)), end, street);
        if (c.next) map.addRoad(end, map.addNode(c.end + glm::vec3(100, 0, 0)), *c.next);
        const GeoCache geometry = builtFrom(map);
        EXPECT_EQ(c.kind, geometry.road(road)->kindEnd) << c.what;
        EXPECT_NEAR(c.trim, geometry.road(road)->trimEnd, 0.01f) << c.what;
        EXPECT_EQ(c.kind == EndKind::Transition, !geometry.nodes.at(end).mesh.surfIndices.empty()) << c.what;
    }
}

TEST(Junction, SurfacesHaveNeitherHolesNorFolds) {
    for (int arms = 3; arms <= 7; ++arms) {
        expectSound(crossingMap(arms), "crossing of " + std::to_string(arms));
        expectSound(roundaboutMap(arms), "roundabout of " + std::to_string(arms));
    }
    for (uint32_t seed = 1; seed <= 300; ++seed) expectSound(randomJunction(seed), "seed " + std::to_string(seed));
}

TEST(Junction, NarrowedRoadsMeetItToo) {
    Network map = crossingMap(3);
    Profile& profile = map.roads[0].profile;
    profile.addRamp(0, 0, 92, 8, 0, 1.5f, TaperShape::Straight);  // still narrowing inside the junction
    expectSound(map, "ramp into a junction");
}

TEST(Junction, SignalsStandAtEveryApproachOfASignalisedJunction) {
    Network map = crossingMap(4);
    map.nodes.front().control = JunctionControl::Signals;
    const GeoCache geometry = builtFrom(map);
    const std::vector<Instance>& heads = geometry.nodes.at(map.nodes.front().id).mesh.instances;
    ASSERT_EQ(4u, heads.size());
    for (const Instance& head : heads) {
        const glm::vec3 foot(head.transform[3]), facing(head.transform[0]);
        EXPECT_LT(glm::dot(facing, foot), 0) << "looks towards the junction";
        const glm::vec3 right(-facing.z, 0, facing.x);
        EXPECT_GT(glm::dot(right, foot), 0) << "on the right of arriving traffic";
    }
}

TEST(Junction, StandsOnAColumnWhereItsRoadsStandOnPiers) {
    for (const float height : {1.5f, 5.f}) {
        Network map = crossingMap(3);
        for (Node& node : map.nodes) node.pos.y = height;
        map.piers.push_back({map.nextId++, map.roads[0].id, 50, 0, 0});
        const GeoCache geometry = builtFrom(map);
        float lowest = 1e9f;
        for (const SurfVtx& v : geometry.nodes.at(map.nodes.front().id).mesh.surfVerts) lowest = std::min(lowest, v.pos.y);
        EXPECT_NEAR(height > 2 ? -0.3f : height - 0.8f, lowest, 0.01f);
    }
}

TEST(Roundabout, RingFitsItsApproaches) {
    Network map = roundaboutMap(3);
    for (Road& road : map.roads) road.profile = lanesProfile({-1, 1});
    Node& node = map.nodes.front();
    const auto lines = [&] { return builtFrom(map).nodes.at(node.id).mesh.tags.size(); };
    EXPECT_FLOAT_EQ(16, builtFrom(map).nodes.at(node.id).ringRadius);
    EXPECT_EQ(0u, lines());
    node.roundaboutRadius = 20;  // wide enough for two lanes
    EXPECT_EQ(1u, lines());

    node.control = JunctionControl::Priority;
    EXPECT_EQ(0, builtFrom(map).nodes.at(node.id).ringRadius);
}

TEST(Roundabout, NamesApproachesThatStayInsideTheRing) {
    Network map = roundaboutMap(3);
    map.nodes[1].pos = glm::normalize(map.nodes[1].pos) * 14.f;
    const NodeGeo ring = builtFrom(map).nodes.at(map.nodes.front().id);
    EXPECT_EQ(std::vector<uint32_t>{map.roads[0].id}, ring.tooShort);
}

// Two carriageways of a divided road, crossed by one street: the piece of it between them is shorter than both corners need.
TEST(Junction, SidewalksOfShortLinksStayOffTheCarriageway) {
    Network map;
    const Profile street = builtinProfiles().front();  // with raised sidewalks
    const uint32_t north = map.addNode({0, 0, 0}), south = map.addNode({0, 0, 6});
    map.addRoad(north, south, street);
    for (const uint32_t node : {north, south})
        for (const float x : {-100.f, 100.f}) map.addRoad(node, map.addNode({x, 0, map.node(node)->pos.z}), street);
    const GeoCache geometry = builtFrom(map);
    for (const SurfVtx& v : geometry.road(map.roads.front().id)->mesh.surfVerts)
        EXPECT_FALSE(v.pos.y > 0.05f && std::abs(v.pos.x) > 3.6f) << v.pos.x << ", " << v.pos.z;
    expectSound(map, "short link");
}
