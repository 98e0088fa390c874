#include "geometry/geo_cache.h"

#include <algorithm>
#include <chrono>
#include <cmath>
#include <glm/common.hpp>
#include <iterator>
#include <type_traits>
#include <utility>

#include "geometry/decal_mesh.h"
#include "geometry/parallel.h"
#include "geometry/road_items.h"
#include "geometry/tunnel_shape.h"

namespace {

using Ids = std::vector<uint32_t>;

void tidy(Ids& ids) {
    std::sort(ids.begin(), ids.end());
    ids.erase(std::unique(ids.begin(), ids.end()), ids.end());
}

Ids take(std::unordered_set<uint32_t>& marked) {
    Ids ids(marked.begin(), marked.end());
    marked.clear();
    return ids;
}

template <class Item>
Ids idsOf(const std::vector<Item>& list) {
    Ids ids;
    ids.reserve(list.size());
    for (const Item& item : list) ids.push_back(item.id);
    if (!std::is_sorted(ids.begin(), ids.end())) std::sort(ids.begin(), ids.end());
    return ids;
}

// What is in `before` and no longer in `now`.
Ids missing(const Ids& before, const Ids& now) {
    Ids gone;
    std::set_difference(before.begin(), before.end(), now.begin(), now.end(), std::back_inserter(gone));
    return gone;
}

void addEnds(const Network& map, const Ids& roads, Ids& nodes) {
    for (const uint32_t id : roads)
        if (const Road* road = map.road(id)) nodes.insert(nodes.end(), {road->a, road->b});
    tidy(nodes);
}

void addRoadsAt(const Network& map, const Ids& nodes, Ids& roads) {
    for (const uint32_t node : nodes) {
        const Ids here = map.roadsAt(node);
        roads.insert(roads.end(), here.begin(), here.end());
    }
    tidy(roads);
}

// A curve bends towards the next point of the road beyond its end, and where that road comes from a lane split, the point
// itself hangs on the split's trunk.
void addNeighbours(const Network& map, Ids& nodes) {
    Ids roads, far = nodes;
    addRoadsAt(map, nodes, roads);
    addEnds(map, roads, far);
    Ids branches;
    for (const uint32_t id : far) {
        const Node* node = map.node(id);
        if (node && node->split) addRoadsAt(map, {id}, branches);
    }
    addEnds(map, branches, far);
    nodes = std::move(far);
}

struct RoadJob {
    const Road* road;
    RoadGeo* entry;
};

// Makes missing entries, so that the threads only write into existing ones.
std::vector<RoadJob> roadJobs(const Network& map, const Ids& roads, std::unordered_map<uint32_t, RoadGeo>& entries) {
    std::vector<RoadJob> jobs;
    for (const uint32_t id : roads)
        if (const Road* road = map.road(id)) jobs.push_back({road, &entries[id]});
    return jobs;
}

std::vector<const Node*> nodeJobs(const Network& map, const Ids& nodes, std::unordered_map<uint32_t, NodeGeo>& entries) {
    std::vector<const Node*> jobs;
    for (const uint32_t id : nodes) {
        const Node* node = map.node(id);
        if (!node) continue;
        entries.try_emplace(id);
        jobs.push_back(node);
    }
    return jobs;
}

void release(RoadGeo& entry) {
    for (GpuMesh* mesh : {&entry.gpuSurf, &entry.gpuMark, &entry.gpuSign}) mesh->destroy();
    entry.uploaded = false;
}

void release(NodeGeo& entry) {
    entry.gpuSurf.destroy();
    entry.gpuMark.destroy();
    entry.uploaded = false;
}

// Returns the end nodes of the roads that are gone.
Ids forgetRoads(GeoCache& cache, const Ids& gone) {
    Ids ends;
    for (const uint32_t id : gone) {
        const auto entry = cache.roads.find(id);
        if (entry == cache.roads.end()) continue;
        ends.insert(ends.end(), {entry->second.from, entry->second.to});
        release(entry->second);
        cache.roads.erase(entry);
        cache.decalsDirty = true;
    }
    return ends;
}

void forgetNodes(GeoCache& cache, const Ids& gone) {
    for (const uint32_t id : gone) {
        const auto entry = cache.nodes.find(id);
        if (entry == cache.nodes.end()) continue;
        release(entry->second);
        cache.nodes.erase(entry);
    }
}

// The ids that one update rebuilds, all ascending.
struct Plan {
    Ids curves, junctions, roads;
    bool everything = false;
};

void addOldEnds(const GeoCache& cache, const Ids& roads, Ids& nodes) {
    for (const uint32_t id : roads) {
        const RoadGeo* entry = cache.road(id);
        if (entry && entry->from) nodes.insert(nodes.end(), {entry->from, entry->to});
    }
}

// Follows the marks to all that they reach, and takes them.
Plan planUpdate(GeoCache& cache, const Network& map) {
    Ids roadIds = idsOf(map.roads), nodeIds = idsOf(map.nodes);
    Ids touchedNodes = forgetRoads(cache, missing(cache.knownRoads, roadIds));
    forgetNodes(cache, missing(cache.knownNodes, nodeIds));

    Plan plan;
    plan.everything = std::exchange(cache.allDirty, false);
    plan.curves = take(cache.dirtyRoads);
    const Ids marked = take(cache.dirtyNodes);
    touchedNodes.insert(touchedNodes.end(), marked.begin(), marked.end());
    if (plan.everything) {
        plan.curves.insert(plan.curves.end(), roadIds.begin(), roadIds.end());
        touchedNodes.insert(touchedNodes.end(), nodeIds.begin(), nodeIds.end());
    }
    cache.knownRoads = std::move(roadIds);
    cache.knownNodes = std::move(nodeIds);

    tidy(plan.curves);
    addOldEnds(cache, plan.curves, touchedNodes);
    addEnds(map, plan.curves, touchedNodes);
    if (!plan.everything) addNeighbours(map, touchedNodes);

    addRoadsAt(map, touchedNodes, plan.curves);
    plan.junctions = std::move(touchedNodes);
    addOldEnds(cache, plan.curves, plan.junctions);
    addEnds(map, plan.curves, plan.junctions);
    plan.roads = plan.curves;
    addRoadsAt(map, plan.junctions, plan.roads);
    return plan;
}

// Tubes follow their road's curve, so those on other roads stay as they are.
void updateTunnels(GeoCache& cache, const Network& map, const RoadItemIndex& items, const Ids& rebuiltRoads) {
    std::unordered_map<uint32_t, TunnelShape*> old;
    for (TunnelShape& shape : cache.tunnels) old.emplace(shape.tunnel, &shape);

    std::vector<TunnelShape> shapes;
    for (const Tunnel& tunnel : map.tunnels) {
        const Road* road = map.road(tunnel.road);
        const RoadGeo* entry = cache.road(tunnel.road);
        if (!road || !entry) continue;
        const auto kept = old.find(tunnel.id);
        if (kept != old.end() && !std::binary_search(rebuiltRoads.begin(), rebuiltRoads.end(), road->id)) {
            shapes.push_back(std::move(*kept->second));
            continue;
        }
        if (const auto span = tunnelSpan(map, items, tunnel, entry->curve.length))
            shapes.push_back(tunnelShapeOf(map, tunnel, *road, entry->curve, span->s0, span->s1));
    }
    cache.tunnels = std::move(shapes);
}

constexpr int kFewestChunkCells = 32;
constexpr int kMostChunksAcross = 24;

void layOutChunks(GeoCache& cache, const Terrain& terrain) {
    const int across = (std::max(terrain.resX, terrain.resZ) - 1) / kMostChunksAcross;
    const int cells = std::max(kFewestChunkCells, (across + 31) / 32 * 32);
    const int chunksX = std::max(0, (terrain.resX + cells - 2) / cells),
              chunksZ = std::max(0, (terrain.resZ + cells - 2) / cells);
    if (cells == cache.chunkCells && chunksX == cache.chunksX && chunksZ == cache.chunksZ) return;

    for (std::vector<GpuMesh>* list : {&cache.terrainMeshes, &cache.waterMeshes, &cache.farMeshes}) {
        for (GpuMesh& mesh : *list) mesh.destroy();
        list->assign(size_t(chunksX) * chunksZ, {});
    }
    cache.chunkCells = cells;
    cache.chunksX = chunksX;
    cache.chunksZ = chunksZ;
    cache.terrainDirty = true;
}

// Without a window nobody reads the chunks' meshes, so none are made.
void updateTerrain(GeoCache& cache, const Terrain& terrain) {
    layOutChunks(cache, terrain);
    for (int i = 0; cache.gpu && i < cache.chunksX * cache.chunksZ; ++i)
        if (cache.terrainDirty || cache.dirtyChunks.count(i))
            cache.buildTerrainChunk(terrain, i % cache.chunksX, i / cache.chunksX);
    cache.terrainDirty = false;
    cache.dirtyChunks.clear();
}

template <class Entry>
void upload(GeoCache& cache, Entry& entry) {
    uploadSurf(entry.gpuSurf, entry.mesh.surfVerts, entry.mesh.surfIndices);
    uploadMark(entry.gpuMark, entry.mesh.markVerts, entry.mesh.markIndices);
    if constexpr (std::is_same_v<Entry, RoadGeo>) uploadMark(entry.gpuSign, entry.mesh.signVerts, entry.mesh.signIndices);
    entry.uploaded = true;
    entry.version = ++cache.versionCounter;
}

}  // namespace

