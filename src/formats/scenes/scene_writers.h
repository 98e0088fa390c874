#pragma once
// One writer for each format of 3-D scenes. They add their files to those of the export, which appear when it is committed.

#include <cstdint>
#include <string>

class OutputFiles;
struct XScene;

// Whether a .glb can hold so many bytes; if not, `error`, which may be null, gets a sentence.
bool fitsGlb(uint64_t bytes, const std::string& path, std::string* error);

// .glb, or .gltf and .bin. False, with a sentence in `error`, which may be null, when the scene is too large for a .glb.
bool writeGLTF(const XScene& scene, const std::string& path, bool binary, OutputFiles& files, std::string* error);
void writeOBJ(const XScene& scene, const std::string& path, OutputFiles& files);  // with a .mtl beside it
void writeUSDA(const XScene& scene, const std::string& path, OutputFiles& files);
