#pragma once
// Bridges and tunnels: where two streets cross without a junction and the data says which is above, they get the heights for it.

#include <cstdint>
#include <glm/vec3.hpp>
#include <vector>

#include "formats/openstreetmap/osm_file.h"
#include "model/network.h"

// Which of two lines passes over the other: the one with the higher layer, else a bridge over the rest, and a tunnel below it.
struct OsmLevel {
    int layer = 0;
    int structure = 0;  // +1 bridge, -1 tunnel

    auto operator<=>(const OsmLevel&) const = default;
    bool below() const { return layer < 0 || (layer == 0 && structure < 0); }
};

OsmLevel levelOf(const OsmWay& way);

// Part of a roundabout: it rises and sinks with its node.
struct OsmArc {
    uint32_t node = 0;
    std::vector<glm::vec3> points;
    float width = 0;  // m
    OsmLevel level;
};

// How far a road of such a length stays level from a node at its end.
float levelReach(const Network& map, uint32_t node, float length);

// Brings bridges that pass over no road down to the ground, where nothing sets them apart from the rest of their street.
void groundIdleBridges(Network& map, std::vector<OsmLevel>& levels, const std::vector<OsmArc>& arcs);

// Lifts and lowers the roads of a flat map. `levels` are those of its roads, in their order. Ramps begin where they must, and
// junctions rise and sink with their roads. Crossings without room for ramps stay flat.
void separateLevels(Network& map, const std::vector<OsmLevel>& levels, const std::vector<OsmArc>& arcs);
