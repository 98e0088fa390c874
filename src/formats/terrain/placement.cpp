#include "formats/terrain/placement.h"

#include <algorithm>
#include <cmath>
#include <glm/vec2.hpp>

#include "geometry/geo_frame.h"

namespace {

constexpr double kMetresPerDegree = 111'320;

struct CodeRange {
    int first, last;
    LatLon (*toLatLon)(const Projected& p, int code);
};

constexpr CodeRange kSystems[] = {
    {4326, 4326,
     [](const Projected& p, int) {
         return LatLon{p.northing, p.easting};
     }},  // WGS 84
    {4258, 4258,
     [](const Projected& p, int) {
         return LatLon{p.northing, p.easting};
     }},  // ETRS89
    {3857, 3857, [](const Projected& p, int) { return webMercatorInverse(p); }},
    {900913, 900913, [](const Projected& p, int) { return webMercatorInverse(p); }},
    {32601, 32660, [](const Projected& p, int code) { return utmInverse(p, code - 32600, false); }},
    {32701, 32760, [](const Projected& p, int code) { return utmInverse(p, code - 32700, true); }},
    {25828, 25838, [](const Projected& p, int code) { return utmInverse(p, code - 25800, false); }},  // ETRS89
};

const CodeRange* systemOf(int epsg) {
    for (const CodeRange& system : kSystems)
        if (epsg >= system.first && epsg <= system.last) return &system;
    return nullptr;
}

bool inDegrees(int epsg) { return epsg == 4326 || epsg == 4258; }

std::string codeName(int epsg) { return "EPSG:" + std::to_string(epsg); }

// (x, z)
glm::vec2 middleOf(const Terrain& terrain) {
    return {(terrain.resX - 1) * terrain.cell * 0.5f + terrain.originX,
            (terrain.resZ - 1) * terrain.cell * 0.5f + terrain.originZ};
}

bool placeByCode(const Network& map, const Raster& raster, double a[6]) {
    const double* t = raster.transform;
    const auto corner = [&](double column, double row, glm::vec3& out) {
        return epsgToMap(map, raster.epsg, t[0] + t[1] * column + t[2] * row, t[3] + t[4] * column + t[5] * row, out);
    };
    glm::vec3 first, right, below;
    if (!corner(0, 0, first) || !corner(raster.width, 0, right) || !corner(0, raster.height, below)) return false;
    const glm::vec3 column = (right - first) / float(raster.width), row = (below - first) / float(raster.height);
    const double placed[] = {first.x, column.x, row.x, first.z, column.z, row.z};
    std::copy_n(placed, 6, a);
    return true;
}

std::string whyCentred(const Network& map, const Raster& raster) {
    if (!raster.georeferenced)
        return "no georeference in the file: centred on the map at 1 m per pixel; move and scale it in the list";
    if (!map.geoOrigin.set)
        return "the map has no georeference: centred on the map at the file's pixel size (set the map's georeference to place it "
               "exactly)";
    if (!raster.epsg) return "the file does not say its coordinate system: centred on the map at its pixel size";
    return codeName(raster.epsg) + " cannot be converted here: centred on the map at its pixel size";
}

std::string whyCentred(const Network& map, const PointCloud& cloud) {
    if (!map.geoOrigin.set) return "the map has no georeference: centred on the map";
    if (!cloud.epsg) return "the file does not say its coordinate system: centred on the map";
    return codeName(cloud.epsg) + " cannot be converted here: centred on the map";
}

// From the plan of a cloud to the map's: x = at.x + east.x u + north.x v, and z likewise.
struct CloudPlace {
    glm::dvec2 at, east, north;
};

// Three corners stand for all points: one conversion each would take long, and over a cloud's extent the difference is small.
bool placeByCode(const Network& map, const PointCloud& cloud, CloudPlace& out) {
    const glm::dvec3 &min = cloud.boundsMin, &max = cloud.boundsMax;
    glm::vec3 a, b, c;
    if (!epsgToMap(map, cloud.epsg, min.x, min.y, a) || !epsgToMap(map, cloud.epsg, max.x, min.y, b) ||
        !epsgToMap(map, cloud.epsg, min.x, max.y, c))
        return false;
    constexpr double kSmallest = 1e-6;  // of an extent: all points may lie on a line
    const glm::vec3 east = b - a, north = c - a;
    out.at = {a.x, a.z};
    out.east = glm::dvec2(east.x, east.z) / std::max(max.x - min.x, kSmallest);
    out.north = glm::dvec2(north.x, north.z) / std::max(max.y - min.y, kSmallest);
    return true;
}

}  // namespace

bool epsgSupported(int epsg) { return systemOf(epsg) != nullptr; }

