#include "render/scene_tiles.h"

#include <epoxy/gl.h>

#include "render/renderer.h"

namespace {

constexpr uint64_t kNodeBit = uint64_t(1) << 32;  // ids have 32 bits

struct Attribute {
    GLint floats;
    size_t offset;
};
constexpr Attribute kSurfaceAttributes[] = {
    {3, offsetof(SurfVtx, pos)}, {3, offsetof(SurfVtx, normal)}, {3, offsetof(SurfVtx, tint)}, {1, offsetof(SurfVtx, material)}};
constexpr Attribute kPaintAttributes[] = {{3, offsetof(MarkVtx, pos)},    {3, offsetof(MarkVtx, normal)},
                                          {2, offsetof(MarkVtx, uv)},     {4, offsetof(MarkVtx, rect)},
                                          {4, offsetof(MarkVtx, params)}, {4, offsetof(MarkVtx, tint)}};

template <size_t N>
void declare(const Attribute (&attributes)[N], int stride) {
    for (GLuint i = 0; i < N; ++i) {
        glEnableVertexAttribArray(i);
        glVertexAttribPointer(i, attributes[i].floats, GL_FLOAT, GL_FALSE, stride,
                              reinterpret_cast<const void*>(attributes[i].offset));
    }
}

void append(GLenum target, uint32_t from, size_t at, size_t bytes) {
    if (!bytes) return;
    glBindBuffer(GL_COPY_READ_BUFFER, from);
    glCopyBufferSubData(GL_COPY_READ_BUFFER, target, 0, GLintptr(at), GLsizeiptr(bytes));
}

}  // namespace

void SceneTiles::refresh(const GeoCache& geo) {
    if (geo.generation == generation_) return;
    if (geo.generation == generation_ + 1) {
        for (const uint32_t id : geo.rebuiltRoads) noteRoad(id, geo);
        for (const uint32_t id : geo.rebuiltNodes) noteNode(id, geo);
    } else {  // it missed an update, or belongs to another map
        std::vector<uint64_t> before;
        for (const auto& [id, member] : members_) before.push_back(id);
        for (const uint64_t id : before) id& kNodeBit ? noteNode(uint32_t(id), geo) : noteRoad(uint32_t(id), geo);
        for (const auto& [id, road] : geo.roads) noteRoad(id, geo);
        for (const auto& [id, node] : geo.nodes) noteNode(id, geo);
    }
    generation_ = geo.generation;
    for (const uint64_t key : dirty_) rebuild(tiles_[key], key, geo);
    dirty_.clear();
}

void SceneTiles::noteRoad(uint32_t id, const GeoCache& geo) {
    const RoadGeo* road = geo.road(id);
    if (road && road->uploaded)
        note(id, road->version, (road->boundsMin + road->boundsMax) * 0.5f);
    else
        drop(id);
}

void SceneTiles::noteNode(uint32_t id, const GeoCache& geo) {
    const auto node = geo.nodes.find(id);
    if (node != geo.nodes.end() && node->second.uploaded)
        note(id | kNodeBit, node->second.version, node->second.outline.empty() ? glm::vec3(0) : node->second.outline.front());
    else
        drop(id | kNodeBit);
}

void SceneTiles::drop(uint64_t id) {
    const auto member = members_.find(id);
    if (member == members_.end()) return;
    tiles_[member->second.tile].members.erase(id);
    dirty_.insert(member->second.tile);
    members_.erase(member);
}

void SceneTiles::note(uint64_t id, int version, const glm::vec3& centre) {
    const auto [entry, isNew] = members_.try_emplace(id);
    Member& member = entry->second;
    if (!isNew && member.version == version) return;
    const uint64_t tile = tileKey(centre.x, centre.z);
    if (!isNew && member.tile != tile) {
        tiles_[member.tile].members.erase(id);
        dirty_.insert(member.tile);
    }
    member.version = version;
    member.tile = tile;
    tiles_[tile].members.insert(id);
    dirty_.insert(tile);
}

