#pragma once
// The catalogue's models, loaded when first asked for. For the thread that owns the GL context.

#include <array>
#include <glm/vec3.hpp>
#include <glm/vec4.hpp>
#include <memory>
#include <optional>
#include <vector>

#include "geometry/gpu_mesh.h"

struct Model {
    struct Part {
        GpuMesh mesh;
        uint32_t texture = 0;  // GL name, 0 = none
    };

    std::vector<Part> parts;
    glm::vec3 boundsMin{0}, boundsMax{0};  // model units
    int triangles = 0;
    // Band b: the plan rectangle (min x, min z, max x, max z) of the lowest b + 1 eighths; min above max when empty.
    std::array<glm::vec4, 8> footprint{};
};

// Without its parts, only as large as it is: for every thread, and without a window. Nothing when it does not load.
std::optional<Model> measuredModel(int index);

class ModelLib {
public:
    const Model* get(int index);  // null for a bad index or a model that does not load; both are remembered
    void release();

private:
    std::vector<std::unique_ptr<Model>> models_;
    std::vector<bool> tried_;
};
