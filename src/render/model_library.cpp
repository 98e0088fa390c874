#include "render/model_library.h"

#include <epoxy/gl.h>

#include <algorithm>
#include <glm/common.hpp>

#include "model/catalog.h"
#include "render/model_data.h"
#include "render/texture.h"
#include "services/diag.h"

namespace {

struct GpuVertex {
    glm::vec3 pos;
    glm::vec3 normal;
    glm::vec2 uv;
    glm::vec3 colour;
};

// What is drawn with one call: all parts without a texture together, since their colour is in their vertices.
struct Batch {
    std::vector<GpuVertex> vertices;
    std::vector<uint32_t> indices;
    int texture = -1;
};

std::vector<Batch> batchesOf(const ModelData& data) {
    std::vector<Batch> batches;
    for (const ModelPart& part : data.parts) {
        auto batch = std::find_if(batches.begin(), batches.end(), [&](const Batch& b) { return b.texture == part.texture; });
        if (batch == batches.end()) {
            batches.emplace_back().texture = part.texture;
            batch = batches.end() - 1;
        }
        const auto base = uint32_t(batch->vertices.size());
        for (const ModelVertex& v : part.vertices) batch->vertices.push_back({v.pos, v.normal, v.uv, part.color});
        for (const uint32_t index : part.indices) batch->indices.push_back(base + index);
    }
    return batches;
}

// Position, normal, texture coordinate and colour at locations 0 to 3.
GpuMesh uploadBatch(const Batch& part) {
    GpuMesh mesh;
    glGenVertexArrays(1, &mesh.vao);
    glGenBuffers(1, &mesh.vbo);
    glGenBuffers(1, &mesh.ibo);
    glBindVertexArray(mesh.vao);
    glBindBuffer(GL_ARRAY_BUFFER, mesh.vbo);
    glBufferData(GL_ARRAY_BUFFER, GLsizeiptr(part.vertices.size() * sizeof(GpuVertex)), part.vertices.data(), GL_STATIC_DRAW);
    glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, mesh.ibo);
    glBufferData(GL_ELEMENT_ARRAY_BUFFER, GLsizeiptr(part.indices.size() * 4), part.indices.data(), GL_STATIC_DRAW);
    const struct {
        GLint size;
        size_t offset;
    } attributes[] = {{3, offsetof(GpuVertex, pos)},
                      {3, offsetof(GpuVertex, normal)},
                      {2, offsetof(GpuVertex, uv)},
                      {3, offsetof(GpuVertex, colour)}};
    for (GLuint i = 0; i < 4; ++i) {
        glEnableVertexAttribArray(i);
        glVertexAttribPointer(i, attributes[i].size, GL_FLOAT, GL_FALSE, sizeof(GpuVertex),
                              reinterpret_cast<const void*>(attributes[i].offset));
    }
    glBindVertexArray(0);
    mesh.indexCount = int(part.indices.size());
    return mesh;
}

void measure(const ModelData& data, Model& model) {
    glm::vec3 low(1e30f), high(-1e30f);
    for (const ModelPart& part : data.parts)
        for (const ModelVertex& vertex : part.vertices) {
            low = glm::min(low, vertex.pos);
            high = glm::max(high, vertex.pos);
        }
    model.boundsMin = low;
    model.boundsMax = high;
    model.footprint.fill(glm::vec4(1e30f, 1e30f, -1e30f, -1e30f));
    const float height = std::max(high.y - low.y, 1e-6f);
    for (const ModelPart& part : data.parts)
        for (const ModelVertex& vertex : part.vertices) {
            const int eighth = std::clamp(int((vertex.pos.y - low.y) / height * 8), 0, 7);
            for (int band = eighth; band < 8; ++band) {
                glm::vec4& box = model.footprint[band];
                box = {std::min(box.x, vertex.pos.x), std::min(box.y, vertex.pos.z), std::max(box.z, vertex.pos.x),
                       std::max(box.w, vertex.pos.z)};
            }
        }
}

// GL names, 0 for a picture that cannot be read.
std::vector<uint32_t> uploadTextures(const ModelData& data) {
    std::vector<uint32_t> uploaded;
    for (const TextureRef& texture : data.textures) {
        Image image;
        const bool read = decodeTexture(texture, image.rgba, image.width, image.height);
        uploaded.push_back(read ? uploadTexture(image, {.srgb = true, .repeat = true}) : 0);
    }
    return uploaded;
}

bool readModel(int index, ModelData& data) {
    if (index < 0 || index >= int(catalog().size())) return false;
    const CatalogEntry& entry = catalog()[index];
    std::string error;
    if (loadModelData(catalogRoot() + "/" + entry.file, catalogRoot() + "/" + entry.pack, data, &error)) return true;
    diag::log("The model %s does not load: %s", entry.key.c_str(), error.c_str());
    return false;
}

std::unique_ptr<Model> loadModel(int index) {
    ModelData data;
    if (!readModel(index, data)) return nullptr;
    auto model = std::make_unique<Model>();
    measure(data, *model);
    const std::vector<uint32_t> textures = uploadTextures(data);
    for (const Batch& batch : batchesOf(data)) {
        model->parts.push_back({uploadBatch(batch), batch.texture < 0 ? 0 : textures[batch.texture]});
        model->triangles += int(batch.indices.size() / 3);
    }
    return model;
}

}  // namespace

std::optional<Model> measuredModel(int index) {
    ModelData data;
    if (!readModel(index, data)) return {};
    Model model;
    measure(data, model);
    return model;
}

const Model* ModelLib::get(int index) {
    if (index < 0 || index >= int(catalog().size())) return nullptr;
    if (models_.size() < catalog().size()) {
        models_.resize(catalog().size());
        tried_.resize(catalog().size());
    }
    if (!tried_[index]) {
        tried_[index] = true;
        models_[index] = loadModel(index);
    }
    return models_[index].get();
}

void ModelLib::release() {
    std::vector<uint32_t> textures;  // parts share them
    for (const auto& model : models_) {
        if (!model) continue;
        for (Model::Part& part : model->parts) {
            part.mesh.destroy();
            if (part.texture) textures.push_back(part.texture);
        }
    }
    std::sort(textures.begin(), textures.end());
    textures.erase(std::unique(textures.begin(), textures.end()), textures.end());
    if (!textures.empty()) glDeleteTextures(GLsizei(textures.size()), textures.data());
    models_.clear();
    tried_.clear();
}
