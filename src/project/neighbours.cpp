// Maps that lie side by side: who is whose neighbour, and ground that goes on across their seam.

#include <algorithm>
#include <filesystem>
#include <glm/common.hpp>

#include "document/map_file.h"
#include "model/network.h"
#include "model/terrain_grid.h"
#include "model/terrain_templates.h"
#include "project/map_edge.h"
#include "project/project.h"

namespace {

constexpr float kRounding = 0.01f;  // cells
constexpr float kSeamGap = 0.25f;   // m between two maps that still count as joined

// The neighbour's ground at a point of the own map. False where that neighbour does not reach.
bool groundOf(const NeighborWorld& next, const glm::vec2& point, float& height) {
    const Terrain& terrain = next.network->terrain;
    const Extent extent = extentOf(terrain);
    const glm::vec2 there = quarterTurns(-next.rotation, point - next.offset);
    const glm::vec2 inside = glm::clamp(there, extent.min, extent.max);
    const glm::vec2 beyond = glm::abs(there - inside);
    if (std::max(beyond.x, beyond.y) > kSeamGap) return false;
    height = terrain.heightAt(inside.x, inside.y);
    return true;
}

void include(TerrainRegion& region, const glm::vec2& p) {
    if (!region.changed) region = {true, p.x, p.y, p.x, p.y};
    region.minX = std::min(region.minX, p.x);
    region.minZ = std::min(region.minZ, p.y);
    region.maxX = std::max(region.maxX, p.x);
    region.maxZ = std::max(region.maxZ, p.y);
}

// Those whose file has kept its ground: a map must not be pulled down to one that lost it.
std::vector<NeighborWorld> soundNeighbours(const Project& project, int i, float distance) {
    std::vector<NeighborWorld> neighbours = neighborsOf(project, i, distance);
    std::erase_if(neighbours, [&](const NeighborWorld& next) {
        if (next.network->terrain.heights) return false;
        Network map;
        std::string lost;
        return loadNetwork(map, project.dir + "/" + next.file, &lost) && !lost.empty();
    });
    return neighbours;
}

}  // namespace

std::vector<NeighborWorld> neighborsOf(const Project& project, int i, float distance) {
    std::vector<NeighborWorld> found;
    if (i < 0 || i >= int(project.worlds.size())) return found;
    const ProjectWorld& own = project.worlds[i];
    Rect2 reach = own.rect();
    reach.min -= distance;
    reach.max += distance;
    for (const ProjectWorld& world : project.worlds) {
        if (&world == &own || !world.network || !reach.overlaps(world.rect())) continue;
        found.push_back({world.file, world.name, world.network, (world.rotation - own.rotation) & 3,
                         quarterTurns(-own.rotation, world.offset - own.offset)});
    }
    return found;
}

TerrainRegion matchEdges(Terrain& terrain, const std::vector<NeighborWorld>& neighbours, float band) {
    TerrainRegion changed;
    if (!(band > 0) || neighbours.empty()) return changed;
    const Extent extent = extentOf(terrain);
    float* heights = terrain.mutableData();
    forSamples(terrain, {0, 0, terrain.resX - 1, terrain.resZ - 1}, [&](size_t index, const glm::vec2& p) {
        const glm::vec2 inside = glm::min(p - extent.min, extent.max - p);
        if (std::min(inside.x, inside.y) > band) return;
        // The nearest edge that a neighbour lies at. In a corner that need not be the nearest one: the ground would have a
        // step along the diagonal.
        for (const MapEdge& edge : edgesFrom(extent, p)) {
            glm::vec2 seam = p;
            seam[edge.axis] = edge.at;
            float target = 0;
            const auto reaches = [&](const NeighborWorld& next) { return groundOf(next, seam, target); };
            if (edge.distance > band || std::none_of(neighbours.begin(), neighbours.end(), reaches)) continue;
            heights[index] = glm::mix(heights[index], target, bankWeight(edge.distance, band));
            widenBounds(terrain, heights[index]);
            return include(changed, p);
        }
    });
    return changed;
}

bool Project::blendIntoNeighbors(int i, float band, std::string* error) {
    const std::vector<NeighborWorld> neighbours = soundNeighbours(*this, i, band);
    // Another window may have saved the map since.
    if (neighbours.empty() || !reload(i, error)) return false;
    const auto blended = std::make_shared<Network>(*worlds[i].network);
    if (!matchEdges(blended->terrain, neighbours, band).changed) return false;
    if (!saveNetwork(*blended, path(worlds[i]), error)) return false;
    worlds[i].network = blended;
    return true;
}

int Project::createWorld(const std::string& title, const Rect2& rect, std::string* error, MapTemplate kind, uint32_t seed,
                         bool blend, float band) {
    ProjectWorld world;
    world.file = uniqueFile(title);
    world.name = title.empty() ? std::filesystem::path(world.file).stem().string() : title;
    const auto taken = [&](const ProjectWorld& other) { return other.name == world.name; };
    for (int n = 2; std::any_of(worlds.begin(), worlds.end(), taken); ++n) world.name = title + " " + std::to_string(n);
    world.network = std::make_shared<Network>();
    Terrain& terrain = world.network->terrain;
    // Whole cells that do not reach over the next map's edge.
    const glm::vec2 cells = glm::max(glm::floor(rect.size() / terrain.cell + kRounding), 4.f), size = cells * terrain.cell;
    terrain.originX = -size.x / 2;
    terrain.originZ = -size.y / 2;
    terrain.setSize(size.x, size.y);
    applyTemplate(terrain, kind, seed);
    world.offset = rect.min - world.localRect().min;
    Project with = *this;
    with.worlds.push_back(world);
    const int i = int(worlds.size());
    world.offset = with.worlds[i].offset = with.snapOffset(i, world.offset, terrain.cell);  // so that it meets its neighbours
    if (blend) matchEdges(terrain, soundNeighbours(with, i, band), band);
    const std::string file = path(world);
    if (!saveNetwork(*world.network, file, error)) return -1;
    if (addWorld(std::move(world), error)) return i;
    std::error_code ignored;
    std::filesystem::remove(file, ignored);
    return -1;
}
