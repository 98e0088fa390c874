#pragma once
// The pieces that junctions are made of: connecting roads and <connection> elements. Private to this folder.

#include "formats/opendrive/odr_cubics.h"
#include "formats/opendrive/odr_writer.h"

namespace odr {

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

// The same as one road, or as a road for each lane where the bend is too tight for lanes beside the reference line.
std::vector<ORoad> connectingRoads(Run& run, int junction, const Port& from, const Port& to, const std::vector<LanePair>& lanes);

Link& linkAt(Run& run, const EndRef& end);
Link junctionLink(int id);
Link roadLink(const ORoad& road, const char* contact);

}  // namespace odr
