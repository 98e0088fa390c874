#pragma once
// Pictures on their way to the graphics card: mipmapped, smooth at a distance. For the thread that owns the GL context.

#include <cstdint>
#include <string>

#include "render/image.h"

struct TextureUse {
    bool srgb = false;  // colours to light, not to show as they are
    bool repeat = false;
};
uint32_t uploadTexture(const uint8_t* rgba, int width, int height, TextureUse use = {});
uint32_t uploadTexture(const Image& image, TextureUse use = {});  // 0 for an empty picture
uint32_t loadTextureFile(const std::string& path, bool srgb);     // 0 and a log line when it fails
