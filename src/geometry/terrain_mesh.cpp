#include "geometry/terrain_mesh.h"

#include <algorithm>
#include <cmath>
#include <glm/common.hpp>
#include <glm/geometric.hpp>

namespace {

constexpr float kGroundDrop = 0.04f;  // m; drawn this much too low, so that roads lying on the ground win
constexpr int kFarStep = 4;           // samples between the vertices of the far ground
constexpr int kFarLowest = 3;         // samples around each of them that the lowest is taken from; fewer would cover a ditch
constexpr float kSkirt = 2;           // m that the far ground's borders hang down, over cracks to the next chunk
constexpr float kWallFoot = 1.5f;     // m that the map's edge reaches below its lowest point and sea level
constexpr float kDryDepth = -0.1f;    // m, so that water ends between its last wet sample and a dry one, not in steps of cells
constexpr glm::vec3 kWallTint{0.46f, 0.38f, 0.3f};
constexpr glm::vec3 kGrassTint{0.46f, 0.7f, 0.32f}, kSoilTint{0.8f, 0.68f, 0.54f};

glm::vec3 slopeTint(const glm::vec3& normal) {
    return glm::mix(kGrassTint, kSoilTint, glm::smoothstep(0.12f, 0.42f, 1 - normal.y));
}

// Heights by sample, those beyond the edge read from the edge.
struct Ground {
    const Terrain& terrain;
    const float* heights = terrain.heights ? terrain.heights->data() : nullptr;

    float at(int x, int z) const {
        if (!heights) return 0;
        return heights[size_t(std::clamp(z, 0, terrain.resZ - 1)) * terrain.resX + std::clamp(x, 0, terrain.resX - 1)];
    }

    // The slope over `step` samples to either side.
    glm::vec3 normal(int x, int z, int step) const {
        return glm::normalize(
            glm::vec3(at(x - step, z) - at(x + step, z), 2 * step * terrain.cell, at(x, z - step) - at(x, z + step)));
    }

    float lowestAround(int x, int z, int reach) const {
        float lowest = at(x, z);
        for (int dz = -reach; dz <= reach; ++dz)
            for (int dx = -reach; dx <= reach; ++dx) lowest = std::min(lowest, at(x + dx, z + dz));
        return lowest;
    }

    SurfVtx vertex(int x, int z, float height, const glm::vec3& normal, const glm::vec3& tint) const {
        return {{terrain.originX + x * terrain.cell, height, terrain.originZ + z * terrain.cell}, normal, tint, kMaterialGround};
    }
};

// Two triangles per cell of a grid of vertices that starts at `first`.
void addGridTriangles(uint32_t first, int columns, int rows, std::vector<uint32_t>& indices) {
    const uint32_t w = columns;
    for (int row = 0; row + 1 < rows; ++row)
        for (int column = 0; column + 1 < columns; ++column) {
            const uint32_t s = first + row * w + column;
            indices.insert(indices.end(), {s, s + w, s + w + 1, s, s + w + 1, s + 1});
        }
}

struct Sample {
    int x, z;
};

// A wall hangs from the map's edge between two neighbouring samples.
void addWall(const Ground& ground, Sample a, Sample b, const glm::vec3& normal, std::vector<SurfVtx>& vertices,
             std::vector<uint32_t>& indices) {
    const float topA = ground.at(a.x, a.z) - kGroundDrop, topB = ground.at(b.x, b.z) - kGroundDrop;
    const float bottom = std::min({0.f, topA, topB}) - kWallFoot;
    const uint32_t s = uint32_t(vertices.size());
    vertices.push_back(ground.vertex(a.x, a.z, topA, normal, kWallTint));
    vertices.push_back(ground.vertex(b.x, b.z, topB, normal, kWallTint));
    vertices.push_back(ground.vertex(b.x, b.z, bottom, normal, kWallTint));
    vertices.push_back(ground.vertex(a.x, a.z, bottom, normal, kWallTint));
    indices.insert(indices.end(), {s, s + 1, s + 2, s, s + 2, s + 3});
}

void addEdgeWalls(const Ground& ground, const SampleRange& range, std::vector<SurfVtx>& vertices,
                  std::vector<uint32_t>& indices) {
    const int lastX = ground.terrain.resX - 1, lastZ = ground.terrain.resZ - 1;
    for (const int z : {0, lastZ})
        for (int x = range.x0; (z == 0 ? range.z0 : range.z1) == z && x < range.x1; ++x)
            addWall(ground, {x, z}, {x + 1, z}, {0, 0, z == 0 ? -1 : 1}, vertices, indices);
    for (const int x : {0, lastX})
        for (int z = range.z0; (x == 0 ? range.x0 : range.x1) == x && z < range.z1; ++z)
            addWall(ground, {x, z}, {x, z + 1}, {x == 0 ? -1 : 1, 0, 0}, vertices, indices);
}

// Every fourth sample from `first`, and always `last`.
std::vector<int> coarseSteps(int first, int last) {
    std::vector<int> steps;
    for (int i = first; i < last; i += kFarStep) steps.push_back(i);
    steps.push_back(last);
    return steps;
}

// Hangs down from a border of the far ground, visible from both sides.
void addSkirt(uint32_t first, uint32_t step, int count, std::vector<SurfVtx>& vertices, std::vector<uint32_t>& indices) {
    for (int i = 0; i + 1 < count; ++i) {
        const SurfVtx a = vertices[first + i * step], b = vertices[first + (i + 1) * step];
        SurfVtx lowA = a, lowB = b;
        lowA.pos.y -= kSkirt;
        lowB.pos.y -= kSkirt;
        const uint32_t s = uint32_t(vertices.size());
        vertices.insert(vertices.end(), {a, b, lowB, lowA});
        indices.insert(indices.end(), {s, s + 1, s + 2, s, s + 2, s + 3, s, s + 2, s + 1, s, s + 3, s + 2});
    }
}

}  // namespace

