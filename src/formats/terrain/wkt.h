#pragma once
// What a coordinate system's description in WKT says about its EPSG code and its units.

#include <string_view>

int epsgOfDescription(std::string_view text);   // by its code, else by its name; 0 = neither says
int epsgOfWkt(std::string_view text);           // 0 = it names none
int epsgOfUtmName(std::string_view text);       // of "UTM zone 32N" however it is written, 0 = not there, or on another ellipsoid
double planeUnitOfWkt(std::string_view text);   // m, of projected coordinates; 0 = it names none
double heightUnitOfWkt(std::string_view text);  // m; 0 = it names none
