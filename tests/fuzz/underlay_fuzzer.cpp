// Looks for TIFF images and LAS point clouds that crash, hang or exhaust their readers, or that end up nowhere on the map.
//
//   cmake -S . -B build/fuzz -G Ninja -DCMAKE_CXX_COMPILER=clang++-16 -DKORVANTIS_FUZZ=ON -DKORVANTIS_TESTS=OFF
//   cmake --build build/fuzz --target underlay_fuzzer && mkdir -p build/fuzz/underlays
//   build/fuzz/underlay_fuzzer -max_len=5000 -timeout=5 -max_total_time=600 build/fuzz/underlays
//
// A few small files in that folder to start from save it hours.

#include <sys/mman.h>
#include <unistd.h>

#include <cmath>
#include <cstdlib>
#include <iostream>

#include "formats/terrain/byte_order.h"
#include "formats/terrain/elevation.h"
#include "formats/terrain/picture_placement.h"
#include "formats/terrain/tiff.h"

namespace {

// A few bytes may rightly stand for an image of 400 megapixels, but filling it would take most of the time here.
bool isLarge(const std::vector<uint8_t>& tiff) {
    constexpr uint64_t kLarge = 1 << 14;
    const ByteOrder order = !tiff.empty() && tiff[0] == 'M' ? ByteOrder::Big : ByteOrder::Little;
    uint64_t pixels = 1;
    for (size_t i = 0; i + 12 <= tiff.size(); ++i) {
        const int tag = numberAt<uint16_t>(&tiff[i], order), type = numberAt<uint16_t>(&tiff[i + 2], order);
        if (tag != 256 && tag != 257) continue;
        const uint64_t side = type == 3 ? numberAt<uint16_t>(&tiff[i + 8], order) : numberAt<uint32_t>(&tiff[i + 8], order);
        if (side) pixels *= std::min(side, kLarge + 1);
        if (pixels > kLarge) return true;
    }
    return false;
}

Network somewhere() {
    Network map;
    map.geoOrigin.set = true;
    map.geoOrigin.lat = 49;
    map.geoOrigin.lon = 8.4;
    map.terrain.setSize(40, 40);
    return map;
}

void mustBeSomewhere(double value) {
    if (std::isfinite(value)) return;
    std::cerr << "placed nowhere\n";
    std::abort();
}

void tryImage(const std::vector<uint8_t>& bytes) {
    if (isLarge(bytes)) return;
    for (const bool heights : {false, true}) {
        Raster raster;
        if (!readTiff(bytes, heights, raster)) continue;
        Network map = somewhere();
        std::array<double, 6> affine;
        placeRaster(map, raster, affine.data());
        for (const double value : affine) mustBeSomewhere(value);
        applyElevation(map, {std::make_shared<Raster>(std::move(raster)), affine, 0});
        mustBeSomewhere(map.terrain.maxH - map.terrain.minH);
    }
}

void tryCloud(const uint8_t* data, size_t size) {
    const int file = memfd_create("cloud", 0);
    PointCloud cloud;
    if (write(file, data, size) == ssize_t(size) && readLas("/proc/self/fd/" + std::to_string(file), 100, cloud)) {
        std::vector<glm::vec3> points;
        pointsToMap(somewhere(), cloud, points);
        for (const glm::vec3& point : points) mustBeSomewhere(point.x + point.y + point.z);
    }
    close(file);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size && data[0] == 'L')
        tryCloud(data, size);
    else
        tryImage({data, data + size});
    return 0;
}
