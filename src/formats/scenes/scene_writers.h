#pragma once
// One writer for each format of 3-D scenes. On failure no file has changed and `error`, which may be null, gets one sentence.

#include <string>

struct XScene;

bool writeGLTF(const XScene& scene, const std::string& path, bool binary, std::string* error);  // .glb, or .gltf and .bin
bool writeOBJ(const XScene& scene, const std::string& path, std::string* error);                // with a .mtl beside it
bool writeUSDA(const XScene& scene, const std::string& path, std::string* error);
