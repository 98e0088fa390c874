#include "formats/scenes/scene_model.h"

#include <algorithm>

uint32_t XPrim::add(const glm::vec3& position, const glm::vec3& normal, const glm::vec2& uv) {
    positions.push_back(position);
    normals.push_back(normal);
    uvs.push_back(uv);
    return uint32_t(positions.size()) - 1;
}

void XPrim::reserve(size_t corners) {
    positions.reserve(corners);
    normals.reserve(corners);
    uvs.reserve(corners);
    indices.reserve(corners);
}

XPrim& XMesh::prim(int material) {
    const auto known = std::find_if(prims.begin(), prims.end(), [&](const XPrim& prim) { return prim.material == material; });
    if (known != prims.end()) return *known;
    prims.emplace_back().material = material;
    return prims.back();
}

int XScene::texture(const TextureRef& texture) {
    const auto [entry, isNew] = textureByKey.try_emplace(texture.name, int(textures.size()));
    if (isNew) textures.push_back(texture);
    return entry->second;
}

int XScene::textureFile(const std::string& path) {
    TextureRef file;
    file.name = file.path = path;
    return texture(file);
}

int XScene::mat(const std::string& key, const XMat& material) {
    const auto [entry, isNew] = materialByName.try_emplace(key, int(materials.size()));
    if (isNew) materials.push_back(material);
    return entry->second;
}

XMesh& XScene::staticMesh(const std::string& name) {
    const auto [entry, isNew] = staticMeshByName.try_emplace(name, int(meshes.size()));
    if (isNew) {
        XNode& node = nodes.emplace_back();
        node.name = name;
        node.mesh = int(meshes.size());
        meshes.emplace_back().name = name;
    }
    return meshes[entry->second];
}
