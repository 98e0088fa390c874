// The slab between the road ends at a node: carriageway, verges round its corners, sides and underside.

#include <algorithm>
#include <cmath>
#include <glm/common.hpp>
#include <glm/geometric.hpp>

#include "geometry/junction_mesh.h"
#include "model/catalog.h"

namespace {

constexpr float kNoVerge = 0.01f;  // m, narrower strips are none
constexpr int kBendSegments = 12;

glm::vec2 plan(const glm::vec3& v) { return {v.x, v.z}; }

// From a point of one road end to a point of the next, bent where their edges would meet in front of both.
std::vector<glm::vec3> bend(const glm::vec3& a, const glm::vec3& dirA, const glm::vec3& b, const glm::vec3& dirB) {
    const glm::vec2 di = glm::normalize(plan(dirA)), dj = glm::normalize(plan(dirB)), apart = plan(a) - plan(b);
    std::vector<glm::vec3> line;
    const float cross = di.y * dj.x - di.x * dj.y;
    if (std::abs(cross) >= 0.001f) {
        const float alongA = (dj.x * apart.y - dj.y * apart.x) / cross, alongB = (di.x * apart.y - di.y * apart.x) / cross;
        const float farthest = 4 * glm::length(apart);
        if (alongA > 0.01f && alongB > 0.01f && alongA < farthest && alongB < farthest) {
            const glm::vec2 corner = plan(a) - alongA * di;
            quadBezier(a, {corner.x, (a.y + b.y) / 2, corner.y}, b, kBendSegments, line);
            return line;
        }
    }
    return {a, b};
}

std::vector<JunctionCorner> plainCorners(const std::vector<JunctionEnd>& ends) {
    std::vector<JunctionCorner> corners;
    for (size_t k = 0; k < ends.size(); ++k) {
        const JunctionEnd &i = ends[k], &j = ends[(k + 1) % ends.size()];
        corners.push_back({bend(i.cwRightPt, i.frame.dir, j.cwLeftPt, j.frame.dir),
                           bend(i.rightPt, i.frame.dir, j.leftPt, j.frame.dir), kBendSegments});
    }
    return corners;
}

// The line cut into m pieces, equal by the count of its points.
std::vector<glm::vec3> resampled(const std::vector<glm::vec3>& line, int m) {
    std::vector<glm::vec3> points;
    const int last = static_cast<int>(line.size()) - 1;
    for (int k = 0; k <= m; ++k) {
        const float u = static_cast<float>(k) / m * last;
        const int i = std::min(static_cast<int>(u), last - 1);
        points.push_back(k == m ? line.back() : glm::mix(line[i], line[i + 1], u - i));
    }
    return points;
}

// Level, across the line at its point k, on the node's side or away from it.
glm::vec3 acrossLine(const std::vector<glm::vec3>& line, int k, const glm::vec3& node, bool towardsNode) {
    const int last = static_cast<int>(line.size()) - 1;
    const glm::vec3 along = line[std::min(k + 1, last)] - line[std::max(k - 1, 0)];
    const glm::vec3 normal = glm::normalize(glm::vec3(-along.z + 1e-6f, 1e-6f, along.x + 1e-6f));
    return (glm::dot(normal, node - line[k]) >= 0) == towardsNode ? normal : -normal;
}

struct CornerStrip {
    std::vector<glm::vec3> kerb, outer;
    std::vector<float> height;  // of the verge between them
};

CornerStrip stripOf(const JunctionCorner& corner, const JunctionEnd& i, const JunctionEnd& j, bool verge) {
    const int m = corner.strips;
    CornerStrip strip{resampled(corner.kerb, m), resampled(corner.outer, m), {}};
    const float riseA = strip.outer.front().y - strip.kerb.front().y, riseB = strip.outer.back().y - strip.kerb.back().y;
    for (int k = 0; k <= m; ++k) {
        const float t = static_cast<float>(k) / m;
        strip.height.push_back(verge ? glm::mix(i.vergeRight.height, j.vergeLeft.height, t) : 0);
        strip.outer[k].y = strip.kerb[k].y + glm::mix(riseA, riseB, t);
    }
    return strip;
}

void buildVerge(const CornerStrip& strip, const Verge& look, const Node& node, MeshData& mesh) {
    const int points = static_cast<int>(strip.kerb.size());
    const uint32_t top = static_cast<uint32_t>(mesh.surfVerts.size());
    for (int k = 0; k < points; ++k) {
        addV(mesh, strip.kerb[k] + kUp * strip.height[k], kUp, look.tint, look.material);
        addV(mesh, strip.outer[k] + kUp * strip.height[k], kUp, look.tint, look.material);
    }
    joinStrip(mesh, top, points - 1);

    const uint32_t face = static_cast<uint32_t>(mesh.surfVerts.size());
    for (int k = 0; k < points; ++k) {
        const glm::vec3 normal = acrossLine(strip.kerb, k, node.pos, true);
        addV(mesh, strip.kerb[k], normal, kCurbTint, kMaterialConcrete);
        addV(mesh, strip.kerb[k] + kUp * strip.height[k], normal, kCurbTint, kMaterialConcrete);
    }
    joinStrip(mesh, face, points - 1);
}

void buildSkirt(const CornerStrip& strip, const Node& node, MeshData& mesh) {
    const int points = static_cast<int>(strip.outer.size());
    const uint32_t first = static_cast<uint32_t>(mesh.surfVerts.size());
    for (int k = 0; k < points; ++k) {
        const glm::vec3 normal = acrossLine(strip.outer, k, node.pos, false);
        addV(mesh, strip.outer[k] + kUp * strip.height[k], normal, kSideTint, kMaterialConcrete);
        addV(mesh, strip.outer[k] - kUp * kSlabDepth, normal, kSideTint, kMaterialConcrete);
    }
    joinStrip(mesh, first, points - 1);
}

void buildCorner(const JunctionCorner& corner, const JunctionEnd& i, const JunctionEnd& j, const Node& node, MeshData& mesh) {
    const bool vergeI = i.right - i.cwRight > kNoVerge, vergeJ = j.cwLeft - j.left > kNoVerge;
    const CornerStrip strip = stripOf(corner, i, j, vergeI || vergeJ);
    if (vergeI || vergeJ) buildVerge(strip, vergeI ? i.vergeRight : j.vergeLeft, node, mesh);
    buildSkirt(strip, node, mesh);
}

struct Outlines {
    std::vector<glm::vec3> carriageway, slab;
};

Outlines outlinesOf(const std::vector<JunctionEnd>& ends, const std::vector<JunctionCorner>& corners) {
    Outlines outlines;
    for (size_t k = 0; k < ends.size(); ++k) {
        // A corner's last point is the next end's first.
        outlines.carriageway.push_back(ends[k].cwLeftPt);
        outlines.carriageway.insert(outlines.carriageway.end(), corners[k].kerb.begin(), corners[k].kerb.end() - 1);
        outlines.slab.push_back(ends[k].leftPt);
        outlines.slab.insert(outlines.slab.end(), corners[k].outer.begin(), corners[k].outer.end() - 1);
    }
    return outlines;
}

glm::vec3 centreOf(const Node& node, const std::vector<glm::vec3>& outline) {
    float sum = 0;
    for (const glm::vec3& point : outline) sum += point.y;
    return {node.pos.x, sum / outline.size(), node.pos.z};
}

void buildUnderside(const Node& node, std::vector<glm::vec3> outline, MeshData& mesh) {
    for (glm::vec3& point : outline) point.y -= kSlabDepth;
    addFan(mesh, centreOf(node, outline), outline, -kUp, kUnderTint, kMaterialConcrete);
}

// Where a road on piers meets the node, the node stands on a column of its own.
void buildColumn(const Network& map, const RoadItemIndex& items, const Node& node, const std::vector<JunctionEnd>& ends,
                 MeshData& mesh) {
    constexpr float kLowest = 0.8f, kHalf = 0.9f, kFooting = 0.3f;  // m
    const bool onPiers =
        std::any_of(ends.begin(), ends.end(), [&](const JunctionEnd& end) { return !items.on(end.road->id).piers.empty(); });
    const float ground = map.terrain.heightAt(node.pos.x, node.pos.z), underside = node.pos.y - kSlabDepth;
    if (onPiers && underside - ground > kLowest)
        box(mesh, node.pos, {1, 0, 0}, {0, 0, 1}, kHalf, kHalf, ground - kFooting, underside, kSideTint, kMaterialConcrete);
}

// One for the traffic of each road, at the right-hand kerb behind its stop line.
void placeSignalHeads(const std::vector<JunctionEnd>& ends, MeshData& mesh) {
    constexpr float kBeyondTrim = 0.8f, kInside = 0.6f;  // m
    const int model = catalogIndex("traffic-light");
    const float scale = catalogScale("traffic-light");
    for (const JunctionEnd& end : ends) {
        const CurveSample frame = frameAt(end, end.trim + kBeyondTrim);
        const float lateral = end.left + kInside;
        const glm::vec3 foot = frame.pos + frame.side * lateral + kUp * end.section.heightAt(0, lateral);
        const glm::vec3 facing = glm::normalize(glm::vec3(-frame.dir.x, 0, -frame.dir.z)), right(-facing.z, 0, facing.x);
        mesh.instances.push_back({model, glm::mat4(glm::vec4(scale * facing, 0), glm::vec4(0, scale, 0, 0),
                                                   glm::vec4(scale * right, 0), glm::vec4(foot, 1))});
    }
}

}  // namespace

