#include <algorithm>
#include <cmath>
#include <cstring>
#include <glm/common.hpp>
#include <new>
#include <string_view>

#include "formats/terrain/byte_order.h"
#include "formats/terrain/geo_keys.h"
#include "formats/terrain/point_cloud.h"
#include "formats/terrain/wkt.h"
#include "services/files.h"

namespace {

constexpr size_t kHeaderSize = 375, kSmallestHeader = 227;
constexpr size_t kRecordHeader = 54;
constexpr uint64_t kMostRecords = 100'000;
constexpr size_t kBytesAtOnce = 1 << 18;  // the longest records have 2^16
constexpr double kFarthest = 1e9;         // m; no coordinate system reaches further

constexpr int kFormats = 11;
// Where red, green and blue stand in a point's record, by its format; 0 = nowhere.
constexpr size_t kColourAt[kFormats] = {0, 0, 20, 28, 0, 28, 0, 30, 30, 0, 30};
constexpr int kFirstWideFormat = 6;  // these have a whole byte for the class

struct Header {
    int format = 0;
    size_t recordLength = 0;
    uint64_t pointsAt = 0, count = 0;
    uint64_t recordsAt = 0, records = 0;  // of variable length
    glm::dvec3 scale{1}, offset{0};
};

bool readHeader(const FilePieces& file, const std::string& path, Header& out, std::string* error) {
    uint8_t bytes[kHeaderSize] = {};
    const size_t size = std::min<uint64_t>(kHeaderSize, file.size());
    if (!file.read(0, bytes, size) || size < kSmallestHeader || std::memcmp(bytes, "LASF", 4) != 0)
        return fail(error, lowerExtension(path) == ".laz"
                               ? "LAZ (compressed) is not supported: decompress it to .las (laszip -i in.laz -o out.las)"
                               : "not a LAS file");
    constexpr uint8_t kCompressed = 0x80, kFormatBits = 0x3f;
    constexpr size_t kShortestPoint = 20;
    if (bytes[104] & kCompressed) return fail(error, "LAZ (compressed) is not supported: decompress it to .las");
    out.format = bytes[104] & kFormatBits;
    out.recordLength = numberAt<uint16_t>(bytes + 105);
    if (out.format >= kFormats || out.recordLength < kShortestPoint)
        return fail(error, "unsupported LAS point format " + std::to_string(out.format));

    out.recordsAt = numberAt<uint16_t>(bytes + 94);
    out.pointsAt = numberAt<uint32_t>(bytes + 96);
    out.records = numberAt<uint32_t>(bytes + 100);
    out.count = numberAt<uint32_t>(bytes + 107);
    constexpr size_t kLongCount = 247;
    if (bytes[25] >= 4 && size >= kLongCount + 8 && !out.count) out.count = numberAt<uint64_t>(bytes + kLongCount);
    for (int axis = 0; axis < 3; ++axis) {
        out.scale[axis] = numberAt<double>(bytes + 131 + 8 * axis);
        out.offset[axis] = numberAt<double>(bytes + 155 + 8 * axis);
    }
    return true;
}

struct CoordinateSystem {
    int epsg = 0;
    double planeUnit = 0, heightUnit = 0;  // m, 0 = not named
};

CoordinateSystem systemOfGeoKeys(const std::string& data) {
    const auto value = [&](size_t i) { return numberAt<uint16_t>(reinterpret_cast<const uint8_t*>(data.data()) + 2 * i); };
    const auto key = [&](int id) { return geoKey(value, data.size() / 2, id); };
    CoordinateSystem system{key(kProjectedTypeKey), lengthUnit(key(kPlaneUnitKey)), lengthUnit(key(kHeightUnitKey))};
    if (system.epsg == kUserDefinedSystem) system.epsg = 0;
    // A grid of its own names the degrees that it is built on, too.
    if (!system.epsg && key(kModelTypeKey) != kProjectedModel) system.epsg = key(kGeographicTypeKey);
    return system;
}

// The last record about the coordinate system decides.
CoordinateSystem readSystem(const FilePieces& file, const Header& header) {
    constexpr int kGeoKeys = 34735, kWkt = 2112;
    CoordinateSystem system;
    uint64_t at = header.recordsAt;
    for (uint64_t i = 0; i < std::min(header.records, kMostRecords) && at + kRecordHeader <= header.pointsAt; ++i) {
        uint8_t head[kRecordHeader];
        if (!file.read(at, head, kRecordHeader)) break;
        const size_t length = numberAt<uint16_t>(head + 20);
        at += kRecordHeader + length;
        const char* user = reinterpret_cast<const char*>(head + 2);
        if (std::string_view(user, strnlen(user, 16)) != "LASF_Projection") continue;
        std::string data(length, '\0');
        if (!file.read(at - length, data.data(), length)) break;
        const int id = numberAt<uint16_t>(head + 18);
        if (id == kGeoKeys && data.size() >= 8) system = systemOfGeoKeys(data);
        if (id != kWkt) continue;
        if (const int code = epsgOfDescription(data)) system.epsg = code;
        if (const double unit = planeUnitOfWkt(data)) system.planeUnit = unit;
        if (const double unit = heightUnitOfWkt(data)) system.heightUnit = unit;
    }
    return system;
}

void addPoint(const uint8_t* record, const Header& header, PointCloud& out) {
    glm::dvec3 place;
    for (int axis = 0; axis < 3; ++axis)
        place[axis] = numberAt<int32_t>(record + 4 * axis) * header.scale[axis] + header.offset[axis];
    for (int axis = 0; axis < 3; ++axis)
        if (!(std::abs(place[axis]) <= kFarthest)) return;
    out.points.push_back(place);
    out.boundsMin = glm::min(out.boundsMin, place);
    out.boundsMax = glm::max(out.boundsMax, place);
    out.intensity.push_back(numberAt<uint16_t>(record + 12));
    out.classification.push_back(header.format >= kFirstWideFormat ? record[16] : record[15] & 0x1f);
    if (!out.hasColour) return;
    for (int c = 0; c < 3; ++c) {
        const uint16_t value = numberAt<uint16_t>(record + kColourAt[header.format] + 2 * c);
        out.rgb.push_back(uint8_t(value >> 8 ? value >> 8 : value));  // some writers store 8 bits
    }
}

void readPoints(const FilePieces& file, const Header& header, uint64_t most, PointCloud& out) {
    const uint64_t step = most && most < header.count ? (header.count - 1) / most + 1 : 1;
    const uint64_t there = file.size() > header.pointsAt ? (file.size() - header.pointsAt) / header.recordLength : 0;
    const uint64_t count = std::min(header.count, there), atOnce = kBytesAtOnce / header.recordLength;
    std::vector<uint8_t> chunk(std::min(count, atOnce) * header.recordLength);
    uint64_t next = 0;  // point to keep
    for (uint64_t first = 0; first < count; first += atOnce) {
        const uint64_t end = std::min(first + atOnce, count);
        if (!file.read(header.pointsAt + first * header.recordLength, chunk.data(), (end - first) * header.recordLength)) break;
        for (; next < end; next += step) addPoint(&chunk[(next - first) * header.recordLength], header, out);
    }
}

}  // namespace

bool readLas(const std::string& path, uint64_t most, PointCloud& out, std::string* error) try {
    const FilePieces file(path);
    if (!file.open()) return fail(error, "cannot read " + path);
    Header header;
    if (!readHeader(file, path, header, error)) return false;
    out = {};
    const CoordinateSystem system = readSystem(file, header);
    out.epsg = system.epsg;
    const double plane = system.planeUnit ? system.planeUnit : 1;
    const glm::dvec3 units(plane, plane, system.heightUnit ? system.heightUnit : plane);  // surveys in feet are so all through
    header.scale *= units;
    header.offset *= units;
    out.total = header.count;
    const size_t colours = kColourAt[header.format];
    out.hasColour = colours && header.recordLength >= colours + 6;
    readPoints(file, header, most, out);
    return !out.points.empty() || fail(error, "the LAS file has no points");
} catch (const std::bad_alloc&) {
    return fail(error, "not enough memory for this point cloud");
}
