#include <glm/common.hpp>

#include "formats/names.h"
#include "formats/output_files.h"
#include "formats/parallel_text.h"
#include "formats/scenes/scene_model.h"
#include "formats/scenes/scene_textures.h"
#include "formats/scenes/scene_writers.h"
#include "model/number_text.h"

namespace {

// Letters, digits and "_", not beginning with a digit.
std::string primName(const std::string& name) {
    std::string prim = plainName(name);
    for (char& c : prim)
        if (c == '-') c = '_';
    return prim.empty() || (prim[0] >= '0' && prim[0] <= '9') ? "_" + prim : prim;
}

template <class Items>
std::vector<std::string> primNames(const Items& items) {
    std::vector<std::string> names;
    UniqueNames unique;
    for (const auto& item : items) names.push_back(unique.take(primName(item.name)));
    return names;
}

std::string quoted(const std::string& text) {
    std::string out = "\"";
    for (const char c : text) {
        if (c == '"' || c == '\\') out += '\\';
        if (c == '\n')
            out += "\\n";
        else
            out += c;
    }
    return out + '"';
}

// Numbers keep a centimetre, or what `decimals` says, however large the map is.
template <class Vector>
void appendTuple(std::string& text, const Vector& v, int significant = 5, int decimals = 2) {
    text += '(';
    for (int i = 0; i < Vector::length(); ++i) {
        if (i > 0) text += ", ";
        appendScaled(text, v[i], significant, decimals);
    }
    text += ')';
}

template <class Vector>
std::string tuple(const Vector& v, int significant = 5, int decimals = 2) {
    std::string text;
    appendTuple(text, v, significant, decimals);
    return text;
}

class UsdaWriter {
public:
    UsdaWriter(const XScene& scene, const std::vector<std::string>& textures, FileWriter& file)
        : scene_(scene),
          textures_(textures),
          file_(file),
          materials_(primNames(scene.materials)),
          meshes_(primNames(scene.meshes)) {}

    void write() {
        const std::string credit = scene_.attribution.empty() ? "" : " - " + scene_.attribution;
        line(0, "#usda 1.0");
        line(0, "(");
        line(4, "defaultPrim = \"World\"");
        line(4, "metersPerUnit = 1");
        line(4, "upAxis = \"Y\"");
        line(4, "doc = " + quoted("Korvantis export" + credit));
        line(0, ")");
        line(0, "");
        writePrototypes();
        line(0, "def Xform \"World\" (");
        line(4, "kind = \"assembly\"");
        line(0, ")");
        line(0, "{");
        line(4, "def Scope \"Materials\"");
        line(4, "{");
        for (size_t i = 0; i < scene_.materials.size(); ++i) writeMaterial(scene_.materials[i], materials_[i]);
        line(4, "}");
        writeNodes();
        line(0, "}");
    }

private:
    void line(int indent, const std::string& text) { file_.write(std::string(indent, ' ') + text + "\n"); }

    // Meshes that are placed anywhere but at the origin are written once, for all their places.
    void writePrototypes() {
        std::vector<bool> placed(scene_.meshes.size());
        for (const XNode& node : scene_.nodes)
            if (node.matrix != glm::mat4(1)) placed[node.mesh] = true;
        line(0, "class \"_Prototypes\"");
        line(0, "{");
        for (size_t i = 0; i < placed.size(); ++i)
            if (placed[i]) writeXform(meshes_[i], scene_.meshes[i]);
        line(0, "}");
        line(0, "");
    }

    void writeXform(const std::string& name, const XMesh& mesh) {
        line(4, "def Xform \"" + name + "\"");
        line(4, "{");
        for (size_t i = 0; i < mesh.prims.size(); ++i)
            if (mesh.prims[i].indices.size() >= 3) writePrim(mesh.prims[i], i);
        line(4, "}");
    }

    void writeNodes() {
        const std::vector<std::string> names = primNames(scene_.nodes);
        for (size_t i = 0; i < names.size(); ++i) {
            const XNode& node = scene_.nodes[i];
            if (node.matrix == glm::mat4(1))
                writeXform(names[i], scene_.meshes[node.mesh]);
            else
                writeInstance(names[i], node);
        }
    }

    void writeInstance(const std::string& name, const XNode& node) {
        std::string matrix;  // its columns are the rows of USD, which multiplies the other way round
        for (int column = 0; column < 4; ++column) matrix += (column > 0 ? ", " : "") + tuple(node.matrix[column], 6, 3);
        line(4, "def Xform \"" + name + "\" (");
        line(8, "instanceable = true");
        line(8, "prepend references = </_Prototypes/" + meshes_[node.mesh] + ">");
        line(4, ")");
        line(4, "{");
        line(8, "matrix4d xformOp:transform = (" + matrix + ")");
        line(8, "uniform token[] xformOpOrder = [\"xformOp:transform\"]");
        line(4, "}");
    }

