#include <glm/geometric.hpp>
#include <glm/mat3x3.hpp>
#include <glm/matrix.hpp>

#include "export/names.h"
#include "export/number_text.h"
#include "export/output_files.h"
#include "export/scene_model.h"
#include "export/scene_textures.h"
#include "export/scene_writers.h"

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

class ObjWriter {
public:
    explicit ObjWriter(FileWriter& file) : file_(file) {}

    void write(const XPrim& prim, const glm::mat4& matrix) {
        const bool moved = matrix != glm::mat4(1);
        const glm::mat3 turn = glm::transpose(glm::inverse(glm::mat3(matrix)));
        for (const glm::vec3& p : prim.positions) writeVector("v", moved ? glm::vec3(matrix * glm::vec4(p, 1)) : p);
        for (const glm::vec2& uv : prim.uvs) {
            appendFixed(text_ += "vt ", uv.x, 5);
            appendFixed(text_ += ' ', 1 - uv.y, 5);
            endLine();
        }
        for (const glm::vec3& n : prim.normals) writeVector("vn", moved ? glm::normalize(turn * n) : n);
        for (size_t i = 0; i + 2 < prim.indices.size(); i += 3) {
            text_ += 'f';
            for (size_t corner = i; corner < i + 3; ++corner) {
                const std::string number = std::to_string(first_ + prim.indices[corner]);
                text_ += ' ' + number + '/' + number + '/' + number;
            }
            endLine();
        }
        first_ += prim.positions.size();
    }

    void write(const std::string& line) {
        text_ += line;
        endLine();
    }

    void end() { file_.write(text_); }

private:
    void writeVector(const char* keyword, const glm::vec3& v) {
        text_ += keyword;
        for (int k = 0; k < 3; ++k) appendFixed(text_ += ' ', v[k], 4);
        endLine();
    }

    void endLine() {
        constexpr size_t kPiece = 1 << 16;
        text_ += '\n';
        if (text_.size() < kPiece) return;
        file_.write(text_);
        text_.clear();
    }

    FileWriter& file_;
    std::string text_;
    size_t first_ = 1;  // vertices are counted through the whole file
};

}  // namespace

bool writeOBJ(const XScene& scene, const std::string& path, std::string* error) {
    OutputFiles files(path);
    FileWriter& file = files.add(path);
    const std::string library = stemOf(path) + ".mtl";
    const std::vector<std::string> names = materialNames(scene);
    files.add(besideFile(path, library), materialLibrary(scene, names, copyTextures(scene, path, files)));
    if (!files.opened()) return files.commit(error);

    ObjWriter writer(file);
    writer.write("# Korvantis export (Y up, metres)");
    writer.write("mtllib " + library);
    for (const XNode& node : scene.nodes) {
        writer.write("\no " + node.name);
        for (const XPrim& prim : scene.meshes[node.mesh].prims) {
            writer.write("usemtl " + names[prim.material]);
            writer.write(prim, node.matrix);
        }
    }
    writer.end();
    return files.commit(error);
}
