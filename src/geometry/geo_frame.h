#pragma once
// Where a map lies on Earth: from map points to projected coordinates, to latitude and longitude, and back.

#include <glm/vec2.hpp>
#include <glm/vec3.hpp>
#include <string>

#include "geometry/projection.h"
#include "model/network.h"

const char* crsName(GeoOrigin::Crs crs);
const char* vdatumName(GeoOrigin::VDatum datum);

// The coordinate system of one georeferenced map. Cheap: make one where it is needed.
struct GeoFrame {
    GeoOrigin origin;
    int zone = 0;  // UTM, also when the map uses another projection
    bool south = false;
    double originE = 0, originN = 0;  // projected position of the map's origin

    explicit GeoFrame(const GeoOrigin& origin);

    Projected project(const LatLon& p) const;
    LatLon unproject(const Projected& p) const;

    Projected toProjected(const glm::vec3& point) const;
    glm::vec3 fromProjected(const Projected& p, float height) const;
    LatLon toLatLon(const glm::vec3& point) const;
    glm::vec3 fromLatLon(const LatLon& p, float height) const;

    // Degrees from the map's up direction (-z) clockwise to true north.
    double trueNorthDeg(const glm::vec3& point) const;

    int epsg() const;  // 0 = the local projection has none
    std::string crsName() const;
    // For PROJ, of a plane on which `unit` metres measure one.
    std::string projString(double unit = 1) const;

private:
    glm::dvec2 toMap(double east, double north) const;  // (x, z) of a step on the projected plane
};

// Turns and scales a map so that its point so many metres north of the origin lies at a place on Earth.
void turnToMeet(GeoOrigin& origin, const LatLon& place, double distance);

// Another projection has another north and another scale: a map that `before` placed on Earth takes these, and stays there.
void stayOnEarth(GeoOrigin& origin, const GeoOrigin& before);

// Makes a map point the new origin; everything stays in its place on Earth.
void moveOrigin(Network& map, const glm::vec3& point);

// How coarse single-precision coordinates are at the map's farthest point, in metres.
double floatPrecisionAt(const Network& map);
