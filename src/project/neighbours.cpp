// Maps that lie side by side: who is whose neighbour, and ground that goes on across their seam.

#include <algorithm>
#include <filesystem>
#include <glm/common.hpp>
#include <utility>

#include "document/map_file.h"
#include "geometry/props_on_ground.h"
#include "model/network.h"
#include "model/terrain_grid.h"
#include "project/blended_ground.h"
#include "project/map_edge.h"
#include "project/project.h"

namespace {

// A stretch of this map's edge that another map lies at, in this map's coordinates.
struct Seam {
    const NeighborWorld* next;
    glm::vec2 from, to;
};

std::vector<Seam> seamsOf(const Extent& own, const std::vector<NeighborWorld>& neighbours) {
    std::vector<Seam> seams;
    for (const NeighborWorld& next : neighbours) {
        const Extent there = extentOf(next.network->terrain);
        const glm::vec2 a = quarterTurns(next.rotation, there.min) + next.offset;
        const glm::vec2 b = quarterTurns(next.rotation, there.max) + next.offset;
        const glm::vec2 low = glm::min(a, b), high = glm::max(a, b);
        for (const MapEdge& edge : edgesFrom(own, own.min)) {
            Seam seam{&next, glm::max(low, own.min), glm::min(high, own.max)};
            seam.from[edge.axis] = seam.to[edge.axis] = edge.at;
            const int along = 1 - edge.axis;
            const float away = std::max(low[edge.axis] - edge.at, edge.at - high[edge.axis]);
            if (std::max(away, seam.from[along] - seam.to[along]) <= kSeamGap) seams.push_back(seam);
        }
    }
    return seams;
}

float groundOf(const NeighborWorld& next, const glm::vec2& point) {
    const Terrain& terrain = next.network->terrain;
    const Extent extent = extentOf(terrain);
    const glm::vec2 there = glm::clamp(quarterTurns(-next.rotation, point - next.offset), extent.min, extent.max);
    return terrain.heightAt(there.x, there.y);
}

// What the maps around ask of the ground at a point, and how much it counts: all of it at a seam, nothing from `band` metres on,
// also past the seam's end.
struct Wanted {
    float height = 0, weight = 0;
};

Wanted wantedAt(const std::vector<Seam>& seams, const glm::vec2& p, float band) {
    constexpr float kAtSeam = 1e-6f;
    double sum = 0, shares = 0;
    float weight = 0;
    for (const Seam& seam : seams) {
        const SegmentPoint nearest = nearestOnSegment(seam.from, seam.to, p);
        const float w = bankWeight(nearest.distance, band);
        if (!(w > 0)) continue;
        // At a seam its own map decides, however near the next one is.
        const double share = w / std::max(1 - w, kAtSeam);
        sum += share * groundOf(*seam.next, glm::mix(seam.from, seam.to, nearest.t));
        shares += share;
        weight = std::max(weight, w);
    }
    return shares > 0 ? Wanted{float(sum / shares), weight} : Wanted{};
}

void include(TerrainRegion& region, const glm::vec2& p) {
    if (!region.changed) region = {true, p.x, p.y, p.x, p.y};
    region.minX = std::min(region.minX, p.x);
    region.minZ = std::min(region.minZ, p.y);
    region.maxX = std::max(region.maxX, p.x);
    region.maxZ = std::max(region.maxZ, p.y);
}

}  // namespace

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
    const std::vector<Seam> seams = seamsOf(extent, neighbours);
    if (seams.empty()) return changed;
    float* heights = terrain.mutableData();
    forSamples(terrain, {0, 0, terrain.resX - 1, terrain.resZ - 1}, [&](size_t index, const glm::vec2& p) {
        const glm::vec2 inside = glm::min(p - extent.min, extent.max - p);
        if (std::min(inside.x, inside.y) > band) return;
        const Wanted wanted = wantedAt(seams, p, band);
        if (!(wanted.weight > 0)) return;
        heights[index] = glm::mix(heights[index], wanted.height, wanted.weight);
        widenBounds(terrain, heights[index]);
        include(changed, p);
    });
    return changed;
}

void blendEdges(Network& map, const GeoCache& built, const std::vector<NeighborWorld>& neighbours, float band,
                const Terrain* earlier) {
    Terrain& terrain = map.terrain;
    if (earlier && earlier->resX == terrain.resX && earlier->resZ == terrain.resZ) {
        terrain.heights = earlier->heights;
        terrain.updateBounds();
    }
    Terrain blended = terrain;
    const TerrainRegion changed = matchEdges(blended, neighbours, band);
    if (changed.changed) layBlendedGround(map, std::move(blended), changed, built, band);
}

bool Project::blendIntoNeighbors(int i, float band, std::string* error, const Terrain* earlier) {
    const std::vector<NeighborWorld> neighbours = soundNeighbours(*this, i, band);
    // Another window may have saved the map since.
    if ((neighbours.empty() && !earlier) || !reload(i, error)) return false;
    const Network& now = *worlds[i].network;
    const auto blended = std::make_shared<Network>(now);
    const GeoCache built = geometryOf(now, GeoDetail::Paint);
    blendEdges(*blended, built, neighbours, band, earlier);
    if (sameHeights(blended->terrain, now.terrain)) return false;
    keepPropsOnGround(*blended, now, built);
    if (!saveNetwork(*blended, path(worlds[i]), error)) return false;
    worlds[i].network = blended;
    worlds[i].stamp = stampOf(path(worlds[i]));
    return true;
}
