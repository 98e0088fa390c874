#include "geometry/polygon_mesh.h"

#include <algorithm>
#include <cmath>
#include <glm/geometric.hpp>
#include <numeric>

namespace {

// Positive when the three turn clockwise seen from above.
double turn(const glm::vec3& a, const glm::vec3& b, const glm::vec3& c) {
    return (double(b.x) - a.x) * (double(c.z) - a.z) - (double(b.z) - a.z) * (double(c.x) - a.x);
}

// Whether the polygon's corner at place `k` of what is left can be cut off.
bool isEar(const std::vector<glm::vec3>& outline, const std::vector<uint32_t>& left, size_t k) {
    const size_t n = left.size();
    const glm::vec3 &a = outline[left[(k + n - 1) % n]], &b = outline[left[k]], &c = outline[left[(k + 1) % n]];
    if (turn(a, b, c) <= 0) return false;
    return std::none_of(left.begin(), left.end(), [&](uint32_t i) {
        const glm::vec3& p = outline[i];
        return p != a && p != b && p != c && turn(a, b, p) >= 0 && turn(b, c, p) >= 0 && turn(c, a, p) >= 0;
    });
}

// The ear to cut off next: the first one from place `k` on, or on a slope the one with the shortest cut. Long cuts would lead
// across hollows and over humps of the rim. An outline that crosses itself can run out of ears, and is cut as it comes.
size_t nextEar(const std::vector<glm::vec3>& outline, const std::vector<uint32_t>& left, size_t k, bool level) {
    const size_t n = left.size();
    size_t ear = k % n;
    float shortest = INFINITY;
    for (size_t i = k; i < k + n; ++i) {
        const float cut = level ? 0 : glm::distance(outline[left[(i + n - 1) % n]], outline[left[(i + 1) % n]]);
        if (!(cut < shortest) || !isEar(outline, left, i % n)) continue;
        shortest = cut;
        ear = i % n;
    }
    return ear;
}

// Cuts off one ear after the other.
void addPolygon(MeshData& mesh, const std::vector<glm::vec3>& outline, const glm::vec3& normal, const glm::vec3& tint,
                int material) {
    const uint32_t first = static_cast<uint32_t>(mesh.surfVerts.size());
    for (const glm::vec3& point : outline) addV(mesh, point, normal, tint, material);
    const bool level = std::ranges::all_of(outline, [&](const glm::vec3& point) { return point.y == outline.front().y; });
    std::vector<uint32_t> left(outline.size());
    std::iota(left.begin(), left.end(), 0u);
    for (size_t k = 0; left.size() > 2; left.erase(left.begin() + k)) {
        const size_t n = left.size();
        k = nextEar(outline, left, k, level);
        for (const uint32_t corner : {left[(k + n - 1) % n], left[k], left[(k + 1) % n]})
            mesh.surfIndices.push_back(first + corner);
    }
}

// Whether a fan around the centre fills the polygon without folding.
bool seesWhole(const glm::vec3& centre, const std::vector<glm::vec3>& outline) {
    for (size_t k = 0; k < outline.size(); ++k)
        if (turn(centre, outline[k], outline[(k + 1) % outline.size()]) < 0) return false;
    return true;
}

}  // namespace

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

void fillOutline(MeshData& mesh, const glm::vec3& centre, const std::vector<glm::vec3>& outline, const glm::vec3& normal,
                 const glm::vec3& tint, int material) {
    if (seesWhole(centre, outline))
        addFan(mesh, centre, outline, normal, tint, material);
    else
        addPolygon(mesh, outline, normal, tint, material);
}

void dropFolds(MeshData& mesh, bool clockwise) {
    size_t kept = 0;
    for (size_t i = 0; i < mesh.surfIndices.size(); i += 3) {
        const uint32_t* corners = &mesh.surfIndices[i];
        const SurfVtx &a = mesh.surfVerts[corners[0]], &b = mesh.surfVerts[corners[1]], &c = mesh.surfVerts[corners[2]];
        const bool level = std::abs(a.normal.y) > 0.5f;
        const glm::vec3 area = glm::cross(b.pos - a.pos, c.pos - a.pos);
        if (area == glm::vec3(0) || (level && (turn(a.pos, b.pos, c.pos) > 0) != clockwise)) continue;
        std::copy_n(corners, 3, mesh.surfIndices.begin() + kept);
        kept += 3;
    }
    mesh.surfIndices.resize(kept);
}
