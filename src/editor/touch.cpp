#include "editor/touch.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <optional>

#include "model/ids.h"
#include "model/list_difference.h"
#include "model/terrain_grid.h"

namespace {

bool sameGrid(const Terrain& a, const Terrain& b) {
    return a.resX == b.resX && a.resZ == b.resZ && a.cell == b.cell && a.originX == b.originX && a.originZ == b.originZ;
}

// The samples that two arrays do not share. By bytes, since a dry sample is NaN and equals nothing. A missing array is one of
// nothing but `absent`.
SampleBox differenceOf(const Terrain& grid, const Terrain::Samples& a, const Terrain::Samples& b, float absent) {
    if (a == b) return {};
    const size_t count = size_t(grid.resX) * grid.resZ;
    if ((a ? a->size() : count) != (b ? b->size() : count)) return {0, 0, grid.resX - 1, grid.resZ - 1};
    const std::vector<float> none(grid.resX, absent);
    const auto rowOf = [&](const Terrain::Samples& samples, int z) {
        return samples ? samples->data() + size_t(z) * grid.resX : none.data();
    };
    SampleBox box{grid.resX, grid.resZ, -1, -1};
    for (int z = 0; z < grid.resZ; ++z) {
        const float *rowA = rowOf(a, z), *rowB = rowOf(b, z);
        if (std::memcmp(rowA, rowB, grid.resX * sizeof(float)) == 0) continue;
        const auto differs = [&](int x) { return std::memcmp(rowA + x, rowB + x, sizeof(float)) != 0; };
        int left = 0, right = grid.resX - 1;
        while (!differs(left)) ++left;
        while (!differs(right)) --right;
        box = {std::min(box.x0, left), std::min(box.z0, z), std::max(box.x1, right), z};
    }
    return box;
}

// Ground that is not stored lies at 0, water that is not is none.
float absentSample(Terrain::Samples Terrain::*samples) { return samples == &Terrain::heights ? 0 : NAN; }

bool touchGround(Editor& editor, const Terrain& shown) {
    const Terrain& terrain = editor.network.terrain;
    bool found = false;
    for (const auto samples : {&Terrain::heights, &Terrain::water}) {
        const SampleBox box = differenceOf(terrain, shown.*samples, terrain.*samples, absentSample(samples));
        if (box.empty()) continue;
        const auto x = [&](int column) { return terrain.originX + column * terrain.cell; };
        const auto z = [&](int row) { return terrain.originZ + row * terrain.cell; };
        applyTerrain(editor, {true, x(box.x0), z(box.z0), x(box.x1), z(box.z1)});
        found = true;
    }
    return found;
}

template <class Element>
bool sameList(const std::vector<Element>& a, const std::vector<Element>& b) {
    return std::equal(a.begin(), a.end(), b.begin(), b.end());
}

bool sameTerrain(const Terrain& a, const Terrain& b) {
    return sameGrid(a, b) && differenceOf(a, a.heights, b.heights, 0).empty() && differenceOf(a, a.water, b.water, NAN).empty();
}

}  // namespace

void touchRoadsAt(Editor& editor, uint32_t node) {
    for (const uint32_t road : editor.network.roadsAt(node)) editor.touchRoad(road);
}

bool touchDifferences(Editor& editor, const Network& shown) {
    const Network& map = editor.network;
    GeoCache& geo = editor.geoCache;
    const bool all = map.country != shown.country || !sameGrid(map.terrain, shown.terrain);
    const bool loose = !sameList(map.decals, shown.decals) || !sameList(map.props, shown.props);
    if (all) geo.allDirty = geo.terrainDirty = true;
    if (loose) geo.decalsDirty = true;
    bool found = all || loose;
    if (geo.allDirty) return found;

    std::optional<Network::IndexScope> index;  // or each road that is gone would cost a scan
    const auto touchRoad = [&](uint32_t id) {
        if (!index) index.emplace(map);
        editor.touchRoad(id);
        found = true;
    };
    const auto touchOwn = [&](const auto& element) { touchRoad(element.road); };
    eachDifference(shown.nodes, map.nodes, [&](const Node& node) {
        editor.touchNode(node.id);
        found = true;
    });
    eachDifference(shown.roads, map.roads, [&](const Road& road) { touchRoad(road.id); });
    eachDifference(shown.signs, map.signs, touchOwn);
    eachDifference(shown.piers, map.piers, touchOwn);
    eachDifference(shown.tunnels, map.tunnels, touchOwn);
    eachDifference(shown.barriers, map.barriers, touchOwn);
    eachDifference(shown.areas, map.areas, touchOwn);
    return touchGround(editor, shown.terrain) || found;
}

std::vector<uint32_t> editedNodes(const Network& before, const Network& now) {
    std::vector<uint32_t> nodes;
    eachDifference(before.nodes, now.nodes, [&](const Node& node) { nodes.push_back(node.id); });
    eachDifference(before.roads, now.roads, [&](const Road& road) { nodes.insert(nodes.end(), {road.a, road.b}); });
    tidy(nodes);
    return nodes;
}

bool sameMap(const Network& a, const Network& b) {
    return a.geoOrigin == b.geoOrigin && a.country == b.country && a.attribution == b.attribution && sameList(a.nodes, b.nodes) &&
           sameList(a.roads, b.roads) && sameList(a.decals, b.decals) && sameList(a.signs, b.signs) &&
           sameList(a.props, b.props) && sameList(a.piers, b.piers) && sameList(a.tunnels, b.tunnels) &&
           sameList(a.barriers, b.barriers) && sameList(a.areas, b.areas) && sameList(a.scenarios, b.scenarios) &&
           sameList(a.routes, b.routes) && sameList(a.library, b.library) && sameList(a.underlays, b.underlays) &&
           sameTerrain(a.terrain, b.terrain);
}
