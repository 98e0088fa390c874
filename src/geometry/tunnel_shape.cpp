#include "geometry/tunnel_shape.h"

#include <algorithm>
#include <cmath>
#include <glm/geometric.hpp>

#include "geometry/stations.h"
#include "model/plane.h"

namespace {

constexpr float kShortestTunnel = 0.5f;  // m
constexpr float kAxisStep = 2;           // m

// Whether another tunnel reaches this node, across which a tunnel on `road` would leave.
bool goesOnAcross(const Network& map, const RoadItemIndex& items, const Road& road, uint32_t node, const GeoCache* built) {
    const auto lengthOf = [&](const Road& next) {
        const RoadGeo* geo = built ? built->road(next.id) : nullptr;
        return geo ? geo->curve.length : map.roadCurve(next).length;
    };
    for (const uint32_t id : map.roadsAt(node)) {
        if (!continuesAt(road, id)) continue;
        const Road& next = *map.road(id);
        for (const Tunnel* other : items.on(id).tunnels) {
            if (next.a == node && std::min(other->s0, other->s1) < kTunnelReachesNode) return true;
            if (next.b == node && std::max(other->s0, other->s1) > lengthOf(next) - kTunnelReachesNode) return true;
        }
    }
    return false;
}

// Segments reach into each other, or the outer side of a bend would have gaps. In parts of their length.
constexpr float kOverlap = 0.5f;

bool insideSegment(const TunnelShape& shape, size_t i, const glm::vec3& p, float radius, float belowAxis) {
    const glm::vec3 &a = shape.axis[i], &b = shape.axis[i + 1];
    const float dx = b.x - a.x, dz = b.z - a.z, squared = dx * dx + dz * dz;
    constexpr float kSurely = kOverlap + 0.01f;
    const float along = (p.x - a.x) * dx + (p.z - a.z) * dz;
    // Nearly all segments are ruled out here, without a division.
    if (squared < 1e-8f || along < -kSurely * squared || along > (1 + kSurely) * squared) return false;
    const float u = along / squared;
    const bool first = i == 0, last = i + 2 == shape.axis.size();
    if (u < (first ? 0 : -kOverlap) || u > (last ? 1 : 1 + kOverlap)) return false;
    const glm::vec3 offset = p - glm::mix(a, b, u);
    if (offset.y * offset.y >= radius * radius) return false;
    const glm::vec3 side = glm::normalize(glm::mix(shape.side[i], shape.side[i + 1], u));
    const float lateral = glm::dot(side, offset);
    return offset.y - lateral * side.y > -belowAxis && lateral * lateral + offset.y * offset.y < radius * radius;
}

// Whether a segment may hold points that lie as near to a place. May err towards "yes".
bool mayHold(const TunnelShape& shape, size_t i, const glm::vec3& centre, float reach, float radius) {
    const glm::vec3 &a = shape.axis[i], &b = shape.axis[i + 1];
    const glm::vec2 step = inPlan(b) - inPlan(a);
    const float length = glm::length(step), along = glm::dot(inPlan(centre) - inPlan(a), step);
    const float spare = (kOverlap * length + reach + 0.1f) * length;
    if (along < -spare || along > length * length + spare) return false;
    constexpr float kMostTilt = 0.2f;  // of a banked road, m per m
    const float rise = std::abs(b.y - a.y) + kMostTilt * radius, low = std::min(a.y, b.y) - rise,
                high = std::max(a.y, b.y) + rise;
    return centre.y + reach > low - kBelowAxis && centre.y - reach < high + radius;
}

// Calls `visit` for the segments of an axis that come as near to a point, until one returns true. From far away none can before
// the axis has come near: whole cities of tunnels are asked here.
template <class Visit>
bool eachSegmentNear(const TunnelShape& shape, const glm::vec3& p, float distance, const Visit& visit) {
    constexpr float kLongestStep = 2 * kAxisStep;  // between points of an axis, on the outer side of a bend
    const float near = distance + 2 * kLongestStep, far = near + kLongestStep;
    for (size_t i = 0; i + 1 < shape.axis.size();) {
        const glm::vec2 away = inPlan(p) - inPlan(shape.axis[i]);
        const float squared = glm::dot(away, away);
        if (squared > far * far)
            i += static_cast<size_t>(std::clamp((std::sqrt(squared) - near) / kLongestStep, 1.f, 1e6f));
        else if (visit(i++))
            return true;
    }
    return false;
}

bool inBox(const TunnelShape& shape, const glm::vec3& p, float margin) {
    return !(p.x < shape.boxMin.x - margin || p.z < shape.boxMin.y - margin || p.x > shape.boxMax.x + margin ||
             p.z > shape.boxMax.y + margin);
}

}  // namespace

