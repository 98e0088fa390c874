#include "geometry/terrain_mesh.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <glm/geometric.hpp>

namespace {

struct Mesh {
    std::vector<SurfVtx> vertices;
    std::vector<uint32_t> indices;

    glm::vec3 faceNormal(size_t triangle) const {
        const glm::vec3 a = at(3 * triangle), b = at(3 * triangle + 1), c = at(3 * triangle + 2);
        return glm::cross(b - a, c - a);
    }
    glm::vec3 at(size_t index) const { return vertices[indices[index]].pos; }
};

Mesh ground(const Terrain& terrain, const SampleBox& range) {
    Mesh mesh;
    buildGroundMesh(terrain, range, wallFoot(terrain), mesh.vertices, mesh.indices);
    return mesh;
}

Mesh farGround(const Terrain& terrain, const SampleBox& range) {
    Mesh mesh;
    buildFarGroundMesh(terrain, range, wallFoot(terrain), mesh.vertices, mesh.indices);
    return mesh;
}

TEST(TerrainMesh, OnlyTheMapsEdgeHasWalls) {
    const Terrain terrain;  // 513 x 513 samples, flat
    const struct {
        SampleBox range;
        int walls;
    } cases[] = {
        {{32, 32, 64, 64}, 0}, {{0, 0, 32, 32}, 64}, {{480, 480, 512, 512}, 64}, {{0, 64, 32, 96}, 32}, {{0, 0, 512, 512}, 2048},
    };
    for (const auto& c : cases) {
        const Mesh mesh = ground(terrain, c.range);
        const int cells = (c.range.x1 - c.range.x0) * (c.range.z1 - c.range.z0);
        EXPECT_EQ(mesh.indices.size() / 3, size_t(2 * (cells + c.walls))) << c.range.x0 << ", " << c.range.z0;
        for (int i = 0; i < 2 * cells; ++i) ASSERT_GT(mesh.faceNormal(i).y, 0) << "the ground must face up";
        EXPECT_EQ(mesh.vertices[0].normal, kUp);
        EXPECT_NEAR(mesh.vertices[0].tint.g, 0.7f, 1e-6f);
        EXPECT_FLOAT_EQ(mesh.vertices.back().pos.y, c.walls ? -1.54f : -0.04f);
    }
}

// A ditch three samples wide, a ridge and a steep hill.
Terrain rough() {
    Terrain terrain;
    float* h = terrain.mutableData();
    for (int j = 0; j < terrain.resZ; ++j)
        for (int i = 0; i < terrain.resX; ++i)
            h[j * terrain.resX + i] = 5 + 3 * std::sin(i * 0.4f) * std::cos(j * 0.3f) - (std::abs(i - j) < 2 ? 4 : 0);
    return terrain;
}

float heightOn(const Mesh& mesh, size_t triangles, float x, float z) {
    for (size_t i = 0; i < triangles; ++i) {
        const glm::vec3 a = mesh.at(3 * i), n = mesh.faceNormal(i);
        bool inside = true;
        for (int e = 0; e < 3; ++e) {
            const glm::vec3 p = mesh.at(3 * i + e), q = mesh.at(3 * i + (e + 1) % 3);
            inside = inside && (q.z - p.z) * (x - p.x) - (q.x - p.x) * (z - p.z) >= 0;
        }
        if (inside) return a.y - (n.x * (x - a.x) + n.z * (z - a.z)) / n.y;
    }
    return NAN;
}

TEST(TerrainMesh, WallsEndJustBelowTheEdgeWhateverItsHeight) {
    Terrain terrain;
    float* heights = terrain.mutableData();
    std::fill_n(heights, terrain.resX * terrain.resZ, 520.f);
    heights[terrain.resX * terrain.resZ / 2] = 100;  // a pit in the middle is no matter
    heights[512] = 510;
    for (const auto build : {ground, farGround}) {
        const Mesh mesh = build(terrain, {0, 480, 32, 512});  // the corner opposite to the lowest one
        float lowest = 1e9f;
        for (const SurfVtx& vertex : mesh.vertices) lowest = std::min(lowest, vertex.pos.y);
        EXPECT_FLOAT_EQ(510 - 1.54f, lowest);
    }
}

TEST(TerrainMesh, FarGroundNeverCoversTheNearGround) {
    const Terrain terrain = rough();
    const SampleBox range{32, 32, 64, 64};
    const Mesh coarse = farGround(terrain, range);
    for (int j = 32; j <= 64; ++j)
        for (int i = 32; i <= 64; ++i) {
            const float x = terrain.originX + i * terrain.cell, z = terrain.originZ + j * terrain.cell;
            ASSERT_LE(heightOn(coarse, 2 * 8 * 8, x, z), terrain.heightAt(x, z) - 0.0399f) << i << ", " << j;
        }
}

TEST(TerrainMesh, ARangeThatIsNoMultipleOfFourKeepsItsBorder) {
    const Terrain terrain = rough();
    const Mesh coarse = farGround(terrain, {480, 500, 511, 503});
    const auto right = std::max_element(coarse.vertices.begin(), coarse.vertices.end(),
                                        [](const SurfVtx& a, const SurfVtx& b) { return a.pos.x < b.pos.x; });
    EXPECT_EQ(right->pos.x, terrain.originX + 511 * terrain.cell);
}

TEST(TerrainMesh, WaterCoversEveryCellWithAWetCorner) {
    Terrain terrain;
    Mesh mesh;
    buildWaterMesh(terrain, 0, 0, 512, 512, mesh.vertices, mesh.indices);
    EXPECT_TRUE(mesh.indices.empty());

    terrain.mutableWater()[10 * 513 + 10] = 5;
    terrain.mutableData()[10 * 513 + 10] = 2;
    buildWaterMesh(terrain, 0, 0, 512, 512, mesh.vertices, mesh.indices);
    ASSERT_EQ(mesh.vertices.size(), 16u);
    for (const SurfVtx& vertex : mesh.vertices) {
        const bool middle = vertex.pos.x == terrain.originX + 20 && vertex.pos.z == terrain.originZ + 20;
        EXPECT_EQ(vertex.pos.y, 5);
        EXPECT_EQ(vertex.tint.x, middle ? 3 : -0.1f) << "the water ends before the next sample";
    }
    for (int i = 0; i < 8; ++i) EXPECT_GT(mesh.faceNormal(i).y, 0);
}

}  // namespace
