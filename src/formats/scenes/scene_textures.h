#pragma once

#include <string>
#include <vector>

#include "formats/output_files.h"
#include "formats/scenes/scene_model.h"

// Copies the scene's pictures into a folder beside the scene file that is named after it. Returns for each texture its path seen
// from the scene file, empty where the picture cannot be had.
std::vector<std::string> copyTextures(const XScene& scene, const std::string& path, OutputFiles& files);

// Such as "city_textures" for "out/city.obj".
std::string textureFolder(const std::string& path);

// The path of a file beside another.
std::string besideFile(const std::string& path, const std::string& name);
