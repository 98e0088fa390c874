#include <glm/geometric.hpp>
#include <glm/mat3x3.hpp>
#include <glm/matrix.hpp>

#include "formats/item_text.h"
#include "formats/names.h"
#include "formats/output_files.h"
#include "formats/scenes/scene_model.h"
#include "formats/scenes/scene_textures.h"
#include "formats/scenes/scene_writers.h"
#include "model/number_text.h"

namespace {

// Materials are found by their names, so no two may share one.
std::vector<std::string> materialNames(const XScene& scene) {
    std::vector<std::string> names;
    UniqueNames unique;
    for (const XMat& material : scene.materials) names.push_back(unique.take(material.name));
    return names;
}

std::string materialLibrary(const XScene& scene, const std::vector<std::string>& names,
                            const std::vector<std::string>& textures) {
    std::string text = "# Korvantis export\n";
    for (size_t i = 0; i < scene.materials.size(); ++i) {
        const XMat& material = scene.materials[i];
        text += "\nnewmtl " + names[i] + "\nKa 0 0 0\nKd";
        for (int k = 0; k < 3; ++k) appendGeneral(text += ' ', material.color[k], 6);
        text += "\nKs 0.05 0.05 0.05\nNs 16\nillum 2\nd ";
        appendGeneral(text, material.blend ? material.color.a : 1, 6);
        text += '\n';
        if (material.texture < 0 || textures[material.texture].empty()) continue;
        text += "map_Kd " + textures[material.texture] + "\n";
        if (material.mask) text += "map_d " + textures[material.texture] + "\n";
    }
    return text;
}

void appendVector(std::string& text, const char* keyword, const glm::vec3& v) {
    text += keyword;
    for (int k = 0; k < 3; ++k) appendFixed(text += ' ', v[k], 4);
    text += '\n';
}

// `first` is the number of its first vertex, which are counted through the whole file.
void writePrim(FileWriter& file, const XPrim& prim, const glm::mat4& matrix, size_t first) {
    const bool moved = matrix != glm::mat4(1);
    const glm::mat3 turn = glm::transpose(glm::inverse(glm::mat3(matrix)));
    writeItems(file, prim.positions.size(), [&](std::string& text, size_t i) {
        const glm::vec3& p = prim.positions[i];
        appendVector(text, "v", moved ? glm::vec3(matrix * glm::vec4(p, 1)) : p);
    });
    writeItems(file, prim.uvs.size(), [&](std::string& text, size_t i) {
        appendFixed(text += "vt ", prim.uvs[i].x, 5);
        appendFixed(text += ' ', 1 - prim.uvs[i].y, 5);
        text += '\n';
    });
    writeItems(file, prim.normals.size(), [&](std::string& text, size_t i) {
        appendVector(text, "vn", moved ? glm::normalize(turn * prim.normals[i]) : prim.normals[i]);
    });
    writeItems(file, prim.triangles(), [&](std::string& text, size_t i) {
        text += 'f';
        for (size_t corner = 3 * i; corner < 3 * i + 3; ++corner) {
            const std::string number = std::to_string(first + prim.indices[corner]);
            text += ' ' + number + '/' + number + '/' + number;
        }
        text += '\n';
    });
}

}  // namespace

void writeOBJ(const XScene& scene, const std::string& path, OutputFiles& files) {
    FileWriter& file = files.add(path);
    const std::string library = stemOf(path) + ".mtl";
    const std::vector<std::string> names = materialNames(scene);
    files.add(besideFile(path, library), materialLibrary(scene, names, copyTextures(scene, path, files)));
    if (!files.opened()) return;

    file.write("# Korvantis export (Y up, metres)\nmtllib " + library + "\n");
    size_t vertex = 1;
    for (const XNode& node : scene.nodes) {
        file.write("\no " + node.name + "\n");
        for (const XPrim& prim : scene.meshes[node.mesh].prims) {
            file.write("usemtl " + names[prim.material] + "\n");
            writePrim(file, prim, node.matrix, vertex);
            vertex += prim.positions.size();
        }
    }
}
