#include "import/raster.h"

#include <stb/stb_image.h>

#include <algorithm>
#include <climits>
#include <cmath>
#include <filesystem>
#include <fstream>
#include <memory>
#include <new>
#include <sstream>

#include "app/files.h"
#include "import/tiff.h"
#include "import/wkt.h"

namespace fs = std::filesystem;

namespace {

constexpr uint64_t kLargestFile = uint64_t(4) << 30;  // bytes; classic TIFF can't address more
constexpr size_t kSideFile = 64 << 10;                // bytes that say where a picture lies

bool fail(std::string* error, const std::string& sentence) {
    if (error) *error = sentence;
    return false;
}

bool readBytes(const std::string& path, std::vector<uint8_t>& bytes, std::string* error) {
    std::error_code code;
    const uint64_t size = fs::is_regular_file(path, code) ? fs::file_size(path, code) : 0;  // a device may have no end
    if (code || !size) return fail(error, "cannot read " + path);
    if (size > kLargestFile) return fail(error, "file too large (over 4 GB)");
    bytes.resize(size);
    std::ifstream in(path, std::ios::binary);
    return in.read(reinterpret_cast<char*>(bytes.data()), std::streamsize(size)) ? true : fail(error, "cannot read " + path);
}

template <class Sample>
using Pixels = std::unique_ptr<Sample, void (*)(void*)>;

bool decodePicture(const std::vector<uint8_t>& bytes, bool heights, Raster& out, std::string* error) {
    const auto undecoded = [&](const char* reason) { return fail(error, std::string("cannot decode the image: ") + reason); };
    if (bytes.size() > INT_MAX) return undecoded("too large");
    const int size = int(bytes.size());
    int width = 0, height = 0, channels = 0;
    if (!stbi_info_from_memory(bytes.data(), size, &width, &height, &channels)) return undecoded(stbi_failure_reason());
    if (int64_t(width) * height > kMostPixels) return fail(error, "image too large (over 400 megapixels)");

    Raster read;
    if (heights) {
        const Pixels<stbi_us> pixels(stbi_load_16_from_memory(bytes.data(), size, &width, &height, &channels, 1),
                                     stbi_image_free);
        if (!pixels) return undecoded(stbi_failure_reason());
        read.heights.assign(pixels.get(), pixels.get() + size_t(width) * height);
    } else {
        const Pixels<stbi_uc> pixels(stbi_load_from_memory(bytes.data(), size, &width, &height, &channels, 4), stbi_image_free);
        if (!pixels) return undecoded(stbi_failure_reason());
        read.rgba.assign(pixels.get(), pixels.get() + size_t(width) * height * 4);
    }
    read.width = width;
    read.height = height;
    out = std::move(read);
    return true;
}

// "" when there is no such file.
std::string sideFile(const fs::path& path) {
    std::error_code code;
    if (!fs::is_regular_file(path, code)) return "";
    std::string text(kSideFile, '\0');
    std::ifstream in(path, std::ios::binary);
    in.read(text.data(), std::streamsize(text.size()));
    text.resize(size_t(in.gcount()));
    return text;
}

// Six numbers: the pixel's size and turn, then the place of the first pixel's centre.
bool readWorldFile(const fs::path& path, Raster& out) {
    std::istringstream text(sideFile(path));
    text.imbue(std::locale::classic());
    double a, d, b, e, c, f;
    if (!(text >> a >> d >> b >> e >> c >> f)) return false;
    const double transform[] = {c - (a + b) / 2, a, b, f - (d + e) / 2, d, e};
    std::copy_n(transform, 6, out.transform);
    out.georeferenced = true;
    out.note = "placed by its world file (" + path.filename().string() + ")";
    return true;
}

void findWorldFile(const fs::path& path, Raster& out) {
    std::string e = lowerExtension(path.string());
    if (e.size() < 3) e = ".x";
    const std::string extensions[] = {".wld", {'.', e[1], e.back(), 'w'}, e + "w"};
    for (const std::string& extension : extensions)
        if (readWorldFile(fs::path(path).replace_extension(extension), out)) return;
}

void readProjectionFile(const fs::path& path, Raster& out) {
    const std::string text = sideFile(fs::path(path).replace_extension(".prj"));
    out.epsg = epsgOfWkt(text);
    if (!out.epsg) out.epsg = epsgOfUtmName(text);
}

}  // namespace

bool readRaster(const std::string& path, bool heights, Raster& out, std::string* error) try {
    std::vector<uint8_t> bytes;
    if (!readBytes(path, bytes, error)) return false;
    const std::string extension = lowerExtension(path);
    const bool tiff = extension == ".tif" || extension == ".tiff";
    if (!(tiff ? readTiff(bytes, heights, out, error) : decodePicture(bytes, heights, out, error))) return false;
    if (!out.georeferenced) findWorldFile(path, out);
    if (!out.epsg) readProjectionFile(path, out);
    return true;
} catch (const std::bad_alloc&) {
    return fail(error, "not enough memory for this image");
}
