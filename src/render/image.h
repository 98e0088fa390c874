#pragma once
// Pictures in memory, four bytes a pixel, the top row first.

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

struct Image {
    int width = 0, height = 0;
    std::vector<uint8_t> rgba;

    Image() = default;
    Image(int w, int h) : width(w), height(h), rgba(size_t(w) * h * 4) {}
    bool empty() const { return rgba.empty(); }
    uint8_t* pixel(int x, int y) { return &rgba[(size_t(y) * width + x) * 4]; }
    const uint8_t* pixel(int x, int y) const { return &rgba[(size_t(y) * width + x) * 4]; }
};

// Any common picture format, from memory.
bool decodeImage(Image& image, const void* bytes, size_t size);
std::string encodePng(const Image& image);  // "" for an empty picture

bool loadPng(Image& image, const std::string& path);
bool savePng(const Image& image, const std::string& path);  // false when empty or not written

// A light drawing for dark surroundings: lightness inverted, hue kept.
void invertLightness(Image& image);
