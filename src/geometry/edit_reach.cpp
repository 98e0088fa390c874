#include "geometry/edit_reach.h"

#include <algorithm>
#include <glm/common.hpp>
#include <glm/vector_relational.hpp>

#include "geometry/curve_extents.h"
#include "geometry/cuttings.h"
#include "geometry/junction_clusters.h"
#include "geometry/junction_mesh.h"
#include "model/carriageway.h"

namespace {

// The junctions on a bridge over roads that changed: they stand on a column only where there is room for it.
void addBridges(const Network& map, const std::vector<Extent>& swept, Ids& nodes) {
    for (const Node& node : map.nodes) {
        const glm::vec2 at = inPlan(node.pos);
        const auto near = [&](const Extent& extent) {
            return glm::all(glm::greaterThan(at, extent.min - kHalfWidestRoad)) &&
                   glm::all(glm::lessThan(at, extent.max + kHalfWidestRoad));
        };
        if (node.pos.y - kSlabDepth > map.terrain.heightAt(node.pos.x, node.pos.z) &&
            std::any_of(swept.begin(), swept.end(), near))
            nodes.push_back(node.id);
    }
    tidy(nodes);
}

std::vector<uint32_t> within(const BoxGrid& boxes, const Extent& place) {
    return boxes.touching({place.min.x - kHalfWidestRoad, 0, place.min.y - kHalfWidestRoad},
                          {place.max.x + kHalfWidestRoad, 0, place.max.y + kHalfWidestRoad});
}

// The junctions that have to keep off an edited road now, or no longer.
void addJunctionsBeside(const GeoCache& cache, const EditedParts& parts, Ids& nodes) {
    if (parts.everything) return;
    for (const Extent& place : parts.swept)
        for (const uint32_t id : within(cache.nodeBoxes, place)) {
            const NodeGeo& entry = cache.nodes.at(id);
            const glm::vec2 low = inPlan(entry.boundsMin), high = inPlan(entry.boundsMax);
            if (glm::all(glm::lessThan(low, place.max + kHalfWidestRoad)) &&
                glm::all(glm::greaterThan(high, place.min - kHalfWidestRoad)))
                nodes.push_back(id);
        }
    tidy(nodes);
}

// Where junctions overlap, each is cleared of what would lie on the roads at the others: the junctions and the short roads
// between them follow all roads at them, however far away these changed.
void addClusters(const GeoCache& cache, const Network& map, Ids& roads, Ids& nodes) {
    Ids ends, links;
    addEnds(map, roads, ends);
    addRoadsAt(map, ends, links);
    std::erase_if(links, [&](uint32_t id) { return !cache.road(id) || cache.road(id)->curve.length > kLongestInCluster; });
    addEnds(map, links, nodes);
    append(roads, links);
    tidy(roads);
}

// The nodes across roads of at most that length.
void addAcross(const GeoCache& cache, const Network& map, float longest, Ids& nodes) {
    Ids roads;
    addRoadsAt(map, nodes, roads);
    std::erase_if(roads, [&](uint32_t id) { return !cache.road(id) || cache.road(id)->curve.length > longest; });
    addEnds(map, roads, nodes);
}

void addRoundaboutsNextTo(const Network& map, Ids& nodes) {
    Ids roads, far;
    addRoadsAt(map, nodes, roads);
    addEnds(map, roads, far);
    for (const uint32_t id : far) {
        const Node* node = map.node(id);
        if (node && node->control == JunctionControl::Roundabout) nodes.push_back(id);
    }
    tidy(nodes);
}

// The nodes of everything that was edited or runs differently. A junction also depends on what a roundabout leaves it of a short
// road, a roundabout on what the node at the other end of each road needs, and what is built of it on junctions that overlap it.
Ids junctionsNear(const GeoCache& cache, const Network& map, const EditedParts& parts, const Ids& changedRoads) {
    Ids nodes = parts.nodes;
    addEnds(map, changedRoads, nodes);
    if (parts.everything) return nodes;
    addAcross(cache, map, kLongestLink, nodes);
    addRoundaboutsNextTo(map, nodes);
    addBridges(map, parts.swept, nodes);
    addAcross(cache, map, kLongestInCluster, nodes);
    return nodes;
}

void addChunkRoads(const GeoCache& cache, const Terrain& terrain, Ids& roads) {
    const float size = cache.chunkCells * terrain.cell;
    for (const int chunk : cache.dirtyChunks) {
        const glm::vec2 low =
            glm::vec2(terrain.originX, terrain.originZ) + size * glm::vec2(chunk % cache.chunksX, chunk / cache.chunksX);
        append(roads, within(cache.roadBoxes, {low, low + size}));
    }
}

}  // namespace