// A second tunnel on the same road overlaps the first, it does not go on from it, unless the road is a ring.
bool continuesAt(const Road& road, uint32_t next) { return next != road.id || road.a == road.b; }

bool TunnelShape::operator==(const TunnelShape& other) const {
    return tunnel == other.tunnel && std::abs(radius - other.radius) < 1e-4f &&
           std::equal(axis.begin(), axis.end(), other.axis.begin(), other.axis.end(),
                      [](const glm::vec3& a, const glm::vec3& b) { return glm::distance(a, b) < 0.001f; });
}

std::optional<TunnelSpan> tunnelSpan(const Network& map, const RoadItemIndex& items, const Tunnel& tunnel, float length,
                                     const GeoCache* built) {
    TunnelSpan span;
    span.s0 = std::clamp(std::min(tunnel.s0, tunnel.s1), 0.f, length);
    span.s1 = std::clamp(std::max(tunnel.s0, tunnel.s1), 0.f, length);
    const Road* road = map.road(tunnel.road);
    if (!road || !(span.s1 - span.s0 >= kShortestTunnel)) return std::nullopt;

    span.startOpen = span.s0 < kTunnelReachesNode && goesOnAcross(map, items, *road, road->a, built);
    span.endOpen = span.s1 > length - kTunnelReachesNode && goesOnAcross(map, items, *road, road->b, built);
    if (span.startOpen) span.s0 = 0;
    if (span.endOpen) span.s1 = length;
    return span;
}

TunnelShape tunnelShapeOf(const Network& map, const Tunnel& tunnel, const Road& road, const Curve& curve, float s0, float s1) {
    TunnelShape shape;
    shape.tunnel = tunnel.id;
    shape.radius = map.tunnelDiameter(tunnel) / 2;
    shape.boxMin = glm::vec2(1e9f);
    shape.boxMax = glm::vec2(-1e9f);

    std::vector<float> stations = stationsEvery(kAxisStep, s0, s1);
    stations.push_back(s1);
    for (const float s : stations) {
        const CurveSample at = curve.at(s);
        const int lanes = static_cast<int>(road.profile.lanes.size());
        const float middle = lanes > 0 ? (road.profile.edge(0, s) + road.profile.edge(lanes, s)) / 2 : 0;
        const glm::vec3 centre = at.pos + middle * at.side - kTunnelAxisDepth * kUp;
        shape.axis.push_back(centre);
        shape.side.push_back(at.side);
        shape.boxMin = glm::min(shape.boxMin, glm::vec2(centre.x, centre.z) - shape.radius - 1.f);
        shape.boxMax = glm::max(shape.boxMax, glm::vec2(centre.x, centre.z) + shape.radius + 1.f);
    }
    return shape;
}

TubeNear::TubeNear(const TunnelShape& shape, const glm::vec3& centre, float reach) : shape_(&shape) {
    constexpr float kMostMargin = 1;  // m
    const float radius = shape.radius + kTubeMargin + kMostMargin;
    eachSegmentNear(shape, centre, reach + 2 * radius, [&](size_t i) {
        if (!mayHold(shape, i, centre, reach, radius)) return false;
        if (end_ == 0) first_ = i;
        end_ = i + 1;
        return false;
    });
}

bool TubeNear::holds(const glm::vec3& p, float margin, float belowAxis) const {
    if (end_ == 0 || !inBox(*shape_, p, margin)) return false;
    const float radius = shape_->radius + kTubeMargin + margin;
    for (size_t i = first_; i < end_; ++i)
        if (insideSegment(*shape_, i, p, radius, belowAxis)) return true;
    return false;
}

bool insideTube(const TunnelShape& shape, const glm::vec3& p, float margin, float belowAxis) {
    if (!inBox(shape, p, margin)) return false;
    const float radius = shape.radius + kTubeMargin + margin;
    return eachSegmentNear(shape, p, 2 * radius, [&](size_t i) { return insideSegment(shape, i, p, radius, belowAxis); });
}

bool insideTunnel(const std::vector<TunnelShape>& shapes, const glm::vec3& p) {
    return std::any_of(shapes.begin(), shapes.end(), [&](const TunnelShape& shape) { return insideTube(shape, p, 0); });
}

bool touch(const TunnelShape& shape, const glm::vec2& min, const glm::vec2& max) {
    return touch({shape.boxMin, shape.boxMax}, {min, max});
}

float reachRound(const glm::vec3& leaving, const glm::vec3& entering, float radius) {
    constexpr float kSharpest = 0.5f;  // cosine; sharper bends are crossings, which close themselves
    const float cosine = glm::dot(leaving, entering);
    return cosine < kSharpest ? 0 : radius * std::sqrt((1 - std::min(cosine, 1.f)) / (1 + cosine));
}
