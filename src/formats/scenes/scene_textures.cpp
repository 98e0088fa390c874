#include "formats/scenes/scene_textures.h"

#include <filesystem>

#include "formats/names.h"

std::string textureFolder(const std::string& path) { return stemOf(path) + "_textures"; }

std::string besideFile(const std::string& path, const std::string& name) {
    return (std::filesystem::path(path).parent_path() / name).string();
}

std::vector<std::string> textureNames(const XScene& scene) {
    std::vector<std::string> names;
    UniqueNames unique;
    for (const TextureRef& texture : scene.textures) {
        // One inside a model is named after both, such as "car.glb#*0".
        const std::filesystem::path inside = std::filesystem::path(texture.name).filename();
        names.push_back(unique.take(plainName(texture.path.empty() ? inside.string() : stemOf(texture.path))));
    }
    return names;
}

std::vector<std::string> copyTextures(const std::vector<TextureRef>& textures, const std::vector<std::string>& names,
                                      const std::string& path, OutputFiles& files) {
    std::vector<std::string> places;
    for (size_t i = 0; i < textures.size(); ++i) {
        std::string& place = places.emplace_back();
        std::vector<uint8_t> bytes;
        std::string kind;
        if (!textureFileBytes(textures[i], bytes, kind)) continue;
        place = textureFolder(path) + "/" + names[i] + "." + kind;
        files.add(besideFile(path, place), {reinterpret_cast<const char*>(bytes.data()), bytes.size()});
    }
    return places;
}