void SceneTiles::rebuild(Tile& tile, uint64_t key, const GeoCache& geo) {
    std::vector<const GpuMesh*> meshes[kLayerCount];
    std::vector<size_t> bytes[kLayerCount];
    std::vector<Instance> instances;
    const auto add = [&](Layer layer, const GpuMesh& mesh, size_t vertexBytes) {
        if (!mesh.indexCount) return;
        meshes[layer].push_back(&mesh);
        bytes[layer].push_back(vertexBytes);
    };
    for (const uint64_t id : tile.members) {
        const MeshData* mesh = nullptr;
        if (id & kNodeBit) {
            const NodeGeo& node = geo.nodes.at(uint32_t(id));
            mesh = &node.mesh;
            add(Surface, node.gpuSurf, mesh->surfVerts.size() * sizeof(SurfVtx));
            add(Paint, node.gpuMark, mesh->markVerts.size() * sizeof(MarkVtx));
        } else {
            const RoadGeo& road = geo.roads.at(uint32_t(id));
            mesh = &road.mesh;
            add(Surface, road.gpuSurf, mesh->surfVerts.size() * sizeof(SurfVtx));
            add(Paint, road.gpuMark, mesh->markVerts.size() * sizeof(MarkVtx));
            add(Signs, road.gpuSign, mesh->signVerts.size() * sizeof(MarkVtx));
        }
        instances.insert(instances.end(), mesh->instances.begin(), mesh->instances.end());
    }
    furniture.set(key, std::move(instances));

    tile.boundsMin = glm::vec3(1e30f);
    tile.boundsMax = glm::vec3(-1e30f);
    for (int layer = 0; layer < kLayerCount; ++layer) {
        merge(tile.layers[layer], meshes[layer], bytes[layer], layer == Surface ? sizeof(SurfVtx) : sizeof(MarkVtx));
        for (const GpuMesh* mesh : meshes[layer]) {
            tile.boundsMin = glm::min(tile.boundsMin, mesh->boundsMin);
            tile.boundsMax = glm::max(tile.boundsMax, mesh->boundsMax);
        }
    }
}

void SceneTiles::merge(Merged& merged, const std::vector<const GpuMesh*>& meshes, const std::vector<size_t>& vertexBytes,
                       int vertexSize) {
    destroy(merged);
    if (meshes.empty()) return;
    size_t vertices = 0, indices = 0;
    for (size_t i = 0; i < meshes.size(); ++i) {
        vertices += vertexBytes[i];
        indices += size_t(meshes[i]->indexCount) * sizeof(uint32_t);
    }
    glGenVertexArrays(1, &merged.vao);
    glGenBuffers(1, &merged.vbo);
    glGenBuffers(1, &merged.ibo);
    glBindVertexArray(merged.vao);
    glBindBuffer(GL_ARRAY_BUFFER, merged.vbo);
    glBufferData(GL_ARRAY_BUFFER, GLsizeiptr(vertices), nullptr, GL_STATIC_DRAW);
    glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, merged.ibo);
    glBufferData(GL_ELEMENT_ARRAY_BUFFER, GLsizeiptr(indices), nullptr, GL_STATIC_DRAW);

    size_t vertexAt = 0, indexAt = 0;
    for (size_t i = 0; i < meshes.size(); ++i) {
        const size_t indexBytes = size_t(meshes[i]->indexCount) * sizeof(uint32_t);
        append(GL_ARRAY_BUFFER, meshes[i]->vbo, vertexAt, vertexBytes[i]);
        append(GL_ELEMENT_ARRAY_BUFFER, meshes[i]->ibo, indexAt, indexBytes);
        merged.counts.push_back(meshes[i]->indexCount);
        merged.offsets.push_back(reinterpret_cast<const void*>(indexAt));
        merged.bases.push_back(int(vertexAt / size_t(vertexSize)));
        merged.triangles += meshes[i]->indexCount / 3;
        vertexAt += vertexBytes[i];
        indexAt += indexBytes;
    }
    if (vertexSize == sizeof(SurfVtx))
        declare(kSurfaceAttributes, vertexSize);
    else
        declare(kPaintAttributes, vertexSize);
    glBindVertexArray(0);
}

void SceneTiles::destroy(Merged& merged) {
    if (merged.vao) {
        glDeleteVertexArrays(1, &merged.vao);
        glDeleteBuffers(1, &merged.vbo);
        glDeleteBuffers(1, &merged.ibo);
    }
    merged = {};
}

void SceneTiles::draw(Layer layer, const Frustum& frustum, FrameStats& stats) const {
    for (const auto& [key, tile] : tiles_) {
        const Merged& merged = tile.layers[layer];
        if (merged.counts.empty() || !frustum.sees(tile.boundsMin, tile.boundsMax)) continue;
        glBindVertexArray(merged.vao);
        glMultiDrawElementsBaseVertex(GL_TRIANGLES, merged.counts.data(), GL_UNSIGNED_INT, merged.offsets.data(),
                                      GLsizei(merged.counts.size()), merged.bases.data());
        ++stats.drawCalls;
        stats.triangles += merged.triangles;
    }
}

void SceneTiles::release() {
    for (auto& [key, tile] : tiles_)
        for (Merged& merged : tile.layers) destroy(merged);
    tiles_.clear();
    members_.clear();
    furniture.clear();
    generation_ = 0;
}
