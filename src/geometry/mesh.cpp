#include "geometry/mesh.h"

#include <glm/geometric.hpp>
#include <utility>

constinit thread_local uint32_t gTagRoad = 0;
constinit thread_local uint32_t gTagNode = 0;
constinit thread_local int gTagLane = -1;

void MeshData::clear() {
    surfVerts.clear();
    surfIndices.clear();
    markVerts.clear();
    markIndices.clear();
    tags.clear();
    instances.clear();
    signVerts.clear();
    signIndices.clear();
}

uint32_t addV(MeshData& mesh, const glm::vec3& pos, const glm::vec3& normal, const glm::vec3& tint, int material) {
    mesh.surfVerts.push_back({pos, normal, tint, static_cast<float>(material)});
    return static_cast<uint32_t>(mesh.surfVerts.size() - 1);
}

uint32_t addM(MeshData& mesh, const glm::vec3& pos, const glm::vec3& normal, const glm::vec2& uv, const glm::vec4& rect,
              const glm::vec4& params) {
    mesh.markVerts.push_back({pos, normal, uv, rect, params, kTintPaint});
    return static_cast<uint32_t>(mesh.markVerts.size() - 1);
}

void addQuad(MeshData& mesh, const std::array<glm::vec3, 4>& corners, const glm::vec3& normal, const glm::vec3& tint,
             int material) {
    const uint32_t first = static_cast<uint32_t>(mesh.surfVerts.size());
    for (const glm::vec3& corner : corners) addV(mesh, corner, normal, tint, material);
    mesh.surfIndices.insert(mesh.surfIndices.end(), {first, first + 1, first + 2, first, first + 2, first + 3});
}

void box(MeshData& mesh, const glm::vec3& centre, const glm::vec3& axisA, const glm::vec3& axisB, float halfA, float halfB,
         float bottom, float top, const glm::vec3& colour, int material) {
    const glm::vec3 a = glm::normalize(glm::vec3(axisA.x, 0, axisA.z)) * halfA;
    const glm::vec3 b = glm::normalize(glm::vec3(axisB.x, 0, axisB.z)) * halfB;
    const glm::vec3 corners[4] = {centre - a - b, centre + a - b, centre + a + b, centre - a + b};
    const auto at = [](const glm::vec3& corner, float height) { return glm::vec3(corner.x, height, corner.z); };

    for (int i = 0; i < 4; ++i) {
        const glm::vec3 &p = corners[i], &q = corners[(i + 1) % 4];
        glm::vec3 normal = glm::normalize(glm::vec3(p.z - q.z, 0, q.x - p.x));
        // Which way the corners turn depends on the axes; a wall always looks outwards.
        const glm::vec3 outwards = p + q - 2.f * centre;
        if (normal.x * outwards.x + normal.z * outwards.z < 0) normal = -normal;
        addQuad(mesh, {at(p, bottom), at(q, bottom), at(q, top), at(p, top)}, normal, colour, material);
    }
    addQuad(mesh, {at(corners[0], top), at(corners[1], top), at(corners[2], top), at(corners[3], top)}, kUp, colour, material);
}

TagContext::TagContext(uint32_t road, int lane)
    : outerRoad_(std::exchange(gTagRoad, road)),
      outerNode_(std::exchange(gTagNode, 0)),
      outerLane_(std::exchange(gTagLane, lane)) {}

TagContext::~TagContext() {
    gTagRoad = outerRoad_;
    gTagNode = outerNode_;
    gTagLane = outerLane_;
}

TagScope::TagScope(MeshData& mesh, const MarkTag& fields) : tag(fields), mesh_(mesh) {
    tag.first = static_cast<uint32_t>(mesh.markIndices.size());
    tag.road = gTagRoad;
    tag.node = gTagNode;
    tag.lane = static_cast<int16_t>(gTagLane);
}

TagScope::~TagScope() {
    tag.end = static_cast<uint32_t>(mesh_.markIndices.size());
    if (tag.first < tag.end) mesh_.tags.push_back(tag);
}