bool epsgToLatLon(int epsg, double x, double y, LatLon& out) {
    const CodeRange* system = systemOf(epsg);
    if (system) out = system->toLatLon({x, y}, epsg);
    return system;
}

int utmZoneOfEpsg(int epsg, bool* south) {
    constexpr int kNorth = 32600, kSouth = 32700, kEurope = 25800, kZones = 60;
    for (const int base : {kNorth, kSouth, kEurope}) {
        if (epsg <= base || epsg > base + kZones || !epsgSupported(epsg)) continue;
        if (south) *south = base == kSouth;
        return epsg - base;
    }
    return 0;
}

bool epsgToMap(const Network& map, int epsg, double x, double y, glm::vec3& out) {
    LatLon place;
    if (!map.geoOrigin.set || !epsgToLatLon(epsg, x, y, place)) return false;
    const glm::vec3 point = GeoFrame(map.geoOrigin).fromLatLon(place, 0);
    if (!std::isfinite(point.x) || !std::isfinite(point.z)) return false;  // coordinates off the Earth
    out = point;
    return true;
}

void placeRaster(const Network& map, const Raster& raster, double affine[6], std::string* note) {
    if (raster.georeferenced && raster.epsg && placeByCode(map, raster, affine)) {
        if (note) *note = "placed by its georeference (" + codeName(raster.epsg) + ")";
        return;
    }
    double column = 1, row = 1;  // m
    if (raster.georeferenced) {
        const double unit = inDegrees(raster.epsg) ? kMetresPerDegree : 1;
        column = std::hypot(raster.transform[1], raster.transform[4]) * unit;
        row = std::hypot(raster.transform[2], raster.transform[5]) * unit;
    }
    const glm::vec2 middle = middleOf(map.terrain);
    const double centred[] = {middle.x - raster.width * column * 0.5, column, 0, middle.y - raster.height * row * 0.5, 0, row};
    std::copy_n(centred, 6, affine);
    if (note) *note = whyCentred(map, raster);
}

int applyElevation(Terrain& terrain, const Raster& raster, const double a[6], float heightOffset) {
    const double det = a[1] * a[5] - a[4] * a[2];
    if (raster.heights.empty() || !(std::abs(det) >= 1e-12)) return 0;
    float* ground = terrain.mutableData();
    int written = 0;
    for (int i = 0; i < terrain.resZ; ++i)
        for (int j = 0; j < terrain.resX; ++j) {
            const double dx = terrain.originX + j * terrain.cell - a[0], dz = terrain.originZ + i * terrain.cell - a[3];
            // Counted from the middle of the first pixel.
            const double u = (dx * a[5] - dz * a[2]) / det - 0.5, v = (dz * a[1] - dx * a[4]) / det - 0.5;
            if (!(u >= 0 && v >= 0 && u <= raster.width - 1 && v <= raster.height - 1)) continue;
            const int column = int(u), row = int(v);
            const int right = std::min(raster.width - 1, column + 1), below = std::min(raster.height - 1, row + 1);
            const auto height = [&](int c, int r) { return raster.heights[size_t(r) * raster.width + c]; };
            const float fx = float(u - column), fy = float(v - row);
            const float h = (height(column, row) * (1 - fx) + height(right, row) * fx) * (1 - fy) +
                            (height(column, below) * (1 - fx) + height(right, below) * fx) * fy;
            if (std::isnan(h)) continue;  // one of the four has no data
            ground[size_t(i) * terrain.resX + j] = h + heightOffset;
            ++written;
        }
    terrain.updateBounds();
    return written;
}

void pointsToMap(const Network& map, const PointCloud& cloud, std::vector<glm::vec3>& out, std::string* note) {
    const double height0 = map.geoOrigin.set ? map.geoOrigin.height0 : 0;
    glm::dvec2 from(cloud.boundsMin);
    CloudPlace place;
    if (!cloud.points.empty() && cloud.epsg && placeByCode(map, cloud, place)) {
        if (note) *note = "placed by its coordinate system (" + codeName(cloud.epsg) + ")";
    } else {
        from = (glm::dvec2(cloud.boundsMin) + glm::dvec2(cloud.boundsMax)) * 0.5;
        place = {middleOf(map.terrain), {1, 0}, {0, -1}};  // north up
        if (note) *note = whyCentred(map, cloud);
    }
    out.resize(cloud.points.size());
    std::transform(cloud.points.begin(), cloud.points.end(), out.begin(), [&](const glm::dvec3& p) {
        const glm::dvec2 at = place.at + place.east * (p.x - from.x) + place.north * (p.y - from.y);
        return glm::vec3(at.x, p.z - height0, at.y);
    });
}
