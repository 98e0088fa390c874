#pragma once
// Pictures on their way to the graphics card: mipmapped, smooth at a distance. For the thread that owns the GL context.

#include <cstdint>

#include "render/image.h"

uint32_t uploadTexture(const uint8_t* rgba, int width, int height, bool srgb, bool repeat);
uint32_t uploadTexture(const Image& image, bool srgb, bool repeat);  // 0 for an empty picture
