/*
 * Loads an image either as RGBA colours or as a grid of heights, then works out where it lies.
 * `readRaster` chooses the decoder by extension: ".tif" and ".tiff" go to `readTiff`, everything
 * else to `decodePicture`, which goes row by row where `PngRows` can use the data and through
 * stb_image otherwise. Only what the decoder left open is looked up beside the picture, first in a
 * world file and then in a projection file. Scaling to metres comes last, because the unit may
 * come from either the TIFF or the projection file.
 */
#include "formats/terrain/raster.h"

#include <stb/stb_image.h>

#include <algorithm>
#include <climits>
#include <cmath>
#include <filesystem>
#include <memory>
#include <new>
#include <sstream>

#include "formats/terrain/picture.h"
#include "formats/terrain/png_rows.h"
#include "formats/terrain/shrink.h"
#include "formats/terrain/tiff.h"
#include "formats/terrain/wkt.h"
#include "model/stop.h"
#include "services/files.h"

namespace fs = std::filesystem;

namespace {

constexpr size_t kSideFile = 64 << 10;  // bytes that say where a picture lies

// stb_image's memory has to go back through its own function, so the pointer carries that as its
// deleter.
template <class Sample>
using Pixels = std::unique_ptr<Sample, void (*)(void*)>;

// Decodes a few rows at a time, so that no more of a large picture is in memory than is asked for.
bool decodeRows(PngRows& png, bool heights, int mostSide, Raster& read) {
    constexpr size_t kBand = 4 << 20;  // bytes, enough for several threads
    const int width = read.width, height = read.height;
    if (heights) {
        std::vector<uint16_t> row(width);
        read.heights.reserve(size_t(width) * height);
        for (int y = 0; y < height; ++y) {
            if (stopWanted() || !png.read(row.data())) return false;
            read.heights.insert(read.heights.end(), row.begin(), row.end());
        }
        return true;
    }
    read.shrink = shrinkFactor(width, height, mostSide);
    const size_t stride = size_t(width) * png.channels(), columns = shrunk(width, read.shrink),
                 rows = shrunk(height, read.shrink);
    // At least one row, however wide the image is. With 20,000 x 20,000 pixels, 4 channels and a
    // shrink of 4, a shrunk row needs 320,000 bytes of samples, so a band has 13 of them, or 52
    // rows of the image.
    const size_t band = std::clamp<size_t>(kBand / (stride * read.shrink), 1, rows);  // rows of the shrunk picture
    std::vector<uint8_t> samples(stride * std::min<size_t>(band * read.shrink, height));
    read.rgba.resize(columns * rows * 4);
    for (size_t row = 0; row < rows; row += band) {
        // Rows that fill no square at the bottom are not read: of 10 rows shrunk by 4, two rows
        // come out and the last two are left. An image of 3 rows still gives one, the mean of
        // those 3.
        const int top = int(row) * read.shrink, count = std::min(int(std::min(band, rows - row)) * read.shrink, height - top);
        for (int y = 0; y < count; ++y)
            if (stopWanted() || !png.read(&samples[y * stride])) return false;
        shrinkPixels(width, count, read.shrink, pixelsOf(samples.data(), width, png.channels()), &read.rgba[row * columns * 4]);
    }
    return true;
}

// Builds the result in a raster of its own and moves it to `out` at the end, so a failure leaves
// `out` as it was.
bool decodePicture(const FilePieces& file, bool heights, int mostSide, Raster& out, std::string* error) {
    const auto undecoded = [&](const char* reason) { return fail(error, std::string("cannot decode the image: ") + reason); };
    // stb_image takes the length as an int.
    if (file.size() > INT_MAX) return undecoded("too large");
    std::vector<uint8_t> bytes(file.size());
    if (!file.read(0, bytes.data(), bytes.size())) return undecoded("it ends early");
    if (const std::string fault = preparePicture(bytes); !fault.empty()) return undecoded(fault.c_str());
    const int size = int(bytes.size());
    PngRows png(bytes, heights);
    int width = png.width(), height = png.height(), channels = 0;
    if (!png.usable() && !stbi_info_from_memory(bytes.data(), size, &width, &height, &channels))
        return undecoded(png.fault().empty() ? stbi_failure_reason() : png.fault().c_str());
    if (width < 1 || height < 1) return undecoded("it has no pixels");
    // Checked before pixels are allocated, and in 64 bits: 50,000 x 50,000 is already too much for
    // an int.
    if (int64_t(width) * height > kMostPixels) return fail(error, "image too large (over 400 megapixels)");

    Raster read;
    read.width = width;
    read.height = height;
    if (png.usable()) {
        if (!decodeRows(png, heights, mostSide, read)) return undecoded(png.fault().c_str());
    } else if (heights) {
        std::vector<uint16_t> grey;
        if (!decodeGrey(bytes, width, height, grey)) return undecoded(stbi_failure_reason());
        // Grey levels become heights unscaled; a float holds every 16-bit number exactly.
        read.heights.assign(grey.begin(), grey.end());
    } else {
        // With the channels of the file: four for each pixel of a large grey picture would take gigabytes.
        const Pixels<stbi_uc> pixels(stbi_load_from_memory(bytes.data(), size, &width, &height, &channels, 0), stbi_image_free);
        if (!pixels) return undecoded(stbi_failure_reason());
        read.shrink = shrinkFactor(width, height, mostSide);
        read.rgba.resize(size_t(shrunk(width, read.shrink)) * shrunk(height, read.shrink) * 4);
        shrinkPixels(width, height, read.shrink, pixelsOf(pixels.get(), width, channels), read.rgba.data());
    }
    out = std::move(read);
    return true;
}

// "" when there is no such file.
std::string sideFile(const fs::path& path) {
    const FilePieces file(path.string());
    std::string text(std::min<uint64_t>(file.size(), kSideFile), '\0');
    return file.read(0, text.data(), text.size()) ? text : "";
}

// Six numbers: the pixel's size and turn, then the place of the first pixel's centre.
bool readWorldFile(const fs::path& path, Raster& out) {
    std::istringstream text(sideFile(path));
    // Under a global locale with decimal commas, "0.5" would be misread.
    text.imbue(std::locale::classic());
    double a, d, b, e, c, f;
    if (!(text >> a >> d >> b >> e >> c >> f)) return false;
    // Moves the origin from the centre of the first pixel to its outer corner. With steps of 0.5
    // and -0.5 and a centre at (1000.25, 1999.75), the corner is (1000, 2000).
    const double transform[] = {c - (a + b) / 2, a, b, f - (d + e) / 2, d, e};
    std::copy_n(transform, 6, out.transform);
    out.georeferenced = true;
    out.note = "placed by its world file (" + path.filename().string() + ")";
    return true;
}

// For ".jpeg" this tries ".wld", ".jgw" and ".jpegw", and the first that holds six numbers wins.
void findWorldFile(const fs::path& path, Raster& out) {
    std::string e = lowerExtension(path.string());
    // Without an extension there would be no letters to build the names from.
    if (e.size() < 3) e = ".x";
    const std::string extensions[] = {".wld", {'.', e[1], e.back(), 'w'}, e + "w"};
    for (const std::string& extension : extensions)
        if (readWorldFile(fs::path(path).replace_extension(extension), out)) return;
}

void readProjectionFile(const fs::path& path, Raster& out) {
    const std::string text = sideFile(fs::path(path).replace_extension(".prj"));
    out.epsg = epsgOfDescription(text);
    // A unit that the TIFF itself named takes precedence.
    if (!out.unit) out.unit = planeUnitOfWkt(text);
}

}  // namespace

bool readRaster(const std::string& path, bool heights, Raster& out, std::string* error, int mostSide) try {
    const FilePieces file(path);
    // An empty file counts as unreadable.
    if (!file.size()) return fail(error, "cannot read " + path);
    const std::string extension = lowerExtension(path);
    if (extension == ".tif" || extension == ".tiff") {
        const auto read = [&](uint64_t at, void* to, size_t count) { return file.read(at, to, count); };
        if (!readTiff({file.size(), read}, heights, mostSide, out, error)) return false;
    } else if (!decodePicture(file, heights, mostSide, out, error)) {
        return false;
    }
    if (!out.georeferenced) findWorldFile(path, out);
    if (!out.epsg) readProjectionFile(path, out);
    // All six numbers are lengths in the unit of the file: with 0.3048, a step of 2 becomes 0.6096
    // m. A raster without a place keeps its plain pixel transform.
    if (out.georeferenced && out.unit)
        for (double& number : out.transform) number *= out.unit;
    return true;
} catch (const std::bad_alloc&) {
    return fail(error, "not enough memory for this image");
}
