#pragma once
// Pictures drawn on the CPU: the plan of a map, the start screen's illustrations, the program's mark. None needs a window.

#include <glm/vec2.hpp>
#include <string>
#include <vector>

#include "render/image.h"

struct Network;

// The map from above as a light blueprint, its longer side `size` pixels. Works from the map alone, also a bare terrain.
Image renderBlueprintMap(const Network& map, int size);

Image renderMapIllustration(int width, int height);
Image renderProjectIllustration(int width, int height);

// The product mark as strokes in a square of 64 x 64, y down.
std::vector<std::vector<glm::vec2>> logoMarkFallback();

Image renderIcon(int size);
bool saveIco(const std::string& path);  // every size that desktops ask for
