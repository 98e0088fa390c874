#include "formats/scenes/scene_export.h"

#include <algorithm>
#include <filesystem>

#include "formats/output_files.h"
#include "formats/scenes/scene_builder.h"
#include "formats/scenes/scene_surfaces.h"
#include "formats/scenes/scene_terrain.h"
#include "formats/scenes/scene_writers.h"
#include "formats/scenes/semantics_file.h"
#include "services/files.h"

namespace {

constexpr const char* kEndings[] = {".glb", ".gltf", ".obj", ".usda"};
constexpr uint64_t kMostOfCell = 100;  // bytes that a cell of the ground takes: a vertex and two triangles, and what openings add

ExportStats count(const XScene& scene) {
    ExportStats stats;
    stats.meshCount = int(scene.meshes.size());
    stats.materialCount = int(scene.materials.size());
    stats.textureCount = int(scene.textures.size());
    stats.nodeCount = int(scene.nodes.size());
    stats.lostModels = scene.lostModels;
    for (const XNode& node : scene.nodes)
        for (const XPrim& prim : scene.meshes[node.mesh].prims) {
            stats.vertexCount += prim.positions.size();
            stats.triangleCount += prim.triangles();
        }
    return stats;
}

// A city would take minutes and 12 GB to find out that no .glb holds it. Models are few, for each stands in the file once.
bool sceneFitsGlb(const Network& map, const GeoCache& geo, const ExportOptions& options, const std::string& path,
                  std::string* error) {
    uint64_t bytes = 0;
    XPrim part;  // made, measured and forgotten
    const auto measure = [&] {
        bytes += bytesOf(part);
        part.positions.clear(), part.normals.clear(), part.uvs.clear(), part.entityIds.clear(), part.indices.clear();
    };
    const auto add = [&](const MeshData& mesh) {
        bytes += surfaceBytes(mesh);
        if (!options.markings) return;
        addPaint(part, mesh, 0, uint32_t(mesh.markIndices.size()), 0);
        measure();
    };
    for (const auto& [id, road] : geo.roads) add(road.mesh);
    for (const auto& [id, node] : geo.nodes) add(node.mesh);
    // The ground takes longer to make, and rarely decides.
    const uint64_t most = uint64_t(map.terrain.resX) * map.terrain.resZ * kMostOfCell;
    std::string ignored;
    if (options.terrain && fitsGlb(bytes, path, &ignored) && !fitsGlb(bytes + most, path, &ignored)) {
        addGround(part, map.terrain, geo);
        measure();
    }
    return fitsGlb(bytes, path, error);
}

bool write(const XScene& scene, const std::string& path, const std::string& extension, OutputFiles& files, std::string* error) {
    if (extension == ".glb" || extension == ".gltf") return writeGLTF(scene, path, extension == ".glb", files, error);
    extension == ".obj" ? writeOBJ(scene, path, files) : writeUSDA(scene, path, files);
    return true;
}

}  // namespace

bool exportScene(const Network& map, const GeoCache& geo, const std::string& assets, const std::string& path,
                 const ExportOptions& options, std::string* error, ExportStats* stats) {
    const std::string extension = lowerExtension(path);
    if (std::ranges::find(kEndings, extension) == std::end(kEndings))
        return fail(error, "unknown export format '" + extension + "' (use .glb, .gltf, .obj or .usda)");
    const Network::IndexScope index(map);
    if (extension == ".glb" && !sceneFitsGlb(map, geo, options, path, error)) return false;
    const XScene scene = buildScene(map, geo, assets, options);
    if (stats) *stats = count(scene);
    OutputFiles files(path);
    if (!write(scene, path, extension, files, error)) return false;
    if (options.semantics && extension != ".obj")
        writeSemantics(map, geo, files.add(std::filesystem::path(path).replace_extension(".semantics.json").string()));
    return files.commit(error);
}
