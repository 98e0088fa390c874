#pragma once
// What changed between two versions of a map: for the undo history's labels and the compare window.

#include <cstdint>
#include <glm/vec3.hpp>
#include <string>
#include <vector>

#include "model/network.h"

struct MapChange {
    enum class Kind : int { Added, Removed, Changed };

    Kind kind = Kind::Changed;
    std::string category;         // "road", "junction", "sign" ...
    uint32_t id = 0;              // 0 for what has a name only
    std::string detail;           // what about it changed ("lanes, shape"), or that name
    glm::vec3 pos{0};             // where on the map
    std::vector<glm::vec3> path;  // a road's centreline
};

struct MapDiff {
    std::vector<MapChange> changes;
    bool terrain = false;  // heights or the size of the grid
    bool water = false;
    bool settings = false;  // georeference, lane presets or attribution

    int count(MapChange::Kind kind, const std::string& category) const;  // of every category for an empty one
    std::string summary() const;  // one line, such as "2 roads changed, 1 junction added, terrain"
};

// Everything that the map file stores of the elements and scenarios counts, and nothing else.
MapDiff diffNetworks(const Network& older, const Network& newer);

// Only the summary, which is quick also when a whole city has changed.
std::string changeSummary(const Network& older, const Network& newer);
