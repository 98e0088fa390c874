#pragma once
// Map projections on the WGS84 ellipsoid, accurate to well below a millimetre within a few degrees of the central meridian.

struct LatLon {
    double lat = 0, lon = 0;  // degrees
};

inline constexpr double kWgs84Axis = 6378137;  // m, from the middle of the Earth to the equator

struct Projected {
    double easting = 0, northing = 0;  // m
};

// Transverse Mercator with its origin at lat0, lon0 (degrees) and the scale k0 along the central meridian.
Projected tmForward(const LatLon& p, double lat0, double lon0, double k0, double falseEasting, double falseNorthing);
LatLon tmInverse(const Projected& p, double lat0, double lon0, double k0, double falseEasting, double falseNorthing);

// UTM is the transverse Mercator about the equator and the meridian of a zone, with these figures.
inline constexpr double kUtmScale = 0.9996;
inline constexpr double kUtmFalseEasting = 500000;  // m
double utmFalseNorthing(bool south);                // m
double utmMeridian(int zone);                       // degrees

// The EPSG code of a zone is such a number more: on WGS 84, and on ETRS89, which only Europe has.
inline constexpr int kUtmNorth = 32600, kUtmSouth = 32700, kUtmEurope = 25800;
inline constexpr int kUtmZones = 60;
inline int epsgOfUtm(int zone, bool south) { return (south ? kUtmSouth : kUtmNorth) + zone; }

int utmZoneOf(const LatLon& p);  // 1..60, with the exceptions of Norway and Svalbard
Projected utmForward(const LatLon& p, int zone, bool south);
LatLon utmInverse(const Projected& p, int zone, bool south);

// EPSG codes. Web Mercator had another number before it got one.
inline constexpr int kDegreesEpsg = 4326, kWebMercatorEpsg = 3857, kOldWebMercatorEpsg = 900913;
inline bool isWebMercator(int epsg) { return epsg == kWebMercatorEpsg || epsg == kOldWebMercatorEpsg; }
Projected webMercatorForward(const LatLon& p);
LatLon webMercatorInverse(const Projected& p);
