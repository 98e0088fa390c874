#pragma once
// What an OpenStreetMap way looks like as a road: its class by the `highway` tag, and its lanes.

#include <string_view>

#include "formats/openstreetmap/osm_file.h"
#include "model/country.h"
#include "model/profile.h"

struct OsmClass {
    std::string_view highway;
    int lanes;        // per direction, when the way does not say
    float laneWidth;  // m
    bool sidewalks;   // when the way does not say
    bool shoulders;
    int rank;  // importance, 0 to 9
};

// Null for ways that no car drives on.
const OsmClass* classOf(std::string_view highway, bool minorRoads);

// The reader keeps only ways of a known class.
inline const OsmClass& knownClass(const OsmWay& way) { return *classOf(way.highway, true); }

// The cross-section of every road made from a way.
Profile makeProfile(const OsmWay& way, const OsmClass& roadClass, bool oneway,
                    const CountryProfile& country = countryProfile(""));