void buildGroundMesh(const Terrain& terrain, const SampleRange& range, std::vector<SurfVtx>& vertices,
                     std::vector<uint32_t>& indices) {
    const Ground ground{terrain};
    const uint32_t first = uint32_t(vertices.size());
    for (int z = range.z0; z <= range.z1; ++z)
        for (int x = range.x0; x <= range.x1; ++x) {
            const glm::vec3 normal = ground.normal(x, z, 1);
            vertices.push_back(ground.vertex(x, z, ground.at(x, z) - kGroundDrop, normal, slopeTint(normal)));
        }
    addGridTriangles(first, range.x1 - range.x0 + 1, range.z1 - range.z0 + 1, indices);
    addEdgeWalls(ground, range, vertices, indices);
}

void buildFarGroundMesh(const Terrain& terrain, const SampleRange& range, std::vector<SurfVtx>& vertices,
                        std::vector<uint32_t>& indices) {
    const Ground ground{terrain};
    const uint32_t first = uint32_t(vertices.size());
    const std::vector<int> columns = coarseSteps(range.x0, range.x1), rows = coarseSteps(range.z0, range.z1);
    for (const int z : rows)
        for (const int x : columns) {
            const glm::vec3 normal = ground.normal(x, z, kFarStep);
            vertices.push_back(
                ground.vertex(x, z, ground.lowestAround(x, z, kFarLowest) - kGroundDrop, normal, slopeTint(normal)));
        }
    const int w = int(columns.size()), h = int(rows.size());
    addGridTriangles(first, w, h, indices);
    addSkirt(first, 1, w, vertices, indices);
    addSkirt(first + (h - 1) * w, 1, w, vertices, indices);
    addSkirt(first, w, h, vertices, indices);
    addSkirt(first + w - 1, w, h, vertices, indices);
}

void buildWaterMesh(const Terrain& terrain, int x0, int z0, int x1, int z1, std::vector<SurfVtx>& vertices,
                    std::vector<uint32_t>& indices) {
    if (!terrain.water) return;
    const Ground ground{terrain};
    for (int z = z0; z < z1; ++z)
        for (int x = x0; x < x1; ++x) {
            const Sample corners[4] = {{x, z}, {x + 1, z}, {x + 1, z + 1}, {x, z + 1}};
            float levels[4], sum = 0;
            int wet = 0;
            for (int i = 0; i < 4; ++i) {
                levels[i] = (*terrain.water)[size_t(corners[i].z) * terrain.resX + corners[i].x];
                if (std::isnan(levels[i])) continue;
                sum += levels[i];
                ++wet;
            }
            if (wet == 0) continue;

            const uint32_t s = uint32_t(vertices.size());
            for (int i = 0; i < 4; ++i) {
                const bool dry = std::isnan(levels[i]);
                const float level = dry ? sum / wet : levels[i];
                const Sample at = corners[i];
                const float depth = level - ground.at(at.x, at.z);
                vertices.push_back(ground.vertex(at.x, at.z, level, kUp, {dry ? std::min(depth, kDryDepth) : depth, 0, 0}));
                vertices.back().material = kMaterialPaved;
            }
            indices.insert(indices.end(), {s, s + 3, s + 2, s, s + 2, s + 1});
        }
}
