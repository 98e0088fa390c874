#include "geometry/road_bodies.h"

#include <utility>

#include "geometry/road_mesh.h"

namespace {

constexpr float kRaised = 0.15f;    // m, of sidewalks and islands above the carriageway of their junction
constexpr float kStandsHigh = 1;    // m below the slab, from where on piers carry a road
constexpr float kLongestPiece = 4;  // m: how a road lies can change that soon

// The road's own samples, and more between them.
std::vector<RoadSection> sectionsOf(const RoadBuild& build) {
    std::vector<RoadSection> sections;
    float lowest = 0;  // of its lanes, above the line
    for (const Lane& lane : build.road.profile.lanes) lowest = std::min(lowest, lane.height);
    for (size_t k = 0; k < build.samples.size(); ++k) {
        const CurveSample& sample = build.samples[k];
        const float level = std::max(glm::length(inPlan(sample.side)), 0.1f);
        const RoadSection section{
            inPlan(sample.pos), inPlan(sample.side) / level, build.edges.front()[k] * level, build.edges.back()[k] * level,
            sample.s,           sample.pos.y + lowest,       sample.side.y / level,          Lie::OnGround};
        if (k > 0) {
            constexpr float kMost = 5000;  // a damaged map has roads of any length
            const RoadSection last = sections.back();
            const int pieces = int(std::fmin(kMost, std::ceil((sample.s - build.samples[k - 1].s) / kLongestPiece)));
            for (int i = 1; i < pieces; ++i) sections.push_back(between(last, section, float(i) / float(pieces)));
        }
        sections.push_back(section);
    }
    return sections;
}

}  // namespace

RoadSection between(const RoadSection& a, const RoadSection& b, float t) {
    return {
        glm::mix(a.middle, b.middle, t), glm::mix(a.right, b.right, t),   glm::mix(a.from, b.from, t),   glm::mix(a.to, b.to, t),
        glm::mix(a.s, b.s, t),           glm::mix(a.height, b.height, t), glm::mix(a.slope, b.slope, t), a.lie};
}

glm::vec3 nearestOn(const std::array<glm::vec3, 3>& triangle, const glm::vec2& p) {
    const glm::vec2 a = inPlan(triangle[0]), ab = inPlan(triangle[1]) - a, ac = inPlan(triangle[2]) - a, ap = p - a;
    const float area = ab.x * ac.y - ab.y * ac.x;
    const float u = (ap.x * ac.y - ap.y * ac.x) / area, v = (ab.x * ap.y - ab.y * ap.x) / area;
    if (u >= 0 && v >= 0 && u + v <= 1)
        return {p.x, triangle[0].y + u * (triangle[1].y - triangle[0].y) + v * (triangle[2].y - triangle[0].y), p.y};
    glm::vec3 nearest{0};
    float least = INFINITY;
    for (int i = 0; i < 3; ++i) {
        const glm::vec3 &from = triangle[i], &to = triangle[(i + 1) % 3];
        const SegmentPoint at = nearestOnSegment(inPlan(from), inPlan(to), p);
        if (at.distance < least) nearest = glm::mix(from, to, at.t);
        least = std::min(least, at.distance);
    }
    return nearest;
}

RoadBodies::RoadBodies(const Network& map, const GeoCache& built, const GroundLimits& limits)
    : map_(map), built_(built), limits_(limits), items_(map) {}

bool RoadBodies::isBuried(const RoadGeo& geo, uint32_t road, float s) const {
    for (const Tunnel* tunnel : items_.on(road).tunnels)
        if (s > std::min(tunnel->s0, tunnel->s1) && s < std::max(tunnel->s0, tunnel->s1)) return true;
    const auto cuttings = std::ranges::equal_range(built_.cuttings, road, {}, &Cutting::road);
    return std::ranges::any_of(cuttings, [&](const Cutting& cutting) {
        constexpr float kEnd = 0.1f;  // m
        return !cutting.rows.empty() && s > cutting.rows.front().s - kEnd && s < cutting.rows.back().s + kEnd &&
               s >= geo.trimStart - kEnd;
    });
}

// Under a hill where tunnels lead on through it, or in a cutting.
bool RoadBodies::isBuriedNode(uint32_t id) const {
    int buried = 0, open = 0;
    for (const uint32_t each : map_.roadsAt(id)) {
        const RoadGeo* geo = built_.road(each);
        const Road* road = map_.road(each);
        if (!geo || !road) continue;
        const float s = road->a == id ? geo->trimStart : geo->curve.length - geo->trimEnd;
        ++(isBuried(*geo, each, s) ? buried : open);
    }
    return buried > 1 || (buried == 1 && open == 0);
}

Lie RoadBodies::lieOf(const glm::vec3& p, bool onPiers) const {
    const float air = p.y - map_.terrain.heightAt(p.x, p.z);
    if (-air > limits_.deepestCut) return Lie::Buried;
    return air > limits_.highestFill || (onPiers && air > kSlabDepth + kStandsHigh) ? Lie::High : Lie::OnGround;
}

RoadBody RoadBodies::road(uint32_t id) const {
    const Road* road = map_.road(id);
    const RoadGeo* geo = built_.road(id);
    if (!road || !geo || road->profile.lanes.empty() || geo->curve.samples.size() < 2) return {};
    MeshData none;
    RoadBuild build{built_, map_, *road, items_, geo->curve, geo->kindStart, geo->kindEnd, none};
    build.lanes = int(road->profile.lanes.size());
    build.s0 = geo->trimStart;
    build.s1 = geo->curve.length - geo->trimEnd;
    if (!(build.s1 - build.s0 >= 0.05f)) return {};
    sampleRoad(build, *geo);

    RoadBody body{sectionsOf(build), {}};
    const bool onPiers = !items_.on(id).piers.empty();
    for (RoadSection& at : body.sections)
        at.lie = isBuried(*geo, id, at.s) ? Lie::Buried : lieOf({at.middle.x, at.height, at.middle.y}, onPiers);
    return body;
}

RoadBody RoadBodies::node(uint32_t id) const {
    const auto geo = built_.nodes.find(id);
    if (geo == built_.nodes.end()) return {};
    const std::vector<uint32_t> roads = map_.roadsAt(id);
    const bool buried = isBuriedNode(id),
               onPiers = std::ranges::any_of(roads, [&](uint32_t road) { return !items_.on(road).piers.empty(); });
    const MeshData& mesh = geo->second.mesh;
    RoadBody body;
    for (size_t i = 0; i + 2 < mesh.surfIndices.size(); i += 3) {
        constexpr float kSteepest = 0.5f;  // of a surface's normal
        const SurfVtx* corners[3];
        for (int k = 0; k < 3; ++k) corners[k] = &mesh.surfVerts[mesh.surfIndices[i + k]];
        if (corners[0]->normal.y < kSteepest) continue;
        const float raised = int(corners[0]->material) == kMaterialPaved ? 0 : kRaised;
        std::array<glm::vec3, 3> triangle;
        for (int k = 0; k < 3; ++k) triangle[k] = corners[k]->pos - raised * kUp;
        const glm::vec3 middle = (triangle[0] + triangle[1] + triangle[2]) / 3.f;
        body.triangles.push_back({triangle, buried ? Lie::Buried : lieOf(middle, onPiers)});
    }
    return body;
}
