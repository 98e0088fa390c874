#include "formats/scenes/markings.h"

#include <algorithm>
#include <cmath>
#include <glm/common.hpp>
#include <glm/trigonometric.hpp>

#include "formats/scenes/sorted_ids.h"
#include "geometry/geo_cache.h"
#include "model/plane.h"

namespace {

using Points = std::vector<glm::vec3>;

bool isRightOf(const glm::vec3& a, const glm::vec3& b, const glm::vec3& p) { return cross(inPlan(b - a), inPlan(p - a)) > 0; }

// Adds a point to a convex chain, which drops the points that it makes needless. The first `kept` stay.
void extendChain(Points& chain, size_t kept, const glm::vec3& p) {
    while (chain.size() > kept && !isRightOf(chain[chain.size() - 2], chain.back(), p)) chain.pop_back();
    chain.push_back(p);
}

// The convex outline in plan, at the mean height. Fewer than three points stay as they are.
Points hull(Points points) {
    if (points.size() < 3) return points;
    float height = 0;
    for (const glm::vec3& p : points) height += p.y;
    height /= float(points.size());
    std::sort(points.begin(), points.end(),
              [](const glm::vec3& a, const glm::vec3& b) { return a.x != b.x ? a.x < b.x : a.z < b.z; });

    Points chain;
    for (const glm::vec3& p : points) extendChain(chain, 1, p);
    const size_t there = chain.size();
    for (size_t i = points.size() - 1; i-- > 0;) extendChain(chain, there, points[i]);
    chain.pop_back();
    for (glm::vec3& p : chain) p.y = height;
    return chain;
}

Points paintOf(const MeshData& mesh, const MarkTag& tag) {
    Points points;
    const size_t end = std::min<size_t>(tag.end, mesh.markIndices.size());
    for (size_t i = tag.first; i < end; ++i) points.push_back(mesh.markVerts[mesh.markIndices[i]].pos);
    return points;
}

bool isLaneLine(MarkKind kind) {
    return kind == MarkKind::CentreLine || kind == MarkKind::EdgeLine || kind == MarkKind::LaneSeparator;
}

Points boundaryLine(const Curve& curve, const Profile& profile, const MarkTag& tag) {
    constexpr float kStep = 2, kLift = 0.01f;  // m
    Points line;
    for (int i = 0;; ++i) {
        const float s = i == 0 ? tag.s0 : std::min(tag.s0 + i * kStep, tag.s1);
        const CurveSample at = curve.at(s);
        const float edge = profile.edge(tag.lane, s);
        line.push_back(at.pos + at.side * edge + glm::vec3(0, profile.heightAt(s, edge - kLift) + kLift, 0));
        if (!(s < tag.s1)) return line;
    }
}

float headingOf(const Curve& curve, const MarkTag& tag) {
    const CurveSample at = curve.at((tag.s0 + tag.s1) / 2);
    const float turn = glm::radians(tag.heading);
    const glm::vec3 dir = at.dir * std::cos(turn) + at.side * std::sin(turn);
    return glm::degrees(headingFromEast(dir));
}

}  // namespace

bool isSymbol(MarkKind kind) {
    return kind == MarkKind::Arrow || kind == MarkKind::BicycleSymbol || kind == MarkKind::Text || kind >= MarkKind::Symbol;
}

void collectMarkings(const Network& map, const GeoCache& geo, const MeshData& mesh, std::vector<MarkingEntity>& out) {
    for (size_t i = 0; i < mesh.tags.size(); ++i) {
        const MarkTag& tag = mesh.tags[i];
        MarkingEntity entity;
        entity.id = int(out.size()) + 1;
        entity.tag = tag;
        entity.mesh = &mesh;
        entity.tagIndex = int(i);

        Points paint = paintOf(mesh, tag);
        for (const glm::vec3& p : paint) {
            entity.boundsMin = glm::min(entity.boundsMin, p);
            entity.boundsMax = glm::max(entity.boundsMax, p);
        }
        const Road* road = map.road(tag.road);
        const RoadGeo* built = geo.road(tag.road);
        const bool onBoundary = road && tag.lane >= 0 && tag.lane <= laneCount(road->profile);
        if (built && onBoundary && isLaneLine(entity.kind()))
            entity.line = boundaryLine(built->curve, road->profile, tag);
        else
            entity.outline = hull(std::move(paint));
        if (built && isSymbol(entity.kind())) entity.heading = headingOf(built->curve, tag);
        out.push_back(std::move(entity));
    }
}

std::vector<MarkingEntity> markingEntities(const Network& map, const GeoCache& geo) {
    std::vector<MarkingEntity> entities;
    for (const uint32_t id : sortedIds(geo.roads)) collectMarkings(map, geo, geo.roads.at(id).mesh, entities);
    for (const uint32_t id : sortedIds(geo.nodes)) collectMarkings(map, geo, geo.nodes.at(id).mesh, entities);
    collectMarkings(map, geo, geo.decals, entities);
    return entities;
}
