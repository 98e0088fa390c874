#pragma once
// A mesh in the graphics card's memory. Made, filled and freed on the thread that owns the GL context.

#include <cstdint>
#include <glm/vec3.hpp>
#include <vector>

struct SurfVtx;
struct MarkVtx;

struct GpuMesh {
    uint32_t vao = 0, vbo = 0, ibo = 0;  // GL names; copies of a mesh share them
    int indexCount = 0;
    glm::vec3 boundsMin{0}, boundsMax{0};

    void destroy();
};

// An empty index list leaves an empty mesh.
void uploadSurf(GpuMesh& mesh, const std::vector<SurfVtx>& vertices, const std::vector<uint32_t>& indices);
void uploadMark(GpuMesh& mesh, const std::vector<MarkVtx>& vertices, const std::vector<uint32_t>& indices);