    void writeMaterial(const XMat& material, const std::string& name) {
        const std::string path = "</World/Materials/" + name;
        const std::string texture = material.texture >= 0 ? textures_[material.texture] : "";
        line(8, "def Material \"" + name + "\"");
        line(8, "{");
        line(12, "token outputs:surface.connect = " + path + "/Surface.outputs:surface>");
        line(12, "def Shader \"Surface\"");
        line(12, "{");
        line(16, "uniform token info:id = \"UsdPreviewSurface\"");
        if (!texture.empty())
            line(16, "color3f inputs:diffuseColor.connect = " + path + "/Texture.outputs:rgb>");
        else
            line(16, "color3f inputs:diffuseColor = " + tuple(glm::vec3(material.color)));
        if (material.blend) {
            std::string opacity;
            appendGeneral(opacity, material.color.a, 6);
            line(16, "float inputs:opacity = " + opacity);
        } else if (material.mask && !texture.empty()) {
            line(16, "float inputs:opacity.connect = " + path + "/Texture.outputs:a>");
            line(16, "float inputs:opacityThreshold = 0.5");
        }
        line(16, "float inputs:roughness = 0.8");
        line(16, "token outputs:surface");
        line(12, "}");
        if (!texture.empty()) writeTexture(path, texture, material.color);
        line(8, "}");
    }

    void writeTexture(const std::string& path, const std::string& texture, const glm::vec4& colour) {
        const std::string quote = texture.find('@') == texture.npos ? "@" : "@@@";
        line(12, "def Shader \"Texture\"");
        line(12, "{");
        line(16, "uniform token info:id = \"UsdUVTexture\"");
        line(16, "asset inputs:file = " + quote + texture + quote);
        line(16, "float4 inputs:scale = " + tuple(glm::vec4(glm::vec3(colour), 1)));
        line(16, "float2 inputs:st.connect = " + path + "/St.outputs:result>");
        line(16, "token inputs:wrapS = \"repeat\"");
        line(16, "token inputs:wrapT = \"repeat\"");
        line(16, "float3 outputs:rgb");
        line(16, "float outputs:a");
        line(12, "}");
        line(12, "def Shader \"St\"");
        line(12, "{");
        line(16, "uniform token info:id = \"UsdPrimvarReader_float2\"");
        line(16, "string inputs:varname = \"st\"");
        line(16, "float2 outputs:result");
        line(12, "}");
    }

    template <class Element>
    void writeArray(const std::string& head, size_t count, const Element& element, const std::string& tail = "]") {
        file_.write(std::string(12, ' ') + head + " = [");
        writeInParallel(file_, count, [&](std::string& text, size_t i) {
            if (i > 0) text += ", ";
            element(text, i);
        });
        file_.write(tail + "\n");
    }

    template <class Element>
    void writePerVertex(const std::string& head, size_t count, const Element& element) {
        writeArray(head, count, element, "] (");
        line(16, "interpolation = \"vertex\"");
        line(12, ")");
    }

    void writePrim(const XPrim& prim, size_t index) {
        glm::vec3 low(1e30f), high(-1e30f);
        for (const glm::vec3& p : prim.positions) {
            low = glm::min(low, p);
            high = glm::max(high, p);
        }
        const std::string& material = materials_[prim.material];
        line(8, "def Mesh \"" + material + "_" + std::to_string(index) + "\" (");
        line(12, "prepend apiSchemas = [\"MaterialBindingAPI\"]");
        line(8, ")");
        line(8, "{");
        line(12, "float3[] extent = [" + tuple(low) + ", " + tuple(high) + "]");
        writeArray("int[] faceVertexCounts", prim.triangles(), [](std::string& text, size_t) { text += '3'; });
        writeArray("int[] faceVertexIndices", 3 * prim.triangles(),
                   [&](std::string& text, size_t i) { text += std::to_string(prim.indices[i]); });
        writeArray("point3f[] points", prim.positions.size(),
                   [&](std::string& text, size_t i) { appendTuple(text, prim.positions[i]); });
        writePerVertex("normal3f[] normals", prim.normals.size(),
                       [&](std::string& text, size_t i) { appendTuple(text, prim.normals[i]); });
        writePerVertex("texCoord2f[] primvars:st", prim.uvs.size(),
                       [&](std::string& text, size_t i) { appendTuple(text, glm::vec2(prim.uvs[i].x, 1 - prim.uvs[i].y)); });
        line(12, "uniform token subdivisionScheme = \"none\"");
        line(12, "uniform bool doubleSided = 1");
        line(12, "rel material:binding = </World/Materials/" + material + ">");
        line(8, "}");
    }

    const XScene& scene_;
    const std::vector<std::string>& textures_;  // paths from the layer; empty = not there
    FileWriter& file_;
    const std::vector<std::string> materials_, meshes_;  // names of their prims
};

}  // namespace

void writeUSDA(const XScene& scene, const std::string& path, OutputFiles& files) {
    FileWriter& file = files.add(path);
    if (!file.opened()) return;
    const std::vector<std::string> textures = copyTextures(scene.textures, textureNames(scene), path, files);
    UsdaWriter(scene, textures, file).write();
}
