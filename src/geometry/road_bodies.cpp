#include "geometry/road_bodies.h"

#include <utility>

#include "geometry/cuttings.h"
#include "geometry/road_mesh.h"
#include "model/plane.h"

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
    if (const auto height = heightIn(triangle, p)) return {p.x, *height, p.y};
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

RoadBodies::RoadBodies(const Network& map, const GeoCache& built, const std::vector<Cutting>& cuttings,
                       const GroundLimits& limits)
    : map_(map), built_(built), cuttings_(cuttings), limits_(limits), noItems_(map, {}) {
    for (const Tunnel& tunnel : map.tunnels) tunnels_[tunnel.road].push_back(std::minmax(tunnel.s0, tunnel.s1));
    // A slope carries the road up to the bridge.
    constexpr float kBeyond = 1.5f * kUsualPierSpacing;
    for (const Pier& pier : map.piers) {
        auto& [from, to] = onPiers_.try_emplace(pier.road, INFINITY, -INFINITY).first->second;
        from = std::min(from, pier.s - kBeyond);
        to = std::max(to, pier.s + kBeyond);
    }
}

// Where the surface of the road's junction begins.
float RoadBodies::mouth(uint32_t road, uint32_t node) const {
    const RoadGeo& geo = *built_.road(road);
    return map_.road(road)->a == node ? geo.trimStart : geo.curve.length - geo.trimEnd;
}

bool RoadBodies::onPiers(uint32_t road, float s) const {
    const auto piers = onPiers_.find(road);
    return piers != onPiers_.end() && s > piers->second.first && s < piers->second.second;
}

bool RoadBodies::inTunnel(uint32_t road, float s) const {
    const auto tunnels = tunnels_.find(road);
    return tunnels != tunnels_.end() &&
           std::ranges::any_of(tunnels->second, [&](const auto& tunnel) { return s > tunnel.first && s < tunnel.second; });
}

bool RoadBodies::inCutting(uint32_t road, float s) const {
    return std::ranges::any_of(std::ranges::equal_range(cuttings_, road, {}, &Cutting::road), [&](const Cutting& cutting) {
        return !cutting.rows.empty() && s > cutting.rows.front().s && s < cutting.rows.back().s;
    });
}

// Of a junction where tunnels lead on through it, or in a cutting.
std::optional<Lie> RoadBodies::lieBelowGround(const Node& node, const std::vector<uint32_t>& roads) const {
    int tunnels = 0;
    for (const uint32_t road : roads)
        if (built_.road(road)) tunnels += inTunnel(road, mouth(road, node.id));
    if (tunnels > 1) return Lie::Buried;
    const auto isSunken = [&](uint32_t road) {
        return std::ranges::any_of(std::ranges::equal_range(cuttings_, road, {}, &Cutting::road), [&](const Cutting& cutting) {
            return cutting.rows.empty() && insideCutting(cutting, inPlan(node.pos));
        });
    };
    return std::ranges::any_of(roads, isSunken) ? std::optional(Lie::Sunken) : std::nullopt;
}

// So that each piece of road lies in one way.
void RoadBodies::divideAtMouths(uint32_t road, std::vector<RoadSection>& sections) const {
    std::vector<float> stations;
    if (const auto tunnels = tunnels_.find(road); tunnels != tunnels_.end())
        for (const auto& [from, to] : tunnels->second) stations.insert(stations.end(), {from, to});
    for (const Cutting& cutting : std::ranges::equal_range(cuttings_, road, {}, &Cutting::road))
        if (!cutting.rows.empty()) stations.insert(stations.end(), {cutting.rows.front().s, cutting.rows.back().s});
    for (const float s : stations) {
        const auto next = std::ranges::upper_bound(sections, s, {}, &RoadSection::s);
        if (next == sections.begin() || next == sections.end() || next[-1].s == s) continue;
        sections.insert(next, between(next[-1], *next, (s - next[-1].s) / (next->s - next[-1].s)));
    }
}

Lie RoadBodies::lieOf(const glm::vec3& p, bool onPiers) const {
    const float air = p.y - map_.terrain.heightAt(p.x, p.z);
    if (-air > limits_.deepestCut) return Lie::Buried;
    return air > limits_.highestFill || (onPiers && air > kSlabDepth + kStandsHigh) ? Lie::High : Lie::OnGround;
}

// A high ridge that is too narrow for a tunnel would stand across the road like a wall.
void RoadBodies::digThroughRidges(uint32_t road, std::vector<RoadSection>& sections) const {
    constexpr float kShortestTunnel = 30;  // m
    const auto isBuried = [](const RoadSection& at) { return at.lie == Lie::Buried; };
    for (auto from = std::ranges::find_if(sections, isBuried); from != sections.end();) {
        const auto to = std::find_if_not(from, sections.end(), isBuried);
        const float start = from->s, end = to == sections.end() ? sections.back().s : to->s;
        const bool tunnelled = std::any_of(from, to, [&](const RoadSection& at) { return inTunnel(road, at.s + 0.01f); });
        if (end - start < kShortestTunnel && !tunnelled)
            for (auto at = from; at != to; ++at) at->lie = Lie::OnGround;
        from = std::find_if(to, sections.end(), isBuried);
    }
}

