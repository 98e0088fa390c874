#include "formats/opendrive/odr_origin.h"

#include <algorithm>
#include <cctype>
#include <charconv>
#include <cmath>
#include <glm/common.hpp>
#include <glm/geometric.hpp>
#include <string_view>

#include "formats/opendrive/odr_vocabulary.h"
#include "formats/terrain/placement.h"
#include "geometry/projection.h"

namespace {

void placeAt(GeoOrigin& found, const LatLon& place) {
    if (!(std::abs(place.lat) <= 90 && std::abs(place.lon) <= 180)) return;
    found.set = true;
    found.lat = place.lat;
    found.lon = place.lon;
}

void placeInUtm(GeoOrigin& found, const glm::dvec2& origin, int zone, bool south) {
    found.crs = GeoOrigin::Crs::Utm;
    found.utmZone = zone;
    found.utmSouth = south;
    placeAt(found, utmInverse({origin.x, origin.y}, zone, south));
}

// Projections written as "epsg:25833".
void placeByCode(GeoOrigin& found, const glm::dvec2& origin, const std::string& text) {
    constexpr std::string_view kName = "epsg:";
    const auto at = std::search(text.begin(), text.end(), kName.begin(), kName.end(),
                                [](char found, char wanted) { return std::tolower(uint8_t(found)) == wanted; });
    if (at == text.end()) return;
    int code = 0;
    std::from_chars(&*at + kName.size(), text.data() + text.size(), code);
    bool south = false;
    if (const int zone = utmZoneOfEpsg(code, &south)) return placeInUtm(found, origin, zone, south);
    LatLon place{NAN, NAN};
    epsgToLatLon(code, origin.x, origin.y, place);
    placeAt(found, place);
}

}  // namespace

// Files in the coordinates of a whole country keep their roads only when they come nearer: a map counts in single precision.
glm::dvec2 openDriveOrigin(const OdrMap& file) {
    constexpr double kFar = 1e5, kRound = 1000;  // m
    glm::dvec2 sum(0);
    double count = 0;
    for (const auto& [id, road] : file.roads) {
        if (road.geometry.empty()) continue;
        sum += glm::dvec2(road.geometry[0].x, road.geometry[0].y);
        ++count;
    }
    const double away = count ? glm::length(sum / count) : 0;
    if (!(away > kFar && away < kFarthestPlace)) return glm::dvec2(0);
    return glm::round(sum / count / kRound) * kRound;
}

GeoOrigin placeOnEarth(const std::string& projection, const glm::dvec2& origin) {
    GeoOrigin found;
    const auto given = [&](const char* key, double otherwise) {
        const double value = proj4Param(projection, key);
        return std::isnan(value) ? otherwise : value;
    };
    const Projected here{origin.x, origin.y};
    const bool moved = origin.x != 0 || origin.y != 0;
    const double zone = given("zone", 0), x0 = given("x_0", 0), y0 = given("y_0", 0);
    const LatLon centre{given("lat_0", NAN), given("lon_0", NAN)};
    if (moved && zone >= 1 && zone <= 60)
        placeInUtm(found, origin, int(zone), projection.find("+south") != std::string::npos);
    else if (moved && !std::isnan(centre.lat))
        placeAt(found, tmInverse(here, centre.lat, centre.lon, given("k", given("k_0", 1)), x0, y0));
    else if (moved)
        placeByCode(found, origin, projection);
    else if (x0 == 0 && y0 == 0)  // else the projection's origin lies elsewhere
        placeAt(found, centre);
    return found;
}
