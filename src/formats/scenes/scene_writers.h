#pragma once
// One writer for each format of 3-D scenes. They add their files to those of the export, which appear when it is committed.

#include <string>

class OutputFiles;
struct XScene;

// .glb, or .gltf and .bin. False, with a sentence in `error`, which may be null, when the scene is too large for a .glb.
bool writeGLTF(const XScene& scene, const std::string& path, bool binary, OutputFiles& files, std::string* error);
void writeOBJ(const XScene& scene, const std::string& path, OutputFiles& files);  // with a .mtl beside it
void writeUSDA(const XScene& scene, const std::string& path, OutputFiles& files);