void addEnds(const Network& map, const Ids& roads, Ids& nodes) {
    for (const uint32_t id : roads)
        if (const Road* road = map.road(id)) append(nodes, {road->a, road->b});
    tidy(nodes);
}

void addRoadsAt(const Network& map, const Ids& nodes, Ids& roads) {
    for (const uint32_t node : nodes) append(roads, map.roadsAt(node));
    tidy(roads);
}

// A curve bends towards the next point of the road beyond its end, and where that road comes from a lane split, the point itself
// hangs on the split's trunk.
Ids roadsToTrace(const Network& map, const EditedParts& parts) {
    Ids roads = parts.roads;
    addRoadsAt(map, parts.nodes, roads);
    if (parts.everything) return roads;
    Ids far = parts.nodes, branches;
    addEnds(map, roads, far);
    for (const uint32_t id : far) {
        const Node* node = map.node(id);
        if (node && node->split) addRoadsAt(map, {id}, branches);
    }
    addEnds(map, branches, far);
    addRoadsAt(map, far, roads);
    return roads;
}

void addNewExtents(const GeoCache& cache, const Ids& changedRoads, EditedParts& parts) {
    if (parts.everything) return;
    Ids roads = parts.roads;
    append(roads, changedRoads);
    tidy(roads);
    for (const uint32_t id : roads)
        if (const RoadGeo* entry = cache.road(id)) addCurveExtents(entry->curve, parts.swept);
}

Reach reachOf(const GeoCache& cache, const Network& map, const EditedParts& parts, const Ids& changedRoads) {
    Reach reach{parts.roads, junctionsNear(cache, map, parts, changedRoads)};
    addRoadsAt(map, reach.nodes, reach.roads);
    addClusters(cache, map, reach.roads, reach.nodes);
    addJunctionsBeside(cache, parts, reach.nodes);
    return reach;
}

void addRoadsBeside(const GeoCache& cache, const Ids& roads, Ids& beside) {
    std::vector<Extent> places;
    for (const uint32_t id : roads)
        if (const RoadGeo* entry = cache.road(id)) addCurveExtents(entry->curve, places);
    for (const Extent& place : places) append(beside, within(cache.roadBoxes, place));
    tidy(beside);
}

Ids roadsBeside(const GeoCache& cache, const EditedParts& parts, const Ids& roads) {
    Ids near = roads;
    if (parts.everything) return near;
    addRoadsBeside(cache, roads, near);
    for (const Extent& place : parts.swept) append(near, within(cache.roadBoxes, place));
    tidy(near);
    return near;
}

Ids roadsOfCuttings(const GeoCache& cache, const Network& map, const EditedParts& parts, const Ids& edited) {
    Ids roads = edited;
    addChunkRoads(cache, map.terrain, roads);
    const auto isUnder = [&](const Cutting& cutting) {
        return std::ranges::any_of(parts.swept, [&](const Extent& place) {
            return glm::all(glm::lessThan(place.min, cutting.boxMax + kHalfWidestRoad)) &&
                   glm::all(glm::greaterThan(place.max, cutting.boxMin - kHalfWidestRoad));
        });
    };
    for (const Cutting& cutting : cache.cuttings)
        if (std::ranges::binary_search(edited, cutting.road) || !map.road(cutting.road) || isUnder(cutting))
            append(roads, within(cache.roadBoxes, {cutting.boxMin, cutting.boxMax}));
    tidy(roads);
    append(roads, sunkenWith(cache, map, roads));
    tidy(roads);
    return roads;
}
