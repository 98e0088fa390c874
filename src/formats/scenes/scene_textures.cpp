#include "formats/scenes/scene_textures.h"

#include <filesystem>

#include "formats/names.h"

std::string textureFolder(const std::string& path) { return stemOf(path) + "_textures"; }

std::string besideFile(const std::string& path, const std::string& name) {
    return (std::filesystem::path(path).parent_path() / name).string();
}

std::vector<std::string> copyTextures(const XScene& scene, const std::string& path, OutputFiles& files) {
    std::vector<std::string> names;
    UniqueNames fileNames;
    for (const TextureRef& texture : scene.textures) {
        std::string& name = names.emplace_back();
        std::vector<uint8_t> bytes;
        std::string kind;
        if (!textureFileBytes(texture, bytes, kind)) continue;
        const std::string base = texture.path.empty() ? "embedded" + std::to_string(names.size() - 1) : stemOf(texture.path);
        name = textureFolder(path) + "/" + fileNames.take(plainName(base), "." + kind);
        files.add(besideFile(path, name), {reinterpret_cast<const char*>(bytes.data()), bytes.size()});
    }
    return names;
}
