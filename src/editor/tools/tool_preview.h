#pragma once

#include "geometry/mesh.h"

// What a tool shows of its effect in this frame.
struct ToolPreview {
    MeshData mesh;
    bool shown = false;
};
