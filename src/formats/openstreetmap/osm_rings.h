#pragma once
// The roundabouts of an OpenStreetMap file: rings of ways that become one node of the map each.

#include <functional>
#include <glm/vec3.hpp>
#include <map>
#include <unordered_map>
#include <vector>

#include "formats/openstreetmap/osm_file.h"
#include "formats/openstreetmap/osm_levels.h"
#include "model/network.h"

// What the import knows about a node of the file, beside its record, or about a place where a way crosses the area's border.
struct OsmPlace {
    glm::vec3 pos{0};
    int uses = 0;       // by ways; their first and last node count twice
    int arms = 0;       // of ways that lead away from here
    int ring = -1;      // the roundabout that holds it
    int same = -1;      // a junction less than a road's length away, which stands for this one, too
    uint32_t node = 0;  // made for it
};

// Approaches end in the middle of a roundabout, and are drawn up to its ring.
bool insideRoundabout(const Node& node, const glm::vec3& pos);

class OsmRings {
public:
    // `places` may grow, but begin like `OsmFile::nodes`.
    OsmRings(const OsmFile& file, std::vector<OsmPlace>& places, Network& map) : file_(file), places_(places), map_(map) {}

    // Makes the nodes. The places of a ring know it from then on.
    void find();
    // Once the uses and arms of all places are counted: lets streets begin at a ring that would divide right before it.
    void extendRingsToNearJunctions();
    // Takes away those outside the area that no road leads to.
    void dropFar(const std::function<bool(const glm::vec3&)>& inArea);

    bool inRing(const OsmWay& way) const { return isRoundabout(way) && places_[way.nodes[0]].ring >= 0; }
    bool nearRing(int ring, const glm::vec3& pos) const;
    uint32_t nodeOf(int ring) const { return rings_[ring].node; }
    // The first points of a road that begins at such a place; none where there is no ring.
    std::vector<glm::vec3> fromMiddle(int place) const;
    std::vector<OsmArc> arcs() const;
    int count() const;  // of the nodes

private:
    struct Ring {
        std::vector<int> nodes;  // places
        float width = 0;         // m, of its widest way
        float outer = 0;         // m, radius
        int approaches = 0;
        uint32_t node = 0;
    };

    void findRings();
    void dropOtherRings();
    std::vector<glm::vec3> pointsOf(const Ring& ring) const;
    void makeRoundabouts();
    std::map<int, std::vector<std::vector<int>>> nextToRings() const;

    const OsmFile& file_;
    std::vector<OsmPlace>& places_;
    Network& map_;
    std::vector<Ring> rings_;
    std::unordered_map<int, std::vector<int>> leads_;  // from a ring to the junctions that belong to it: the places between
};
