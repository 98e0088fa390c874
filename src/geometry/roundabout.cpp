// The ring of a roundabout, the mouths that join its approaches, and the island in its middle.

#include <algorithm>
#include <cmath>
#include <glm/geometric.hpp>
#include <glm/gtc/constants.hpp>

#include "geometry/junction_mesh.h"
#include "geometry/polygon_mesh.h"
#include "model/plane.h"

namespace {

constexpr float kTurn = glm::two_pi<float>();
constexpr float kArcStep = 1.2f;  // m of ring per segment
constexpr int kRingSegments = 128;
constexpr int kIslandSegments = 64;

// Into 0 to a full turn.
float wrap(float angle) {
    const float rest = std::fmod(angle, kTurn);
    return rest < 0 ? rest + kTurn : rest;
}

// The way from one angle on to another; nearly a full turn is a rounding error and means none.
float arcBetween(float from, float to) {
    const float arc = wrap(to - from);
    return arc > kTurn - 0.001f ? 0 : arc;
}

glm::vec3 onRing(const Node& node, float angle, float radius) {
    return node.pos + glm::vec3(radius * std::cos(angle), 0, radius * std::sin(angle));
}
glm::vec2 tangent(float angle) { return {-std::sin(angle), std::cos(angle)}; }

// Leaves `a` along one direction and arrives at `b` along the other.
void flareCurve(const glm::vec3& a, const glm::vec2& dirA, const glm::vec3& b, const glm::vec2& dirB,
                std::vector<glm::vec3>& out) {
    glm::vec3 control = (a + b) / 2.f;
    const glm::vec2 apart = inPlan(b) - inPlan(a);
    if (std::abs(cross(dirA, dirB)) >= 0.001f) {
        const glm::vec2 along = whereLinesMeet(dirA, -dirB, apart);
        const float farthest = 3 * glm::length(apart);
        if (along.x > 0.05f && along.y > 0.05f && along.x < farthest && along.y < farthest) {
            control.x = a.x + along.x * dirA.x;
            control.z = a.z + along.x * dirA.y;
        }
    }
    quadBezier(a, control, b, 10, out);
}

// Where an approach's edges touch the ring, as angles about the node.
struct Flare {
    float centre, left, right;
    float outerLeft, outerRight;  // for the edge of the slab
};

// Where a line from a point outside the ring towards it, along an approach, comes to the ring or nearest to it.
float angleAhead(const Node& node, const glm::vec3& from, const glm::vec2& inwards, float radius) {
    constexpr float kFarthest = 15;  // m
    const glm::vec2 apart = inPlan(node.pos) - inPlan(from);
    const float along = glm::dot(apart, inwards), aside2 = glm::dot(apart, apart) - along * along;
    const float distance = along - std::sqrt(std::max(radius * radius - aside2, 0.f));
    const glm::vec2 at = inPlan(from) + std::clamp(distance, 0.f, kFarthest) * inwards - inPlan(node.pos);
    return std::atan2(at.y, at.x);
}

Flare flareOf(const Node& node, const JunctionEnd& end, float radius) {
    const float length = end.tooShort ? 0 : std::clamp(0.45f * (end.cwRight - end.cwLeft), 3.f, 8.f);
    const glm::vec2 inwards = -glm::normalize(inPlan(end.frame.dir));
    const float outerLeft = end.cwLeft - end.left + radius, outerRight = end.right - end.cwRight + radius;
    return {angleAhead(node, (end.cwLeftPt + end.cwRightPt) / 2.f, inwards, radius),
            angleAhead(node, end.cwLeftPt, inwards, radius) - length / radius,
            angleAhead(node, end.cwRightPt, inwards, radius) + length / radius,
            angleAhead(node, end.leftPt, inwards, outerLeft) - length / outerLeft,
            angleAhead(node, end.rightPt, inwards, outerRight) + length / outerRight};
}

// Neighbouring flares that would overlap share the room between them.
void separate(float centreI, float& rightI, float centreJ, float& leftJ) {
    const auto ahead = [](float angle) { return angle > glm::pi<float>() ? 0 : angle; };
    const float gap = wrap(centreJ - centreI);
    const float a = ahead(wrap(rightI - centreI)), b = ahead(wrap(centreJ - leftJ));
    if (a + b >= gap - 0.02f) rightI = leftJ = centreI + gap * (a + 0.001f) / (a + b + 0.002f);
}

std::vector<Flare> flaresOf(const Node& node, const std::vector<JunctionEnd>& ends, float radius) {
    std::vector<Flare> flares;
    for (const JunctionEnd& end : ends) flares.push_back(flareOf(node, end, radius));
    for (size_t k = 0; k < ends.size(); ++k) {
        Flare &i = flares[k], &j = flares[(k + 1) % ends.size()];
        if (ends[k].meetsNext) {  // one mouth reaches into the other
            i.right = j.centre;
            j.left = i.centre;
            continue;
        }
        separate(i.centre, i.right, j.centre, j.left);
        separate(i.centre, i.outerRight, j.centre, j.outerLeft);
    }
    return flares;
}

// From one approach onto the ring, along it and out to the next. An approach that ends on the ring is left out.
std::vector<glm::vec3> ringCorner(const Node& node, const JunctionEnd& i, const glm::vec3& a, float angleA, const JunctionEnd& j,
                                  const glm::vec3& b, float angleB, float radius, int count) {
    std::vector<glm::vec3> line;
    if (!i.tooShort) {
        flareCurve(a, -glm::normalize(inPlan(i.frame.dir)), onRing(node, angleA, radius), tangent(angleA), line);
        line.pop_back();
    }
    const float arc = arcBetween(angleA, angleB);
    for (int k = 0; k < count; ++k) line.push_back(onRing(node, angleA + k * arc / count, radius));
    if (j.tooShort)
        line.push_back(onRing(node, angleB, radius));
    else
        flareCurve(onRing(node, angleB, radius), tangent(angleB), b, glm::normalize(inPlan(j.frame.dir)), line);
    return line;
}

// The approaches as they are where their flares begin.
std::vector<JunctionEnd> endsAtRing(std::vector<JunctionEnd> ends) {
    for (JunctionEnd& end : ends)
        if (end.ringTrim < end.trim) placeCorners(end, end.ringTrim);
    return ends;
}

// An edge of a road from one distance to a nearer one, which is left out.
std::vector<glm::vec3> edgeOf(const JunctionEnd& end, float lateral, float from, float to, int steps) {
    std::vector<glm::vec3> edge;
    for (int k = 0; k < steps; ++k) {
        const CurveSample frame = frameAt(end, from + (to - from) * k / steps);
        edge.push_back(frame.pos + frame.side * lateral);
    }
    return edge;
}

int stepsFor(float length) {
    constexpr float kStep = 2, kMostSteps = 100;  // m
    return static_cast<int>(std::fmax(0.f, std::fmin(kMostSteps, std::ceil(length / kStep))));
}

// The stretch between the end of the road's surface and its flares; often nothing.
std::vector<glm::vec3> edgeToFlare(const JunctionEnd& end, float lateral) {
    return edgeOf(end, lateral, end.trim, end.ringTrim, stepsFor(end.trim - end.ringTrim));
}

void extendToRoads(std::vector<glm::vec3>& line, const std::vector<glm::vec3>& in, const std::vector<glm::vec3>& out) {
    line.insert(line.begin(), in.begin(), in.end());
    line.insert(line.end(), out.rbegin(), out.rend());
}

// At most a thousand, whatever radius a damaged map has.
int arcSegments(float arc, float radius) {
    return static_cast<int>(std::fmax(1.f, std::fmin(1000.f, std::ceil(arc * radius / kArcStep))));
}

// Between two circles, each at its height; `normal` is that of the surface or, at 0, points outwards.
void addBand(MeshData& mesh, const Node& node, float radius0, float height0, float radius1, float height1, int segments,
             const glm::vec3& normal, const glm::vec3& tint, int material) {
    const uint32_t first = static_cast<uint32_t>(mesh.surfVerts.size());
    for (int k = 0; k <= segments; ++k) {
        const float angle = kTurn * k / segments;
        const glm::vec3 n = normal == glm::vec3(0) ? glm::vec3(std::cos(angle), 0, std::sin(angle)) : normal;
        addV(mesh, onRing(node, angle, radius0) + kUp * height0, n, tint, material);
        addV(mesh, onRing(node, angle, radius1) + kUp * height1, n, tint, material);
    }
    joinStrip(mesh, first, segments);
}

void buildMouth(const Node& node, const JunctionEnd& end, const Flare& flare, float radius, MeshData& mesh) {
    constexpr float kOntoRing = 0.05f;  // m; the ring's edge has corners of its own, and a gap could show between the two
    const glm::vec2 d = glm::normalize(inPlan(end.frame.dir));
    std::vector<glm::vec3> rim{end.cwLeftPt};
    flareCurve(end.cwRightPt, -d, onRing(node, flare.right, radius), tangent(flare.right), rim);
    const float arc = wrap(flare.right - flare.left);
    const int count = arc < glm::pi<float>() ? arcSegments(arc, radius) : 1;
    for (int k = 1; k < count; ++k) rim.push_back(onRing(node, flare.right - k * arc / count, radius - kOntoRing));
    flareCurve(onRing(node, flare.left, radius), tangent(flare.left), end.cwLeftPt, d, rim);
    rim.pop_back();

    const glm::vec3 middle = (end.cwLeftPt + end.cwRightPt) / 2.f, inwards = glm::normalize(node.pos - middle);
    const glm::vec3 centre(middle.x + 0.3f * inwards.x, (end.cwLeftPt.y + node.pos.y) / 2, middle.z + 0.3f * inwards.z);
    fillOutline(mesh, centre, rim, kUp, glm::vec3(1), kMaterialPaved);
}

void pave(const std::vector<glm::vec3>& left, const std::vector<glm::vec3>& right, MeshData& mesh) {
    const uint32_t first = static_cast<uint32_t>(mesh.surfVerts.size());
    for (size_t k = 0; k < left.size(); ++k)
        for (const glm::vec3& point : {left[k], right[k]}) addV(mesh, point, kUp, glm::vec3(1), kMaterialPaved);
    joinStrip(mesh, first, static_cast<int>(left.size()) - 1);
}

// The carriageway between the end of the road's surface and the mouth.
void buildNeck(const JunctionEnd& end, MeshData& mesh) {
    std::vector<glm::vec3> left = edgeToFlare(end, end.cwLeft), right = edgeToFlare(end, end.cwRight);
    if (left.empty()) return;
    left.push_back(end.cwLeftPt);
    right.push_back(end.cwRightPt);
    pave(left, right, mesh);
}

// What is left between two necks, from inside the ring to the corner between them. Where they overlap it is folded, and dropped.
void buildFork(const JunctionEnd& i, const JunctionEnd& j, float radius, MeshData& mesh) {
    const float fromI = std::min(i.needRight, i.trim), fromJ = std::min(j.needLeft, j.trim);
    const int steps = stepsFor(std::max(fromI, fromJ) - radius) + 1;
    pave(edgeOf(i, i.cwRight, fromI, std::min(fromI, radius), steps), edgeOf(j, j.cwLeft, fromJ, std::min(fromJ, radius), steps),
         mesh);
}

// An approach that hardly leaves the ring has no room for flares: its carriageway goes on until it lies on the ring.
void buildShortMouth(const JunctionEnd& end, MeshData& mesh) {
    constexpr float kOntoRing = 3;  // m
    const CurveSample inner = frameAt(end, std::max(0.f, end.trim - kOntoRing));
    const std::vector<glm::vec3> rim{end.cwLeftPt, end.cwRightPt, inner.pos + inner.side * end.cwRight,
                                     inner.pos + inner.side * end.cwLeft};
    addFan(mesh, (rim[0] + rim[1] + rim[2] + rim[3]) / 4.f, rim, kUp, glm::vec3(1), kMaterialPaved);
}

void paintRingLine(const Node& node, float radius, MeshData& mesh) {
    constexpr float kHalfLine = 0.065f, kDash = 3, kGap = 6;  // m
    TagScope scope(mesh);
    scope.tag = {.first = scope.tag.first,
                 .kind = static_cast<uint8_t>(MarkKind::RoundaboutLine),
                 .pattern = static_cast<uint8_t>(Marking::DashedWhite),
                 .node = node.id,
                 .s1 = kTurn * radius,
                 .width = 0.15f,
                 .dash = kDash,
                 .gap = kGap};
    const uint32_t first = static_cast<uint32_t>(mesh.markVerts.size());
    for (int k = 0; k <= kRingSegments; ++k) {
        const float angle = kTurn * k / kRingSegments;
        for (const int side : {0, 1})
            addM(mesh, onRing(node, angle, radius + (2 * side - 1) * kHalfLine), kUp, {angle * radius, side}, kRectWhite,
                 {0, kDash, kGap, 0});
    }
    for (uint32_t k = 0; k < kRingSegments; ++k)
        for (const uint32_t corner : {0u, 1u, 3u, 0u, 3u, 2u}) mesh.markIndices.push_back(first + 2 * k + corner);
}

// Between the lanes of the ring.
void paintRingLines(const Node& node, const RingSize& ring, MeshData& mesh) {
    const float inner = ring.island + kRingApron, width = ring.radius - inner;
    for (int k = 1; k < ring.lanes; ++k) paintRingLine(node, inner + width * k / ring.lanes, mesh);
}

}  // namespace

