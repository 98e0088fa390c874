#pragma once
// What a surface of the road meshes is, told by its material and colour: for exports and for the semantic look.

#include <glm/vec3.hpp>
#include <string>
#include <vector>

#include "model/semantics.h"

struct SurfaceLook {
    int material;
    glm::vec3 tint;
    std::string name;
    SemClass semantic;
    SensorMat sensor;
};

// The first that matches a surface says what it is. Others are what their material is.
const std::vector<SurfaceLook>& surfaceLooks();
inline constexpr float kSameTint = 0.01f;  // how far a colour may be from one that matches

const SurfaceLook* surfaceLook(int material, const glm::vec3& tint);  // null when none matches
