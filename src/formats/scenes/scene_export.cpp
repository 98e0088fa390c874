#include "formats/scenes/scene_export.h"

#include <algorithm>
#include <filesystem>

#include "formats/scenes/scene_builder.h"
#include "formats/scenes/scene_writers.h"
#include "formats/scenes/semantics_file.h"
#include "services/files.h"

namespace {

ExportStats count(const XScene& scene) {
    ExportStats stats;
    stats.meshCount = int(scene.meshes.size());
    stats.materialCount = int(scene.materials.size());
    stats.textureCount = int(scene.textures.size());
    stats.nodeCount = int(scene.nodes.size());
    for (const XNode& node : scene.nodes)
        for (const XPrim& prim : scene.meshes[node.mesh].prims) {
            stats.vertexCount += prim.positions.size();
            stats.triangleCount += prim.triangles();
        }
    return stats;
}

}  // namespace

bool exportScene(const Network& map, const GeoCache& geo, const std::string& assets, const std::string& path,
                 const ExportOptions& options, std::string* error, ExportStats* stats) {
    const Network::IndexScope index(map);
    const std::string extension = lowerExtension(path);
    const XScene scene = buildScene(map, geo, assets, options);
    if (stats) *stats = count(scene);
    if (options.semantics && extension != ".obj") {
        const std::string truth = std::filesystem::path(path).replace_extension(".semantics.json").string();
        if (!exportSemantics(map, geo, truth, error)) return false;
    }
    if (extension == ".glb" || extension == ".gltf") return writeGLTF(scene, path, extension == ".glb", error);
    if (extension == ".usda") return writeUSDA(scene, path, error);
    if (extension == ".obj") return writeOBJ(scene, path, error);
    if (error) *error = "unknown export format '" + extension + "' (use .glb, .gltf, .obj or .usda)";
    return false;
}