bool GeoCache::dirty() const {
    return allDirty || decalsDirty || terrainDirty || !dirtyNodes.empty() || !dirtyRoads.empty() || !dirtyChunks.empty();
}

std::pair<uint64_t, double> GeoCache::update(const Network& map) {
    if (!dirty()) return {0, 0};
    const auto start = std::chrono::steady_clock::now();
    ++generation;
    const Network::IndexScope index(map);

    const Plan plan = planUpdate(*this, map);
    const RoadItemIndex items = plan.everything ? RoadItemIndex(map) : RoadItemIndex(map, plan.roads);
    const std::vector<RoadJob> curves = roadJobs(map, plan.curves, roads), meshes = roadJobs(map, plan.roads, roads);
    const std::vector<const Node*> junctions = nodeJobs(map, plan.junctions, nodes);

    inParallel(index, threads, curves.size(), [&](size_t i) {
        const auto& [road, entry] = curves[i];
        entry->from = road->a;
        entry->to = road->b;
        entry->curve = map.roadCurve(*road);
    });
    inParallel(index, threads, junctions.size(), [&](size_t i) { computeJunction(map, items, *junctions[i]); });
    inParallel(index, threads, meshes.size(), [&](size_t i) { buildRoad(map, items, *meshes[i].road, *meshes[i].entry); });

    updateTunnels(*this, map, items, plan.roads);
    updateTerrain(*this, map.terrain);
    if (gpu) {
        for (const RoadJob& job : meshes) upload(*this, *job.entry);
        for (const Node* node : junctions) upload(*this, nodes.at(node->id));
    }
    if (decalsDirty || !plan.roads.empty()) buildDecals(map);
    decalsDirty = false;

    const std::chrono::duration<double, std::milli> elapsed = std::chrono::steady_clock::now() - start;
    return {uint64_t(plan.junctions.size()) << 32 | plan.roads.size(), elapsed.count()};
}

