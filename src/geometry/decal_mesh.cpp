/*
 * Turns one symbol into a grid of textured vertices joined by triangles. Its width follows from
 * the decal's length and its picture's aspect; each grid point is rotated in the symbol's own
 * plane, then placed along the road's curve or on level ground. The tag, looked up by kind in a
 * table, is set up before the first vertex is added.
 */
#include "geometry/decal_mesh.h"

#include <glm/geometric.hpp>
#include <glm/trigonometric.hpp>
#include <iterator>

#include "model/decal_size.h"

namespace {

constexpr float kAtlasSize = 1024;  // px
constexpr int kColumns = 3;
constexpr int kRowsOnRoad = 8;  // so that a long arrow bends with the road and rides over kerbs

struct DecalTag {
    MarkKind kind;
    uint8_t turns;
};
// Indexed by the value of `DecalKind`, so the rows have to stay in that enum's order; the
// assertion below checks only their number.
constexpr DecalTag kDecalTags[] = {
    {MarkKind::Arrow, kTurnStraight},               // ArrowStraight
    {MarkKind::Arrow, kTurnRight},                  // ArrowRight
    {MarkKind::Arrow, kTurnLeft},                   // ArrowLeft
    {MarkKind::Arrow, kTurnStraight | kTurnRight},  // ArrowStraightRight
    {MarkKind::Arrow, kTurnStraight | kTurnLeft},   // ArrowStraightLeft
    {MarkKind::Text, 0},                            // Stop
    {MarkKind::Text, 0},                            // Slow
    {MarkKind::Text, 0},                            // Only
    {MarkKind::BicycleSymbol, 0},                   // Bike
    {MarkKind::StopLine, 0},                        // StopBar
    {MarkKind::Crosswalk, 0},                       // Crosswalk
};
static_assert(std::size(kDecalTags) == kDecalKindCount);

// A kind outside the table gets a plain symbol's tag without turns, instead of a read past the
// end.
DecalTag decalTag(DecalKind kind) {
    const int i = static_cast<int>(kind);
    return i >= 0 && i < kDecalKindCount ? kDecalTags[i] : DecalTag{MarkKind::Symbol, 0};
}

MarkTag tagOf(const Decal& decal, bool onRoad) {
    const DecalTag row = decalTag(decal.kind);
    MarkTag tag;
    tag.kind = static_cast<uint8_t>(row.kind);
    tag.turns = row.turns;
    tag.decal = static_cast<uint8_t>(decal.kind);
    tag.width = 0.15f;
    tag.heading = decal.rot;
    if (onRoad) {
        tag.s0 = decal.s - decal.length / 2;
        tag.s1 = decal.s + decal.length / 2;
    }
    return tag;
}

struct Spot {
    glm::vec3 pos, normal;
};

// The point `ds` forwards and `dt` to the right of the symbol's middle.
Spot spotAt(const Curve* curve, const Profile* profile, const Decal& decal, float ds, float dt) {
    if (!curve) return {decal.pos + glm::vec3(ds, 0, dt), kUp};
    const CurveSample at = curve->at(decal.s + ds);
    const float t = decal.t + dt;
    const float height = profile ? profile->heightAt(decal.s + ds, t) : 0;
    return {at.pos + t * at.side + height * kUp, glm::normalize(glm::cross(at.side, at.dir))};
}

}  // namespace

void emitDecal(MeshData& mesh, const Curve* curve, const Profile* profile, const Decal& decal) {
    TagScope scope(mesh, tagOf(decal, curve != nullptr));
    if (!curve) {
        scope.tag.road = decal.road;
        scope.tag.lane = -1;
    }

    const DecalInfo& info = decalInfo(decal.kind);
    const float width = decalAspect(decal.kind) * decal.length;
    const float angle = glm::radians(decal.rot);
    const float cosine = glm::cos(angle), sine = glm::sin(angle);
    const int rows = curve ? kRowsOnRoad : 1;
    // The mesh may already hold other marks, so the indices below count from here.
    const uint32_t first = static_cast<uint32_t>(mesh.markVerts.size());

    for (int r = 0; r <= rows; ++r) {
        for (int c = 0; c <= kColumns; ++c) {
            const float v = static_cast<float>(r) / rows, u = static_cast<float>(c) / kColumns;
            // Row 0 is the front edge and column 0 the left one. A positive rotation turns the
            // front to the right: at 90 degrees, a point 1 m ahead ends up 1 m to the right.
            const float along = decal.length * (0.5f - v), across = width * (u - 0.5f);
            const Spot spot = spotAt(curve, profile, decal, along * cosine - across * sine, along * sine + across * cosine);
            const float pictureU = info.mirrored ? 1 - u : u;
            // For a rotated picture the axes are swapped: the symbol's front edge, v = 0, reads
            // the right edge of the atlas rectangle.
            const glm::vec2 uv = info.rotated ? glm::vec2(1 - v, pictureU) : glm::vec2(pictureU, v);
            addM(mesh, spot.pos, spot.normal, uv, info.rect / kAtlasSize, glm::vec4(0));
        }
    }
    for (int r = 0; r < rows; ++r) {
        for (int c = 0; c < kColumns; ++c) {
            // `b` lies one row behind `a`. With `first` 0, r = 1 and c = 2, a is 6 and b is 10,
            // giving triangles 6, 7, 11 and 6, 11, 10.
            const uint32_t a = first + r * (kColumns + 1) + c, b = a + kColumns + 1;
            mesh.markIndices.insert(mesh.markIndices.end(), {a, a + 1, b + 1, a, b + 1, b});
        }
    }
}
