#include "formats/scenes/markings.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "geometry/geo_cache.h"
#include "support/geometry_checks.h"
#include "support/maps.h"

namespace {

// A mesh with one run of paint: two triangles over a square of one metre.
MeshData squareOfPaint(MarkTag tag) {
    MeshData mesh;
    const glm::vec3 corners[] = {{0, 0, 0}, {1, 0, 0}, {1, 1, 1}, {0, 1, 1}};
    for (const glm::vec3& corner : corners) addM(mesh, corner, kUp, {}, {}, {});
    mesh.markIndices = {0, 1, 2, 0, 2, 3};
    tag.end = 6;
    mesh.tags = {tag};
    return mesh;
}

std::vector<MarkingEntity> collected(const Network& map, const GeoCache& geo, const MarkTag& fields) {
    static MeshData mesh;  // entities point to it
    mesh = squareOfPaint(fields);
    std::vector<MarkingEntity> entities;
    collectMarkings(map, geo, mesh, entities);
    return entities;
}

}  // namespace

TEST(Markings, EveryPaintedThingOfAMapHasItsNumber) {
    const Network map = crossingMap();
    const GeoCache geo = builtFrom(map);
    size_t tags = geo.decals.tags.size();
    for (const auto& [id, road] : geo.roads) tags += road.mesh.tags.size();
    for (const auto& [id, node] : geo.nodes) tags += node.mesh.tags.size();
    const std::vector<MarkingEntity> entities = markingEntities(map, geo);
    ASSERT_EQ(tags, entities.size());
    for (size_t i = 0; i < entities.size(); ++i) {
        EXPECT_EQ(int(i) + 1, entities[i].id);
        EXPECT_TRUE(entities[i].line.empty() != entities[i].outline.empty());
    }
}

TEST(Markings, LaneLinesFollowTheirBoundary) {
    Network map;
    const uint32_t road = map.addRoad(map.addNode({0, 0, 0}), map.addNode({100, 0, 0}), lanesProfile({-1, 1}));
    const GeoCache geo = builtFrom(map);
    const struct {
        int boundary;
        float s0, s1;
        size_t points;  // 0 = an outline instead
    } cases[] = {{1, 10, 15, 4}, {2, 10, 10, 1}, {3, 10, 15, 0}, {-1, 10, 15, 0}};
    for (const auto& c : cases) {
        MarkTag tag;
        tag.kind = uint8_t(MarkKind::CentreLine);
        tag.road = road;
        tag.lane = int16_t(c.boundary);
        tag.s0 = c.s0;
        tag.s1 = c.s1;
        const MarkingEntity entity = collected(map, geo, tag).at(0);
        ASSERT_EQ(c.points, entity.line.size()) << c.boundary;
        EXPECT_EQ(c.points ? 0u : 4u, entity.outline.size());
        if (!c.points) continue;
        EXPECT_NEAR(c.s1, entity.line.back().x, 0.01f);
        EXPECT_NEAR(map.roads[0].profile.laneLeft(c.boundary), entity.line.back().z, 0.01f);
    }
}

TEST(Markings, SymbolsHaveAReadingDirection) {
    Network map;
    const uint32_t road = map.addRoad(map.addNode({0, 0, 100}), map.addNode({0, 0, 0}), lanesProfile({-1, 1}));
    const GeoCache geo = builtFrom(map);
    const struct {
        MarkKind kind;
        float turned, heading;
    } cases[] = {{MarkKind::Arrow, 0, 90}, {MarkKind::Text, 90, 0}, {MarkKind::StopLine, 0, 0}};
    for (const auto& c : cases) {
        MarkTag tag;
        tag.kind = uint8_t(c.kind);
        tag.road = road;
        tag.heading = c.turned;
        const MarkingEntity entity = collected(map, geo, tag).at(0);
        EXPECT_NEAR(c.heading, entity.heading, 0.1f) << markKindName(c.kind);
        EXPECT_FLOAT_EQ(0.5f, entity.outline.front().y) << "the mean height";
    }
}
