#pragma once

#include <string>
#include <vector>

#include "formats/output_files.h"
#include "formats/scenes/scene_model.h"

// A file name without ending for each of the scene's pictures. .obj and .usda files of one map use it, for they share a folder of
// pictures; .gltf numbers its own.
std::vector<std::string> textureNames(const XScene& scene);

// Copies pictures into a folder beside the scene file that is named after it. Returns for each its path seen from the scene file,
// empty where the picture cannot be had.
std::vector<std::string> copyTextures(const std::vector<TextureRef>& textures, const std::vector<std::string>& names,
                                      const std::string& path, OutputFiles& files);

// Such as "city_textures" for "out/city.obj".
std::string textureFolder(const std::string& path);

// The path of a file beside another.
std::string besideFile(const std::string& path, const std::string& name);