void quadBezier(const glm::vec3& p0, const glm::vec3& p1, const glm::vec3& p2, int n, std::vector<glm::vec3>& out) {
    for (int i = 0; i <= n; ++i) {
        const float t = n > 0 ? static_cast<float>(i) / n : 0, u = 1 - t;
        out.push_back(u * u * p0 + 2 * u * t * p1 + t * t * p2);
    }
}

void joinStrip(MeshData& mesh, uint32_t first, int quads) {
    for (int k = 0; k < quads; ++k, first += 2)
        for (const uint32_t corner : {0u, 1u, 3u, 0u, 3u, 2u}) mesh.surfIndices.push_back(first + corner);
}

void addFan(MeshData& mesh, const glm::vec3& centre, const std::vector<glm::vec3>& rim, const glm::vec3& normal,
            const glm::vec3& tint, int material) {
    const uint32_t middle = addV(mesh, centre, normal, tint, material), count = static_cast<uint32_t>(rim.size());
    for (const glm::vec3& point : rim) addV(mesh, point, normal, tint, material);
    for (uint32_t k = 0; k < count; ++k)
        for (const uint32_t corner : {middle, middle + 1 + k, middle + 1 + (k + 1) % count}) mesh.surfIndices.push_back(corner);
}

void buildJunctionSurface(const Network& map, const RoadItemIndex& items, const Node& node, const std::vector<JunctionEnd>& ends,
                          const RingSize& ring, NodeGeo& geo) {
    const bool roundabout = ring.radius > 0;
    const std::vector<JunctionCorner> corners = roundabout ? roundaboutCorners(node, ends, ring.radius) : plainCorners(ends);
    Outlines outlines = outlinesOf(ends, corners);

    for (size_t k = 0; k < ends.size(); ++k) buildCorner(corners[k], ends[k], ends[(k + 1) % ends.size()], node, geo.mesh);
    if (!roundabout)
        addFan(geo.mesh, centreOf(node, outlines.carriageway), outlines.carriageway, kUp, glm::vec3(1), kMaterialPaved);
    buildUnderside(node, outlines.slab, geo.mesh);
    if (roundabout) {
        buildRing(node, ends, ring, geo.mesh);
        buildIsland(node, ring, geo.mesh);
    }
    geo.outline = std::move(outlines.slab);
    buildColumn(map, items, node, ends, geo.mesh);
    if (node.control == JunctionControl::Signals && ends.size() >= 3) placeSignalHeads(ends, geo.mesh);
}
