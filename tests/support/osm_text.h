#pragma once
// OpenStreetMap files for tests, written in metres around 0 degrees north and east.

#include <map>
#include <string>
#include <vector>
#include "formats/openstreetmap/osm_import.h"

using OsmTags = std::map<std::string, std::string>;

class OsmText {
public:
    // `east` and `north` in m. Ids start at 1 and are counted on.
    int node(double east, double north, const OsmTags& tags = {});
    void way(const std::vector<int>& nodes, const OsmTags& tags);
    void bounds(double west, double south, double east, double north);

    std::string text() const;
    // Writes the file and returns its path.
    std::string save() const;

private:
    int nodes_ = 0;
    std::string bounds_, body_;
};

// What becomes of a file.
struct OsmImported {
    Network map;
    OsmImportStats stats;
    std::string error;
    bool done;

    explicit OsmImported(const OsmText& file, const OsmImportOptions& options = {})
        : done(importOsm(map, file.save(), options, &error, &stats)) {}
};
