#pragma once
// How roads go on across the nodes of the map. Private to this folder.

#include "formats/opendrive/odr_writer.h"
#include "topology/movements.h"

namespace odr {

// What the map's lanes do at a node. Found before the roads are built: some need a little room there.
struct Meeting {
    enum class Kind : int { None, Split, Joint, Roundabout, Junction };

    Kind kind = Kind::None;
    const Node* node = nullptr;
    std::vector<uint32_t> roads;  // exported ones, in the map's order
    std::vector<LaneMove> moves;  // of a junction
    bool flush = false;           // a junction between roads that leave no gap
};

// `exported` tells by id which roads will be written.
Meeting planMeeting(const Run& run, const Node& node, const std::unordered_map<uint32_t, int>& exported);

// The roads inside the junctions of a node, from `first` up to `end` in `Run::roads`.
struct InnerRoads {
    uint32_t node;
    size_t first, end;
};

// Links the roads at every node, and adds the junctions with the roads inside them.
std::vector<InnerRoads> joinRoads(Run& run, const std::vector<Meeting>& meetings);

// Lays the roads inside junctions on what is built there (odr_heights.cpp).
void followCarriageways(Run& run, const Network::IndexScope& index, const std::vector<InnerRoads>& groups);

// The kinds that have files of their own.
void writeRoundabout(Run& run, const Node& node, const std::vector<EndRef>& ends);
void writeSplit(Run& run, const Node& node, const std::vector<EndRef>& ends);

}  // namespace odr
