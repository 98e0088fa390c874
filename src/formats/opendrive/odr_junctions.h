#pragma once
// How roads go on across the nodes of the map. Private to this folder.

#include "formats/opendrive/odr_lines.h"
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

// Links the roads at every node, and adds the junctions with the roads inside them.
void joinRoads(Run& run, const std::vector<Meeting>& meetings);

// --- Shared by the kinds of junctions -------------------------------------------------------------------------------

// The <junction> element that is being written.
struct JunctionText {
    int id = 0;
    Xml xml{1};
    int connections = 0;

    JunctionText(Run& run, const std::string& name);

    // `lanes` are pairs of an incoming road's lane and the connecting road's.
    void connect(int incoming, const ORoad& connecting, const char* contact, const std::vector<std::pair<int, int>>& lanes);
};

// A road's end as traffic through the junction sees it.
struct Port {
    const ORoad& road;
    bool atStart;
    Pose pose;  // of the road's reference line, in the direction of that traffic
    bool turned;

    Port(const ORoad& road, bool atStart, bool leavesRoad);

    LaneSpan span(int lane) const;
    double centre() const;  // `t` of lane 0
    const char* contact() const { return atStart ? "start" : "end"; }
};

// A new road of `length` 0 without lanes.
ORoad innerRoad(Run& run, int junction, const std::string& name, bool lht);

// Lays the road from one pose to another.
void layAcross(ORoad& road, const Pose& a, const Pose& b);

// A lane's width over the whole of such a road.
Poly widthPoly(double length, Blend width);

struct LanePair {
    int from, to;
};

// A road through a junction from neighbouring lanes to neighbouring lanes, both listed from the inside out.
ORoad connectingRoad(Run& run, int junction, const Port& from, const Port& to, const std::vector<LanePair>& lanes);

Link& linkAt(Run& run, const EndRef& end);
Link junctionLink(int id);
Link roadLink(const ORoad& road, const char* contact);

void writeRoundabout(Run& run, const Node& node, const std::vector<EndRef>& ends);
void writeSplit(Run& run, const Node& node, const std::vector<EndRef>& ends);

}  // namespace odr