void GeoCache::buildRoad(const Network& map, const RoadItemIndex& items, const Road& road, RoadGeo& entry) {
    buildRoadMesh(map, items, road, entry);
    entry.boundsMin = glm::vec3(1e30f);
    entry.boundsMax = glm::vec3(-1e30f);
    const auto widen = [&](const auto& points) {
        for (const auto& point : points) {
            entry.boundsMin = glm::min(entry.boundsMin, point.pos);
            entry.boundsMax = glm::max(entry.boundsMax, point.pos);
        }
    };
    widen(entry.mesh.surfVerts);
    widen(entry.curve.samples);
}

void GeoCache::buildDecals(const Network& map) {
    decals.clear();
    gTagNode = 0;
    gTagLane = -1;
    for (const Decal& decal : map.decals) {
        gTagRoad = decal.road;
        const Road* road = map.road(decal.road);
        const RoadGeo* entry = this->road(decal.road);
        if (decal.road == 0)
            emitDecal(decals, nullptr, nullptr, decal);
        else if (road && entry)
            emitDecal(decals, &entry->curve, &road->profile, decal);
    }
    if (gpu) uploadMark(decalGpu, decals.markVerts, decals.markIndices);
}

const RoadGeo* GeoCache::road(uint32_t id) const {
    const auto entry = roads.find(id);
    return entry == roads.end() ? nullptr : &entry->second;
}

void GeoCache::invalidateTerrainRect(const Terrain& terrain, float x0, float z0, float x1, float z1) {
    if (chunksX == 0) {
        terrainDirty = true;
        return;
    }
    const float size = chunkCells * terrain.cell;
    const auto chunk = [size](float at, float origin, int count) {
        return static_cast<int>(std::clamp(std::floor((at - origin) / size), -1.f, static_cast<float>(count)));
    };
    const int left = std::max(0, chunk(x0, terrain.originX, chunksX)), top = std::max(0, chunk(z0, terrain.originZ, chunksZ));
    const int right = std::min(chunksX - 1, chunk(x1, terrain.originX, chunksX));
    const int bottom = std::min(chunksZ - 1, chunk(z1, terrain.originZ, chunksZ));
    for (int z = top; z <= bottom; ++z)
        for (int x = left; x <= right; ++x) dirtyChunks.insert(z * chunksX + x);
}

void GeoCache::releaseGpu() {
    for (auto& [id, entry] : roads) release(entry);
    for (auto& [id, entry] : nodes) release(entry);
    decalGpu.destroy();
    for (std::vector<GpuMesh>* list : {&terrainMeshes, &waterMeshes, &farMeshes})
        for (GpuMesh& mesh : *list) mesh.destroy();
}
