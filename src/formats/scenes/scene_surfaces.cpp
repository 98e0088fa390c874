#include "formats/scenes/scene_surfaces.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <glm/common.hpp>
#include <glm/geometric.hpp>
#include <map>
#include <nlohmann/json.hpp>

#include "formats/scenes/overlap_remover.h"
#include "geometry/surface_look.h"

namespace {

using nlohmann::json;

// By the surface's material in the mesh.
struct SurfaceKind {
    const char* name;
    const char* texture;
    float repeat;  // m that the texture covers
};
constexpr SurfaceKind kSurfaces[] = {{"Asphalt", "T_Concrete_Asphalt_BaseColor.png", 7},
                                     {"Concrete", "T_Concrete_BaseColor.png", 3.5f},
                                     {"Ground", "T_Dirt_BaseColor.png", 9}};

int surfaceKind(const SurfVtx& vertex) { return std::clamp(int(vertex.material + 0.5f), 0, 2); }

int surfaceMaterial(XScene& scene, int kind, const glm::vec3& tint) {
    char key[96];
    std::snprintf(key, sizeof key, "%d_%.2f_%.2f_%.2f", kind, tint.r, tint.g, tint.b);
    if (const auto known = scene.materialByName.find(key); known != scene.materialByName.end()) return known->second;

    const SurfaceLook* look = surfaceLook(kind, tint);
    XMat material;
    material.name = look ? look->name : kSurfaces[kind].name;
    for (const XMat& other : scene.materials)
        if (other.name == material.name) material.name += "_" + std::to_string(scene.materials.size());
    material.color = glm::vec4(tint / std::max({tint.r, tint.g, tint.b, 1.f}), 1);
    material.texture = scene.textureFile(sharedTexturePath(kSurfaces[kind].texture));
    material.extras =
        look ? semanticExtras(look->semantic, look->sensor) : semanticExtras(surfaceSemClass(kind), surfaceSensorMat(kind));
    return scene.mat(key, material);
}

// Calls `take` with the material and the range of indices of each run of triangles that look alike by their first corners.
template <class Take>
void forEachSurface(XScene& scene, const MeshData& mesh, const Take& take) {
    const auto lookOf = [&](size_t i) -> const SurfVtx& { return mesh.surfVerts[mesh.surfIndices[i]]; };
    const size_t size = mesh.surfIndices.size() / 3 * 3;
    for (size_t first = 0, end; first < size; first = end) {
        const SurfVtx& look = lookOf(first);
        for (end = first + 3; end < size && lookOf(end).tint == look.tint && lookOf(end).material == look.material;) end += 3;
        take(surfaceMaterial(scene, surfaceKind(look), look.tint), first, end);
    }
}

// Texture coordinates seen from above, or from the side that a wall faces.
glm::vec2 projected(const glm::vec3& p, const glm::vec3& normal) {
    const glm::vec3 n = glm::abs(normal);
    if (n.y >= n.x && n.y >= n.z) return {p.x, p.z};
    return n.x < n.z ? glm::vec2(p.x, -p.y) : glm::vec2(p.z, -p.y);
}

struct PV {
    glm::vec3 pos, normal;
    glm::vec2 uv;  // u in metres along the line, v across it
};

PV mix(const PV& a, const PV& b, float t) {
    return {glm::mix(a.pos, b.pos, t), glm::mix(a.normal, b.normal, t), glm::mix(a.uv, b.uv, t)};
}

// Convex: a triangle, or what two cuts leave of it.
struct Polygon {
    PV points[8];
    int count = 0;

