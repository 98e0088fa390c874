#pragma once
// The renderer's GLSL. Every scene shader can draw all three looks; `uLook` chooses.

#include <string>

namespace shaders {

// Values of `uLook`.
inline constexpr int kRendered = 0, kLinework = 1, kSemantic = 2;

std::string surfaceVertex();
std::string surfaceFragment();
std::string waterFragment();
std::string paintVertex();
std::string paintLabelGeometry();  // between the two, for the semantic look
std::string paintFragment();
std::string modelVertex();
std::string modelFragment();
std::string skyVertex();  // also for every other picture-filling pass
std::string skyFragment();
std::string outlineFragment();
std::string plainVertex();
std::string plainFragment();
std::string underlayVertex();
std::string underlayFragment();

}  // namespace shaders
