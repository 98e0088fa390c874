#include <array>
#include <cmath>
#include <cstdio>
#include <glm/common.hpp>
#include <glm/geometric.hpp>
#include <glm/mat3x3.hpp>
#include <glm/matrix.hpp>
#include <map>
#include <tuple>

#include "formats/names.h"
#include "formats/output_files.h"
#include "formats/parallel_text.h"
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

// What a colour makes of a byte of a picture, each in the way that it is stored.
std::array<uint8_t, 256> tinted(float tint) {
    constexpr float kGamma = 2.2f;
    std::array<uint8_t, 256> out;
    for (int i = 0; i < 256; ++i) {
        const float light = std::pow(float(i) / 255, kGamma) * tint;
        out[i] = uint8_t(std::lround(255 * std::pow(glm::clamp(light, 0.f, 1.f), 1 / kGamma)));
    }
    return out;
}

TextureRef tinted(const TextureRef& texture, const glm::vec3& tint) {
    TextureRef out;
    if (!decodeTexture(texture, out.rgba, out.width, out.height)) return texture;
    const std::array<uint8_t, 256> red = tinted(tint.r), green = tinted(tint.g), blue = tinted(tint.b);
    for (size_t i = 0; i + 3 < out.rgba.size(); i += 4) {
        out.rgba[i] = red[out.rgba[i]];
        out.rgba[i + 1] = green[out.rgba[i + 1]];
        out.rgba[i + 2] = blue[out.rgba[i + 2]];
    }
    return out;
}

// The scene's looks without colours beside pictures: programs that read the format show one or the other.
struct Looks {
    std::vector<XMat> materials;
    std::vector<TextureRef> textures;
    std::vector<std::string> names;  // of the textures
};

std::string tintedName(const std::string& name, const glm::vec3& tint) {
    char colour[24];
    std::snprintf(colour, sizeof colour, "_%02x%02x%02x", int(std::lround(255 * glm::clamp(tint.r, 0.f, 1.f))),
                  int(std::lround(255 * glm::clamp(tint.g, 0.f, 1.f))), int(std::lround(255 * glm::clamp(tint.b, 0.f, 1.f))));
    return name + colour;
}

Looks paintedInto(const XScene& scene) {
    Looks looks{scene.materials, {}, {}};
    const std::vector<std::string> plain = textureNames(scene);
    UniqueNames unique;
    std::map<std::tuple<int, float, float, float>, int> known;
    for (XMat& material : looks.materials) {
        if (material.texture < 0) continue;
        const glm::vec3 tint(material.color);
        const auto [place, isNew] = known.try_emplace({material.texture, tint.r, tint.g, tint.b}, int(looks.textures.size()));
        const TextureRef& texture = scene.textures[material.texture];
        if (isNew) {
            const bool asItIs = tint == glm::vec3(1);
            const std::string& name = plain[material.texture];
            looks.textures.push_back(asItIs ? texture : tinted(texture, tint));
            looks.names.push_back(unique.take(asItIs ? name : tintedName(name, tint)));
        }
        material.texture = place->second;
        material.color = glm::vec4(1, 1, 1, material.color.a);
    }
    return looks;
}

std::string materialLibrary(const std::vector<XMat>& materials, const std::vector<std::string>& names,
                            const std::vector<std::string>& textures) {
    std::string text = "# Korvantis export\n";
    for (size_t i = 0; i < materials.size(); ++i) {
        const XMat& material = materials[i];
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
    writeInParallel(file, prim.positions.size(), [&](std::string& text, size_t i) {
        const glm::vec3& p = prim.positions[i];
        appendVector(text, "v", moved ? glm::vec3(matrix * glm::vec4(p, 1)) : p);
    });
    writeInParallel(file, prim.uvs.size(), [&](std::string& text, size_t i) {
        appendFixed(text += "vt ", prim.uvs[i].x, 5);
        appendFixed(text += ' ', 1 - prim.uvs[i].y, 5);
        text += '\n';
    });
    writeInParallel(file, prim.normals.size(), [&](std::string& text, size_t i) {
        appendVector(text, "vn", moved ? glm::normalize(turn * prim.normals[i]) : prim.normals[i]);
    });
    writeInParallel(file, prim.triangles(), [&](std::string& text, size_t i) {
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
    const Looks looks = paintedInto(scene);
    const std::vector<std::string> pictures = copyTextures(looks.textures, looks.names, path, files);
    files.add(besideFile(path, library), materialLibrary(looks.materials, names, pictures));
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
