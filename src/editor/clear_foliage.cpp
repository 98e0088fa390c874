#include "editor/clear_foliage.h"

#include <algorithm>
#include <cmath>
#include <glm/common.hpp>
#include <glm/geometric.hpp>
#include <utility>

#include "editor/editor.h"
#include "editor/tools/foliage_tool.h"
#include "geometry/mesh.h"
#include "model/ids.h"
#include "model/plane.h"

namespace {

constexpr float kCorners = 30;  // m that junctions reach beyond the roads' own surfaces

// Neither under a high bridge nor over a tunnel.
bool isLevelWith(float surface, const glm::vec3& foot) {
    constexpr float kTallest = 8, kOver = 1;  // m from a tree's foot up to a bridge, and down to a tunnel
    return surface - foot.y > -kOver && surface - foot.y < kTallest;
}

// Where a model stands to a road, the worst last.
enum class Stand { Clear, Beside, OnLanes };

// `covered` tells that a junction at the road's end reaches as far as the model.
Stand standOn(const Road& road, const Curve& curve, const glm::vec3& foot, bool covered = false) {
    float distance = INFINITY;
    const CurveSample at = curve.at(curve.closest(foot, &distance));
    if (!isLevelWith(at.pos.y, foot) || !(distance < clearWidth(road) || covered)) return Stand::Clear;
    const float t = glm::dot(foot - at.pos, at.side);
    const Profile& profile = road.profile;
    for (int i = 0; i < laneCount(profile); ++i)
        if (profile.lanes[i].height <= 0 && t > profile.edge(i, at.s) && t < profile.edge(i + 1, at.s)) return Stand::OnLanes;
    return Stand::Beside;
}

template <class Geo>
bool isNear(const Geo& geo, const glm::vec3& foot, float reach) {
    const glm::vec2 p = inPlan(foot);
    return p == glm::clamp(p, inPlan(geo.boundsMin) - reach, inPlan(geo.boundsMax) + reach);
}

const NodeGeo* junctionAt(const Editor& editor, uint32_t node) {
    const auto junction = editor.geoCache.nodes.find(node);
    return junction == editor.geoCache.nodes.end() ? nullptr : &junction->second;
}

// What somebody planted in the middle of a roundabout stays.
bool onIsland(const Editor& editor, uint32_t node, const glm::vec3& foot) {
    const Node* middle = editor.network.node(node);
    const NodeGeo* junction = junctionAt(editor, node);
    return middle && junction && glm::distance(inPlan(middle->pos), inPlan(foot)) < junction->islandRadius;
}

// Not on the sidewalks round a junction.
bool onPavement(const MeshData& mesh, const glm::vec3& foot) {
    const auto side = [&](uint32_t a, uint32_t b) {
        return cross(inPlan(mesh.surfVerts[b].pos - mesh.surfVerts[a].pos), inPlan(foot - mesh.surfVerts[a].pos));
    };
    for (size_t i = 0; i + 2 < mesh.surfIndices.size(); i += 3) {
        const uint32_t a = mesh.surfIndices[i], b = mesh.surfIndices[i + 1], c = mesh.surfIndices[i + 2];
        const SurfVtx& first = mesh.surfVerts[a];
        if (first.material != kMaterialPaved || first.normal.y < 0.5f || !isLevelWith(first.pos.y, foot)) continue;
        const float u = side(a, b), v = side(b, c), w = side(c, a);
        if ((u >= 0 && v >= 0 && w >= 0) || (u <= 0 && v <= 0 && w <= 0)) return true;
    }
    return false;
}

// How it stands to the map's present surfaces.
Stand standNow(const Editor& editor, const std::vector<uint32_t>& nodes, const std::vector<uint32_t>& roads,
               const glm::vec3& foot) {
    Stand worst = Stand::Clear;
    for (const uint32_t node : nodes) {
        const NodeGeo* junction = junctionAt(editor, node);
        if (!junction || !isNear(*junction, foot, 0)) continue;
        if (onIsland(editor, node, foot)) return Stand::Clear;
        if (onPavement(junction->mesh, foot)) worst = Stand::OnLanes;
    }
    for (const uint32_t id : roads) {
        const Road* road = editor.network.road(id);
        const RoadGeo* geo = editor.geoCache.road(id);
        if (geo && isNear(*geo, foot, clearWidth(*road) + kCorners)) worst = std::max(worst, standOn(*road, geo->curve, foot));
    }
    return worst;
}

// The roads at some nodes of the map before an edit, of which no surfaces are left.
class OldRoads {
public:
    OldRoads(const Network& map, const std::vector<uint32_t>& nodes) {
        const Network::IndexScope index(map);
        for (const Road& road : map.roads)
            if (std::ranges::binary_search(nodes, road.a) || std::ranges::binary_search(nodes, road.b))
                roads_.emplace_back(&road, map.roadCurve(road));
        for (const uint32_t id : nodes)
            if (const Node* node = map.node(id); node && node->control == JunctionControl::Roundabout) rings_.push_back(node);
    }

    Stand standOf(const glm::vec3& foot) const {
        for (const Node* ring : rings_)
            if (glm::distance(inPlan(ring->pos), inPlan(foot)) < ring->islandRadius) return Stand::Clear;
        Stand worst = Stand::Clear;
        for (const auto& [road, curve] : roads_) worst = std::max(worst, standOn(*road, curve, foot));
        return worst;
    }

private:
    std::vector<std::pair<const Road*, Curve>> roads_;
    std::vector<const Node*> rings_;
};

template <class InWay>
void fell(Editor& editor, const InWay& inWay) {
    const auto isFelled = [&](const Prop& prop) { return inWay(prop) && isFoliage(prop.model); };
    if (std::erase_if(editor.network.props, isFelled) == 0) return;
    editor.validateSelection();
    editor.geoCache.decalsDirty = true;  // counts as a new revision
}

}  // namespace

void clearFoliage(Editor& editor, const std::vector<uint32_t>& roads) {
    fell(editor, [&](const Prop& prop) {
        return std::ranges::any_of(roads, [&](uint32_t id) {
            const Road* road = editor.network.road(id);
            const RoadGeo* geo = editor.geoCache.road(id);
            if (!road || !geo || !isNear(*geo, prop.pos, clearWidth(*road) + kCorners)) return false;
            const NodeGeo *a = junctionAt(editor, road->a), *b = junctionAt(editor, road->b);
            if (onIsland(editor, road->a, prop.pos) || onIsland(editor, road->b, prop.pos)) return false;
            const bool covered = (a && a->covers(prop.pos)) || (b && b->covers(prop.pos));
            return standOn(*road, geo->curve, prop.pos, covered) != Stand::Clear;
        });
    });
}

void clearFoliageAfter(Editor& editor, const Network& before, const std::vector<uint32_t>& nodes) {
    if (editor.network.props.empty()) return;
    std::vector<uint32_t> roads;
    for (const uint32_t node : nodes)
        for (const uint32_t road : editor.network.roadsAt(node)) roads.push_back(road);
    tidy(roads);
    const OldRoads old(before, nodes);
    fell(editor, [&](const Prop& prop) {
        const Stand now = standNow(editor, nodes, roads, prop.pos);
        return now > Stand::Clear && now > old.standOf(prop.pos);
    });
}
