#pragma once
// The maps of a project as small pictures, drawn on the CPU.

#include "project/project.h"
#include "render/image.h"

// A map from above as in an atlas: green lowland, brown hills. Its longer side is `size` pixels.
Image renderMinimap(const Network& map, int size);

// All maps where they lie, as a light blueprint with a longer side of `size` pixels.
Image renderBlueprintProject(const Project& project, int size);
