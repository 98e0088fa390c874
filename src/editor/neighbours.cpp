// The maps around the open one: their ground and roads near the seams, and the road ends that it can join.

#include <algorithm>
#include <cmath>
#include <glm/geometric.hpp>

#include "editor/editor.h"
#include "editor/neighbours.h"
#include "editor/projects.h"
#include "geometry/mesh.h"
#include "geometry/terrain_mesh.h"
#include "model/terrain_grid.h"

namespace {

constexpr float kReach = 250;     // m around the open map
constexpr int kStep = 2;          // samples between the vertices of a neighbour's ground
constexpr float kInside = 0.01f;  // m
constexpr glm::vec3 kLandTint{0.4f, 0.44f, 0.38f}, kWaterTint{0.3f, 0.4f, 0.5f};
constexpr uint32_t kLeftOut = ~0u;

glm::vec3 turned(const NeighborWorld& next, const glm::vec3& way) {
    const glm::vec2 plan = quarterTurns(next.rotation, inPlan(way));
    return {plan.x, way.y, plan.y};
}
glm::vec3 placed(const NeighborWorld& next, const glm::vec3& p) {
    return turned(next, p) + glm::vec3(next.offset.x, 0, next.offset.y);
}

SurfVtx groundVertex(const NeighborWorld& next, int column, int row) {
    const Terrain& terrain = next.network->terrain;
    // Beyond the edge the ground goes on level.
    const auto height = [&](int x, int z) {
        if (!terrain.heights) return 0.f;
        return (*terrain.heights)[size_t(std::clamp(z, 0, terrain.resZ - 1)) * terrain.resX + std::clamp(x, 0, terrain.resX - 1)];
    };
    const glm::vec3 slope(height(column - 1, row) - height(column + 1, row), 2 * terrain.cell,
                          height(column, row - 1) - height(column, row + 1));
    const float x = terrain.originX + terrain.cell * column, z = terrain.originZ + terrain.cell * row;
    const float ground = height(column, row) - kGroundDrop, water = terrain.waterAt(x, z);
    if (water > ground) return {placed(next, {x, water, z}), kUp, kWaterTint, kMaterialGround};
    return {placed(next, {x, ground, z}), turned(next, glm::normalize(slope)), kLandTint, kMaterialGround};
}

// As far as it can be seen from the open map, and not where that lies.
void addGround(const NeighborWorld& next, const Rect2& own, std::vector<SurfVtx>& vertices, std::vector<uint32_t>& indices) {
    const Terrain& terrain = next.network->terrain;
    const int lastColumn = terrain.resX - 1, lastRow = terrain.resZ - 1;
    // The last sample always has a vertex: the ground goes up to the seam.
    const int columns = (lastColumn + kStep - 1) / kStep + 1, rows = (lastRow + kStep - 1) / kStep + 1;
    std::vector<uint32_t> grid(size_t(columns) * rows, kLeftOut);
    for (int row = 0; row < rows; ++row)
        for (int column = 0; column < columns; ++column) {
            const int x = std::min(kStep * column, lastColumn), z = std::min(kStep * row, lastRow);
            const glm::vec2 there = glm::vec2(terrain.originX, terrain.originZ) + terrain.cell * glm::vec2(x, z);
            if (own.distance(quarterTurns(next.rotation, there) + next.offset) > kReach + kStep * terrain.cell) continue;
            grid[size_t(row) * columns + column] = uint32_t(vertices.size());
            vertices.push_back(groundVertex(next, x, z));
        }
    for (int row = 0; row + 1 < rows; ++row)
        for (int column = 0; column + 1 < columns; ++column) {
            const uint32_t* near = &grid[size_t(row) * columns + column];
            const uint32_t a = near[0], b = near[1], c = near[columns], d = near[columns + 1];
            if (std::max({a, b, c, d}) == kLeftOut) continue;
            const glm::vec2 middle = inPlan(vertices[a].pos + vertices[d].pos) * 0.5f;
            const Rect2 inside{own.min + kInside, own.max - kInside};
            if (inside.distance(middle) > 0) indices.insert(indices.end(), {a, c, d, a, d, b});
        }
}

// A road that leaves the surroundings and comes back gives two lines.
void addRoads(const NeighborWorld& next, const Rect2& own, std::vector<std::pair<std::string, std::vector<glm::vec3>>>& lines) {
    const Network::IndexScope index(*next.network);
    for (const Road& road : next.network->roads) {
        std::vector<glm::vec3> line;
        const auto finish = [&] {
            if (line.size() > 1) lines.emplace_back(next.name, line);
            line.clear();
        };
        for (const CurveSample& sample : next.network->roadCurve(road).samples) {
            const glm::vec3 here = placed(next, sample.pos);
            if (own.distance(inPlan(here)) > kReach)
                finish();
            else
                line.push_back(here);
        }
        finish();
    }
}

}  // namespace

Neighbours::~Neighbours() {
    for (GpuMesh& mesh : meshes) mesh.destroy();
    renderer.context = nullptr;
}

void releaseContext(Editor& editor) { editor.work->neighbours.renew(editor.renderer); }

void buildContext(Editor& editor) {
    releaseContext(editor);
    const Projects& projects = *editor.projects;
    if (!projects.current || projects.currentWorld < 0) return;
    Neighbours& neighbours = *editor.work->neighbours;
    neighbours.list = neighborsOf(*projects.current, projects.currentWorld, kReach);
    const Extent extent = extentOf(editor.network.terrain);
    const Rect2 own{extent.min, extent.max};
    for (const NeighborWorld& next : neighbours.list) {
        std::vector<SurfVtx> vertices;
        std::vector<uint32_t> indices;
        addGround(next, own, vertices, indices);
        GpuMesh& mesh = neighbours.meshes.emplace_back();
        if (editor.geoCache.gpu) uploadSurf(mesh, vertices, indices);
        addRoads(next, own, neighbours.roads);
        for (const BindingPoint& end : findBindingPoints(*next.network))
            neighbours.ghosts.push_back({placed(next, end.pos), quarterTurns(next.rotation, end.dir), next.file, next.name, end});
    }
    editor.renderer.context = &neighbours.meshes;
}

int ghostAt(const Editor& editor, const glm::vec2& px, float radius) {
    const std::vector<Ghost>& ghosts = editor.work->neighbours->ghosts;
    int nearest = -1;
    for (int i = 0; i < int(ghosts.size()); ++i) {
        glm::vec2 shown;
        if (!editor.project(ghosts[i].pos, shown) || glm::distance(shown, px) >= radius) continue;
        radius = glm::distance(shown, px);
        nearest = i;
    }
    return nearest;
}

void bindNode(Editor& editor, uint32_t id, int ghost) {
    const std::vector<Ghost>& ghosts = editor.work->neighbours->ghosts;
    Node* node = editor.network.node(id);
    if (!node || ghost < 0 || ghost >= int(ghosts.size())) return;
    const Ghost& end = ghosts[ghost];
    node->pos = end.pos;
    node->bindWorld = end.worldFile;
    node->bindNode = end.point.node;
    editor.touchNode(id);
    editor.toast("Bound to " + end.worldName + " (road end #" + std::to_string(end.point.node) + ")", 3);
}
