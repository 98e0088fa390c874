#include "geometry/mesh.h"

#include <glm/geometric.hpp>

#include "model/catalog.h"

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

float catalogScale(const std::string& key) {
    const int model = catalogIndex(key);
    return model < 0 ? 1 : catalog()[model].scale;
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
        const uint32_t first = addV(mesh, at(p, bottom), normal, colour, material);
        addV(mesh, at(q, bottom), normal, colour, material);
        addV(mesh, at(q, top), normal, colour, material);
        addV(mesh, at(p, top), normal, colour, material);
        for (const uint32_t corner : {0u, 1u, 2u, 0u, 2u, 3u}) mesh.surfIndices.push_back(first + corner);
    }

    const uint32_t first = addV(mesh, at(corners[0], top), kUp, colour, material);
    for (int i = 1; i < 4; ++i) addV(mesh, at(corners[i], top), kUp, colour, material);
    for (const uint32_t corner : {0u, 1u, 2u, 0u, 2u, 3u}) mesh.surfIndices.push_back(first + corner);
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
