#include "formats/terrain/picture.h"

#include <stb/stb_image.h>

#include <algorithm>
#include <bit>
#include <climits>
#include <memory>

namespace {

// Where the samples of a binary PPM or PGM begin: behind two letters, three numbers with blanks and comments before them, and one
// more blank.
size_t samplesOfPnm(const std::vector<uint8_t>& bytes) {
    size_t at = 2;
    const auto skip = [&](auto wanted) {
        while (at < bytes.size() && wanted(bytes[at])) ++at;
    };
    for (int number = 0; number < 3; ++number) {
        const auto blank = [](uint8_t c) { return c == ' ' || (c >= '\t' && c <= '\r'); };
        for (skip(blank); at < bytes.size() && bytes[at] == '#'; skip(blank))
            skip([](uint8_t c) { return c != '\n' && c != '\r'; });
        skip([](uint8_t c) { return c >= '0' && c <= '9'; });
    }
    return at + 1;
}

}  // namespace

std::string preparePicture(std::vector<uint8_t>& bytes) {
    if (bytes.size() > INT_MAX) return "too large";
    const int size = int(bytes.size());
    // The decoder never comes to the end of one that was cut off.
    if (stbi_is_hdr_from_memory(bytes.data(), size)) return "Radiance pictures are not supported";
    // It takes their samples as they stand in the file, the high byte first.
    const bool pnm = size > 2 && bytes[0] == 'P' && (bytes[1] == '5' || bytes[1] == '6');
    if (pnm && std::endian::native == std::endian::little && stbi_is_16_bit_from_memory(bytes.data(), size))
        for (size_t i = samplesOfPnm(bytes); i + 1 < bytes.size(); i += 2) std::swap(bytes[i], bytes[i + 1]);
    return "";
}

bool decodeGrey(const std::vector<uint8_t>& prepared, int& width, int& height, std::vector<uint16_t>& grey) {
    const int size = int(prepared.size());
    // Asked to turn 16-bit colours grey, the decoder may return 8-bit samples, and whoever reads them reads past their end.
    const bool deep = stbi_is_16_bit_from_memory(prepared.data(), size);
    int channels = 0;
    const std::unique_ptr<stbi_us, void (*)(void*)> pixels(
        stbi_load_16_from_memory(prepared.data(), size, &width, &height, &channels, deep ? 0 : 1), stbi_image_free);
    if (!pixels) return false;
    if (!deep) channels = 1;
    grey.resize(size_t(width) * height);
    const stbi_us* pixel = pixels.get();
    for (uint16_t& value : grey) {
        value = channels < 3 ? pixel[0] : uint16_t((77u * pixel[0] + 150u * pixel[1] + 29u * pixel[2]) >> 8);
        pixel += channels;
    }
    return true;
}
