#pragma once
// LiDAR point clouds from LAS files.

#include <cstdint>
#include <glm/vec3.hpp>
#include <string>
#include <vector>

struct PointCloud {
    std::vector<glm::dvec3> points;  // easting, northing and elevation
    // Of each point.
    std::vector<uint16_t> intensity;
    std::vector<uint8_t> classification;
    std::vector<uint8_t> rgb;  // three bytes a point, empty without colours

    bool hasColour = false;
    int epsg = 0;        // 0 = unknown
    uint64_t total = 0;  // points in the file
    glm::dvec3 boundsMin{1e300}, boundsMax{-1e300};
};

// LAS 1.0 to 1.4. Of more than `most` points (0 = no limit) every second, third ... is read. On failure `error` gets one
// sentence.
bool readLas(const std::string& path, uint64_t most, PointCloud& out, std::string* error = nullptr);
