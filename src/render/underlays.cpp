// Aerial images and point clouds on their way to the graphics card.

#include <epoxy/gl.h>

#include "render/renderer_state.h"
#include "render/texture.h"

namespace {

struct UnderlayVertex {
    glm::vec3 pos;
    glm::vec3 extra;  // texture coordinate of an image, colour of a point
};

void uploadVertices(UnderlayGpu& underlay, const std::vector<UnderlayVertex>& vertices) {
    if (!underlay.vao) glGenVertexArrays(1, &underlay.vao);
    if (!underlay.vbo) glGenBuffers(1, &underlay.vbo);
    glBindVertexArray(underlay.vao);
    glBindBuffer(GL_ARRAY_BUFFER, underlay.vbo);
    glBufferData(GL_ARRAY_BUFFER, GLsizeiptr(vertices.size() * sizeof(UnderlayVertex)), vertices.data(), GL_STATIC_DRAW);
    for (GLuint i = 0; i < 2; ++i) {
        glEnableVertexAttribArray(i);
        glVertexAttribPointer(i, 3, GL_FLOAT, GL_FALSE, sizeof(UnderlayVertex), reinterpret_cast<void*>(i * sizeof(glm::vec3)));
    }
}

}  // namespace

void Renderer::uploadUnderlayImage(UnderlayGpu& underlay, const unsigned char* rgba, int width, int height,
                                   const std::vector<glm::vec3>& positions, const std::vector<glm::vec2>& texcoords,
                                   const std::vector<uint32_t>& indices) {
    if (rgba) {
        if (underlay.texture) glDeleteTextures(1, &underlay.texture);
        underlay.texture = uploadTexture(rgba, width, height);
    }
    std::vector<UnderlayVertex> vertices(positions.size());
    for (size_t i = 0; i < positions.size(); ++i) vertices[i] = {positions[i], glm::vec3(texcoords[i], 0)};
    uploadVertices(underlay, vertices);
    if (!underlay.ibo) glGenBuffers(1, &underlay.ibo);
    glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, underlay.ibo);
    glBufferData(GL_ELEMENT_ARRAY_BUFFER, GLsizeiptr(indices.size() * sizeof(uint32_t)), indices.data(), GL_STATIC_DRAW);
    glBindVertexArray(0);
    state_->shownKey.clear();
    underlay.kind = UnderlayGpu::Kind::Image;
    underlay.count = int(indices.size());
}

void Renderer::uploadUnderlayPoints(UnderlayGpu& underlay, const std::vector<glm::vec3>& positions,
                                    const std::vector<uint8_t>& colours) {
    destroyUnderlay(underlay);
    std::vector<UnderlayVertex> vertices(positions.size());
    for (size_t i = 0; i < positions.size(); ++i)
        vertices[i] = {positions[i], glm::vec3(colours[3 * i], colours[3 * i + 1], colours[3 * i + 2]) / 255.f};
    uploadVertices(underlay, vertices);
    glBindVertexArray(0);
    state_->shownKey.clear();
    underlay.kind = UnderlayGpu::Kind::Points;
    underlay.count = int(positions.size());
}

void Renderer::destroyUnderlay(UnderlayGpu& underlay) {
    if (underlay.texture) glDeleteTextures(1, &underlay.texture);
    if (underlay.vao) glDeleteVertexArrays(1, &underlay.vao);
    if (underlay.vbo) glDeleteBuffers(1, &underlay.vbo);
    if (underlay.ibo) glDeleteBuffers(1, &underlay.ibo);
    underlay.texture = underlay.vao = underlay.vbo = underlay.ibo = 0;
    underlay.count = 0;
}
