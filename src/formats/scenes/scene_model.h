#pragma once
// What every 3-D export goes through: named meshes with materials and textures, placed by nodes. Metres, y up, as in the map.

#include <array>
#include <cstdint>
#include <glm/mat4x4.hpp>
#include <glm/vec2.hpp>
#include <glm/vec3.hpp>
#include <glm/vec4.hpp>
#include <map>
#include <memory>
#include <nlohmann/json_fwd.hpp>
#include <set>
#include <string>
#include <vector>

#include "render/model_data.h"

// What a material or a node is to a sensor. Thousands of nodes share one object; null = nothing.
using XExtras = std::shared_ptr<const nlohmann::json>;

struct XMat {
    std::string name;  // need not be unique
    glm::vec4 color{1};
    int texture = -1;
    bool mask = false;   // the texture's alpha cuts the shape out
    bool blend = false;  // see-through by the colour's alpha
    XExtras extras = nullptr;
};

// The triangles of one material.
struct XPrim {
    int material = 0;
    std::vector<float> entityIds;  // of the marking that each vertex belongs to; or empty
    std::vector<glm::vec3> positions, normals;
    std::vector<glm::vec2> uvs;  // v runs down the picture
    std::vector<uint32_t> indices;

    uint32_t add(const glm::vec3& position, const glm::vec3& normal, const glm::vec2& uv);
    void reserve(size_t corners);  // of triangles that share no vertices
    size_t triangles() const { return indices.size() / 3; }
};

struct XMesh {
    std::string name;
    std::vector<XPrim> prims;  // at most one for each material

    XPrim& prim(int material);  // valid until the next is added
};

struct XNode {
    std::string name;
    int mesh = 0;
    glm::mat4 matrix{1};
    XExtras extras = nullptr;
};

struct XScene {
    std::string attribution;
    std::vector<TextureRef> textures;
    std::vector<XMat> materials;
    std::vector<XMesh> meshes;
    std::vector<XNode> nodes;
    std::set<std::string> lostModels;  // keys of those that should stand here, and are not installed or can't be read

    std::map<std::string, int> textureByKey;  // by `TextureRef::name`
    std::map<std::string, int> materialByName;
    std::map<std::string, int> staticMeshByName;

    // Each adds what is new under its key and returns the index.
    int texture(const TextureRef& texture);
    int textureFile(const std::string& path);
    int mat(const std::string& key, const XMat& material);

    // A mesh that stands in the world as it is. Valid until the next mesh is added.
    XMesh& staticMesh(const std::string& name);
};
