#include "geometry/gpu_mesh.h"

#include <epoxy/gl.h>

#include <cstddef>
#include <glm/common.hpp>
#include <initializer_list>

#include "geometry/mesh.h"

namespace {

struct Attribute {
    int floats;
    size_t offset;
};

template <class Vertex>
void upload(GpuMesh& mesh, const std::vector<Vertex>& vertices, const std::vector<uint32_t>& indices,
            std::initializer_list<Attribute> attributes) {
    mesh.indexCount = static_cast<int>(indices.size());
    if (indices.empty()) return;

    mesh.boundsMin = glm::vec3(1e30f);
    mesh.boundsMax = glm::vec3(-1e30f);
    for (const Vertex& vertex : vertices) {
        mesh.boundsMin = glm::min(mesh.boundsMin, vertex.pos);
        mesh.boundsMax = glm::max(mesh.boundsMax, vertex.pos);
    }

    if (!mesh.vao) {
        glGenVertexArrays(1, &mesh.vao);
        glGenBuffers(1, &mesh.vbo);
        glGenBuffers(1, &mesh.ibo);
    }
    glBindVertexArray(mesh.vao);
    glBindBuffer(GL_ARRAY_BUFFER, mesh.vbo);
    glBufferData(GL_ARRAY_BUFFER, vertices.size() * sizeof(Vertex), vertices.data(), GL_STATIC_DRAW);
    glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, mesh.ibo);
    glBufferData(GL_ELEMENT_ARRAY_BUFFER, indices.size() * sizeof(uint32_t), indices.data(), GL_STATIC_DRAW);
    GLuint location = 0;
    for (const Attribute& attribute : attributes) {
        glEnableVertexAttribArray(location);
        glVertexAttribPointer(location++, attribute.floats, GL_FLOAT, GL_FALSE, sizeof(Vertex),
                              reinterpret_cast<const void*>(attribute.offset));
    }
    glBindVertexArray(0);
}

}  // namespace

void GpuMesh::destroy() {
    if (vao) glDeleteVertexArrays(1, &vao);
    if (vbo) glDeleteBuffers(1, &vbo);
    if (ibo) glDeleteBuffers(1, &ibo);
    vao = vbo = ibo = 0;
    indexCount = 0;
}

void uploadSurf(GpuMesh& mesh, const std::vector<SurfVtx>& vertices, const std::vector<uint32_t>& indices) {
    upload(mesh, vertices, indices,
           {{3, offsetof(SurfVtx, pos)},
            {3, offsetof(SurfVtx, normal)},
            {3, offsetof(SurfVtx, tint)},
            {1, offsetof(SurfVtx, material)}});
}

void uploadMark(GpuMesh& mesh, const std::vector<MarkVtx>& vertices, const std::vector<uint32_t>& indices) {
    upload(mesh, vertices, indices,
           {{3, offsetof(MarkVtx, pos)},
            {3, offsetof(MarkVtx, normal)},
            {2, offsetof(MarkVtx, uv)},
            {4, offsetof(MarkVtx, rect)},
            {4, offsetof(MarkVtx, params)},
            {4, offsetof(MarkVtx, tint)}});
}