// Where a hill over the road ends, and the dam before a bridge: the ground between its samples runs down to what was dug there,
// and up to what was filled. Without some room the face would move on by a sample each time that the ground is shaped.
void RoadBodies::keepFaces(std::vector<RoadSection>& sections, const std::vector<float>& stations, Lie lie) const {
    const float room = 1.5f * map_.terrain.cell;
    for (size_t i = 0; i + 1 < sections.size(); ++i) {
        if (sections[i].lie != Lie::OnGround) continue;
        const float s = (sections[i].s + sections[i + 1].s) / 2;
        const auto next = std::ranges::lower_bound(stations, s - room);
        if (next != stations.end() && *next < s + room) sections[i].lie = lie;
    }
}

RoadBody RoadBodies::road(uint32_t id) const {
    const Road* road = map_.road(id);
    const RoadGeo* geo = built_.road(id);
    if (!road || !geo || road->profile.lanes.empty() || geo->curve.samples.size() < 2) return {};
    MeshData none;
    RoadBuild build{built_, map_, *road, noItems_, geo->curve, geo->kindStart, geo->kindEnd, none};
    build.lanes = int(road->profile.lanes.size());
    build.s0 = geo->trimStart;
    build.s1 = geo->curve.length - geo->trimEnd;
    if (!(build.s1 - build.s0 >= 0.05f)) return {};
    sampleRoad(build, *geo);

    RoadBody body{sectionsOf(build), {}};
    divideAtMouths(id, body.sections);
    std::vector<float> hidden, high;  // stations
    for (size_t i = 0; i + 1 < body.sections.size(); ++i) {
        const RoadSection middle = between(body.sections[i], body.sections[i + 1], 0.5f);
        Lie& lie = body.sections[i].lie;
        lie = inTunnel(id, middle.s)    ? Lie::Buried
              : inCutting(id, middle.s) ? Lie::Sunken
                                        : lieOf({middle.middle.x, middle.height, middle.middle.y}, onPiers(id, middle.s));
        if (lie == Lie::Buried && !inTunnel(id, middle.s)) hidden.push_back(middle.s);
        if (lie == Lie::High) high.push_back(middle.s);
    }
    keepFaces(body.sections, hidden, Lie::Buried);
    keepFaces(body.sections, high, Lie::High);
    body.sections.back().lie = body.sections[body.sections.size() - 2].lie;
    digThroughRidges(id, body.sections);
    // Beyond a dead end the ground still has to lie below its edge.
    const auto goOn = [&](const RoadSection& end, float way) {
        RoadSection beyond = end;
        beyond.middle += way * 2 * map_.terrain.cell * end.ahead();
        return beyond;
    };
    if (map_.degree(road->a) == 1) body.sections.insert(body.sections.begin(), goOn(body.sections.front(), -1));
    if (map_.degree(road->b) == 1) body.sections.push_back(goOn(body.sections.back(), 1));
    return body;
}

// Whether a road comes to the junction on the ground, or in a cut.
bool RoadBodies::meetsOpenRoad(uint32_t node) const {
    return std::ranges::any_of(map_.roadsAt(node), [&](uint32_t id) {
        const RoadBody body = road(id);
        return !body.sections.empty() &&
               (map_.road(id)->a == node ? body.sections.front() : body.sections.back()).lie == Lie::OnGround;
    });
}

RoadBody RoadBodies::node(uint32_t id) const {
    const auto geo = built_.nodes.find(id);
    if (geo == built_.nodes.end()) return {};
    const std::vector<uint32_t> roads = map_.roadsAt(id);
    const std::optional<Lie> belowGround = lieBelowGround(*map_.node(id), roads);
    const bool hangs =
        std::ranges::any_of(roads, [&](uint32_t road) { return built_.road(road) && onPiers(road, mouth(road, id)); });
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
        body.triangles.push_back({triangle, belowGround ? *belowGround : lieOf(middle, hangs)});
    }
    // No junction lies half in the air,
    const bool high = lieOf(map_.node(id)->pos, hangs) == Lie::High;
    for (SlabTriangle& triangle : body.triangles)
        if (triangle.lie == Lie::High || triangle.lie == Lie::OnGround) triangle.lie = high ? Lie::High : Lie::OnGround;
    // nor half inside a hill, nor alone.
    const auto isOpen = [](const SlabTriangle& triangle) { return triangle.lie != Lie::Buried; };
    if (std::ranges::any_of(body.triangles, isOpen) || (!belowGround && meetsOpenRoad(id)))
        for (SlabTriangle& triangle : body.triangles)
            if (!isOpen(triangle)) triangle.lie = Lie::OnGround;
    return body;
}