std::vector<JunctionCorner> roundaboutCorners(const Node& node, const std::vector<JunctionEnd>& roads, float radius) {
    const std::vector<JunctionEnd> ends = endsAtRing(roads);
    const std::vector<Flare> flares = flaresOf(node, ends, radius);
    std::vector<JunctionCorner> corners;
    for (size_t k = 0; k < ends.size(); ++k) {
        const size_t next = (k + 1) % ends.size();
        const JunctionEnd &i = ends[k], &j = ends[next];
        const Flare &from = flares[k], &to = flares[next];
        const int count = arcSegments(arcBetween(from.right, to.left), radius);
        const float outerRadius = radius + (i.right - i.cwRight + j.cwLeft - j.left) / 2;
        JunctionCorner corner;
        corner.kerb = ringCorner(node, i, i.cwRightPt, from.right, j, j.cwLeftPt, to.left, radius, count);
        corner.outer = ringCorner(node, i, i.rightPt, from.outerRight, j, j.leftPt, to.outerLeft, outerRadius, count);
        extendToRoads(corner.kerb, edgeToFlare(i, i.cwRight), edgeToFlare(j, j.cwLeft));
        extendToRoads(corner.outer, edgeToFlare(i, i.right), edgeToFlare(j, j.left));
        corner.strips = static_cast<int>(corner.kerb.size()) - 1;
        corners.push_back(std::move(corner));
    }
    return corners;
}

