#include "render/image.h"

#include <algorithm>

#include <stb/stb_image.h>
#include <stb/stb_image_write.h>

#include "services/files.h"

bool decodeImage(Image& image, const void* bytes, size_t size) {
    const auto* file = static_cast<const stbi_uc*>(bytes);
    // The decoder reads past the end of PPM pictures of 16 bits, and never ends in a Radiance picture that was cut off.
    const bool deepPnm = size > 0 && file[0] == 'P' && stbi_is_16_bit_from_memory(file, int(size));
    if (deepPnm || stbi_is_hdr_from_memory(file, int(size))) return false;
    int width = 0, height = 0, channels = 0;
    stbi_uc* pixels = stbi_load_from_memory(file, int(size), &width, &height, &channels, 4);
    if (!pixels) return false;
    image = Image(width, height);
    std::copy(pixels, pixels + image.rgba.size(), image.rgba.begin());
    stbi_image_free(pixels);
    return true;
}

std::string encodePng(const Image& image) {
    std::string out;
    if (image.empty()) return out;
    const auto append = [](void* context, void* data, int size) {
        static_cast<std::string*>(context)->append(static_cast<const char*>(data), size_t(size));
    };
    stbi_write_png_to_func(append, &out, image.width, image.height, 4, image.rgba.data(), image.width * 4);
    return out;
}

bool loadPng(Image& image, const std::string& path) {
    std::string bytes;
    return readFile(path, bytes) && decodeImage(image, bytes.data(), bytes.size());
}

bool savePng(const Image& image, const std::string& path) {
    const std::string png = encodePng(image);
    return !png.empty() && replaceFile(path, png);
}

void invertLightness(Image& image) {
    for (size_t i = 0; i + 3 < image.rgba.size(); i += 4) {
        uint8_t* c = &image.rgba[i];
        // The lightest channel becomes as dark as the darkest one was light, and the differences between them stay.
        const int shift = 255 - std::max({c[0], c[1], c[2]}) - std::min({c[0], c[1], c[2]});
        for (int k = 0; k < 3; ++k) c[k] = uint8_t(std::clamp(c[k] + shift, 0, 255));
    }
}