    void add(const PV& point) { points[count++] = point; }
};

// The part with u from `c` on, or up to `c`.
Polygon clipped(const Polygon& polygon, float c, bool above) {
    const auto inside = [&](const PV& point) { return above ? point.uv.x >= c : point.uv.x <= c; };
    Polygon out;
    for (int i = 0; i < polygon.count; ++i) {
        const PV &a = polygon.points[i], &b = polygon.points[(i + 1) % polygon.count];
        if (inside(a)) out.add(a);
        if (inside(a) != inside(b)) out.add(mix(a, b, (c - a.uv.x) / (b.uv.x - a.uv.x)));
    }
    return out;
}

// A piece that starts at `start` and shows its cell of the atlas once every `length` metres, or all of it when that is 0.
void emitPaintPolygon(XPrim& prim, const Polygon& polygon, const glm::vec4& rect, float start, float length, float entityId) {
    if (polygon.count < 3) return;
    const uint32_t first = uint32_t(prim.positions.size());
    for (int i = 0; i < polygon.count; ++i) {
        const PV& point = polygon.points[i];
        const float u = length > 0 ? (point.uv.x - start) / length : glm::clamp(point.uv.x, 0.f, 1.f);
        const float v = glm::clamp(point.uv.y, 0.f, 1.f);
        prim.add(point.pos, point.normal, {rect.x + u * rect.z, rect.y + v * rect.w});
        prim.entityIds.push_back(entityId);
    }
    for (uint32_t k = 2; k < uint32_t(polygon.count); ++k)
        prim.indices.insert(prim.indices.end(), {first, first + k - 1, first + k});
}

void addPaintTriangle(XPrim& prim, const MeshData& mesh, const uint32_t* corners, float entityId) {
    constexpr float kLift = 0.015f;  // m off the road, for renderers that have no layers
    Polygon triangle;
    for (int i = 0; i < 3; ++i) {
        const MarkVtx& vertex = mesh.markVerts[corners[i]];
        triangle.add({vertex.pos + kLift * vertex.normal, vertex.normal, vertex.uv});
    }
    const MarkVtx& look = mesh.markVerts[corners[0]];
    const float repeat = look.params.x, gap = look.params.z;
    if (!(gap > 0) && !(repeat > 0)) return emitPaintPolygon(prim, triangle, look.rect, 0, 0, entityId);

    const float painted = gap > 0 ? look.params.y : repeat;
    const float period = gap > 0 ? painted + gap : repeat;
    const auto [low, high] = std::minmax({triangle.points[0].uv.x, triangle.points[1].uv.x, triangle.points[2].uv.x});
    for (float j = std::floor(low / period); high > period * j; ++j) {
        const float start = period * j;
        const Polygon rest = clipped(triangle, start, true);
        emitPaintPolygon(prim, clipped(rest, start + painted, false), look.rect, start, painted, entityId);
    }
}

void addSurface(XPrim& prim, const MeshData& mesh, size_t first, size_t end, float repeat, OverlapRemover& remover) {
    const auto corner = [&](size_t i) {
        const SurfVtx& vertex = mesh.surfVerts[mesh.surfIndices[i]];
        return SurfacePoint{vertex.pos, vertex.normal};
    };
    const auto add = [&](const OverlapRemover::Triangle& triangle) {
        for (const auto& [pos, normal] : triangle) prim.indices.push_back(prim.add(pos, normal, projected(pos, normal) / repeat));
    };
    for (size_t i = first; i < end; i += 3) {
        const OverlapRemover::Triangle triangle{corner(i), corner(i + 1), corner(i + 2)};
        const bool level = std::abs(triangle[0].normal.y) > 0.5f;
        if (!level)
            add(triangle);
        else
            for (const OverlapRemover::Triangle& rest : remover.add(triangle)) add(rest);
    }
}

}  // namespace

void addSurfaces(XScene& scene, const std::vector<const MeshData*>& meshes) {
    XMesh& roads = scene.staticMesh("Roads");
    std::map<int, size_t> sizes;  // by material: growing step by step would take half as much memory again
    for (const MeshData* mesh : meshes)
        forEachSurface(scene, *mesh, [&](int material, size_t first, size_t end) { sizes[material] += end - first; });
    for (const auto& [material, size] : sizes) roads.prim(material).reserve(size);
    OverlapRemover remover;
    for (const bool paved : {true, false})  // of two surfaces at one place, the carriageway is seen
        for (const MeshData* mesh : meshes)
            forEachSurface(scene, *mesh, [&](int material, size_t first, size_t end) {
                const int kind = surfaceKind(mesh->surfVerts[mesh->surfIndices[first]]);
                if ((kind == kMaterialPaved) == paved)
                    addSurface(roads.prim(material), *mesh, first, end, kSurfaces[kind].repeat, remover);
            });
}

constexpr size_t kVertexBytes = 2 * sizeof(glm::vec3) + sizeof(glm::vec2);

size_t surfaceBytes(const MeshData& mesh) {
    return mesh.surfIndices.size() / 3 * 3 * (kVertexBytes + sizeof(uint32_t));  // each corner has a vertex of its own
}

size_t bytesOf(const XPrim& prim) {
    return prim.positions.size() * kVertexBytes + (prim.entityIds.size() + prim.indices.size()) * sizeof(uint32_t);
}

void addPaint(XPrim& prim, const MeshData& mesh, uint32_t first, uint32_t end, float entityId) {
    end = std::min<size_t>(end, mesh.markIndices.size());
    for (size_t i = first; i + 2 < end; i += 3) addPaintTriangle(prim, mesh, &mesh.markIndices[i], entityId);
}

XExtras semanticExtras(SemClass semantic, SensorMat material) {
    const SemClassInfo& info = semClass(semantic);
    const SensorMatInfo& sensor = sensorMaterial(material);
    json extras;
    extras["semantic"] = {{"class", info.name}, {"tag", info.tag}, {"color", {info.color.r, info.color.g, info.color.b}}};
    json& out = extras["sensor"] = {{"material", sensor.name},
                                    {"nir905", sensor.nir905},
                                    {"radarSigma0_dB", sensor.radarSigma0_dB},
                                    {"radarClass", sensor.radarClass},
                                    {"roughness", sensor.roughness}};
    if (sensor.retroreflectivity > 0)
        out["retroreflectivity"] = {{"value", sensor.retroreflectivity}, {"unit", sensor.retroreflectivityUnit}};
    if (sensor.friction > 0) out["friction"] = sensor.friction;
    if (sensor.luminousIntensity_cd > 0) out["luminousIntensity_cd"] = sensor.luminousIntensity_cd;
    return std::make_shared<const json>(std::move(extras));
}