void buildRing(const Node& node, const std::vector<JunctionEnd>& roads, const RingSize& ring, MeshData& mesh) {
    const std::vector<JunctionEnd> ends = endsAtRing(roads);
    constexpr float kUnderApron = 0.3f;  // m that the carriageway reaches below the apron
    addBand(mesh, node, ring.island + kRingApron - kUnderApron, 0, ring.radius, 0, kRingSegments, kUp, glm::vec3(1),
            kMaterialPaved);
    const std::vector<Flare> flares = flaresOf(node, ends, ring.radius);
    for (size_t k = 0; k < ends.size(); ++k) {
        buildNeck(ends[k], mesh);
        if (ends[k].meetsNext) buildFork(ends[k], ends[(k + 1) % ends.size()], ring.radius, mesh);
        if (ends[k].tooShort)
            buildShortMouth(ends[k], mesh);
        else
            buildMouth(node, ends[k], flares[k], ring.radius, mesh);
    }
}

void buildLinkEnd(const JunctionEnd& end, MeshData& mesh) {
    const int steps = stepsFor(end.trim) + 1;
    pave(edgeOf(end, end.cwLeft, end.trim, 0, steps), edgeOf(end, end.cwRight, end.trim, 0, steps), mesh);
}

void buildBetweenLinks(const JunctionEnd& i, const JunctionEnd& j, MeshData& mesh) {
    const int steps = stepsFor(std::max(i.curve->length, j.curve->length)) + 1;
    pave(edgeOf(i, i.cwRight, i.curve->length, 0, steps), edgeOf(j, j.cwLeft, j.curve->length, 0, steps), mesh);
}

void buildIsland(const Node& node, const RingSize& ring, MeshData& mesh) {
    constexpr float kApronHeight = 0.06f, kIslandHeight = 0.2f;  // m
    const glm::vec3 outwards(0), apronTint(0.95f);
    const float apron = ring.island + kRingApron;
    addBand(mesh, node, apron, 0, apron, kApronHeight, kIslandSegments, outwards, kCurbTint, kMaterialConcrete);
    addBand(mesh, node, ring.island, kApronHeight, apron, kApronHeight, kIslandSegments, kUp, apronTint, kMaterialConcrete);
    addBand(mesh, node, ring.island, kApronHeight, ring.island, kIslandHeight, kIslandSegments, outwards, kCurbTint,
            kMaterialConcrete);

    std::vector<glm::vec3> rim;
    for (int k = 0; k < kIslandSegments; ++k)
        rim.push_back(onRing(node, kTurn * k / kIslandSegments, ring.island) + kUp * kIslandHeight);
    addFan(mesh, node.pos + kUp * kIslandHeight, rim, kUp, laneInfo(LaneType::Median).tint, kMaterialGround);
    paintRingLines(node, ring, mesh);
}
