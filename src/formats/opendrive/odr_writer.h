#pragma once
// The working data of one OpenDRIVE export, and its steps. Private to this folder.
//
// Every road becomes a record first, and the file is written when all of them stand. OpenDRIVE counts x east, y north and
// lateral positions `t` to the left; the map counts z south and lateral positions to the right. Lanes are numbered from the
// centre lane 0 outwards: 1, 2, ... to the left of the road's direction, -1, -2, ... to the right.

#include <cstdint>
#include <map>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

#include "formats/opendrive/odr_export.h"
#include "formats/opendrive/odr_map.h"
#include "formats/xml_text.h"
#include "geometry/road_items.h"
#include "model/country.h"

namespace odr {

// --- Records --------------------------------------------------------------------------------------------------------

struct Pose {
    double x = 0, y = 0, z = 0;
    double hdg = 0;    // rad, counter-clockwise from east
    double slope = 0;  // height per metre in plan
    double roll = 0;   // rad, positive raises the left side
};

// One piece of a reference line: an arc, or a cubic (u, v) of a parameter from 0 to 1, u along `hdg` and v to its left.
struct Geom {
    double x = 0, y = 0, hdg = 0, length = 0;
    bool arc = false;
    double curvature = 0;  // 1/m, of an arc
    double bU = 0, cU = 0, dU = 0, bV = 0, cV = 0, dV = 0;
};

using Poly = OdrPoly;

struct OLane {
    int id = 0;
    LaneType type = LaneType::Driving;
    int dir = 1;                                    // +1 along the reference line, -1 against it, 0 none or both
    double height = 0;                              // m
    double speed = 0;                               // km/h, 0 = no limit
    std::vector<Poly> widths;                       // never empty
    std::vector<std::pair<double, Marking>> marks;  // of the outer boundary, each from its `s` on; never empty
    int pred = 0, succ = 0;                         // 0 = none
};

struct Signal {
    double s = 0, t = 0;
    int id = 0;  // 0 until numbered
    std::string name;
    std::string orientation = "+";  // "+" is read by traffic along the road, "-" by the other way
    std::string type, subtype = "-1", country = "DE", unit, text;
    double value = -1;  // negative = none
    double zOffset = 1.8, height = 0.8, width = 0.8;
    bool dynamic = false;
    std::vector<int> lanes;  // that it applies to; empty = all
};

struct Link {
    std::string elementType;  // "road", "junction", or empty for no link
    int elementId = 0;
    std::string contactPoint;  // of a road: "start" or "end"
};

// A road as it will be written. `OdrRoad` is one that was read.
struct ORoad {
    // A barrier, or a stretch of one.
    struct Obj {
        double s = 0, length = 0;
        double t = 0, tEnd = 0;
        double zOffset = 0, width = 0, height = 0;
        std::string name;
    };

    int id = 0;
    std::string name;
    int junction = -1;  // that the road belongs to
    std::vector<Geom> geoms;
    std::vector<Poly> elevation, superelevation;
    double length = 0;
    std::vector<Poly> laneOffsets;                        // of the centre lane from the reference line; never empty
    std::vector<std::pair<double, Marking>> centerMarks;  // as `OLane::marks`
    double speed = 0;                                     // km/h, 0 = no limit
    std::vector<OLane> left, right;                       // from the centre outwards
    std::vector<int> laneIds;                             // by lane of the map road's profile
    bool lht = false;                                     // traffic keeps left
    Pose startPose, endPose;                              // of the reference line, both along the road
    Link pred, succ;
    std::vector<Signal> signals;
    size_t painted = 0;                              // leading signals that are paint on the road, which are numbered first
    std::vector<std::pair<double, double>> tunnels;  // s and length
    std::vector<Obj> barriers;
    std::vector<std::string> objects;  // finished elements

    uint32_t mapRoad = 0;             // 0 for the roads inside junctions
    double mapStart = 0, mapEnd = 0;  // stations on the map road's curve

    StationMap plan;
    double sOf(double station) const { return plan.sOf(station); }  // everything that the map gives by station comes through here
    bool covers(double station) const { return station >= mapStart && station <= mapEnd; }

    const OLane* lane(int id) const;
};

// Where a lane lies across its road, seen along the reference line (odr_lanes.cpp).
struct LaneSpan {
    double left = 0, right = 0;            // t
    double leftSlope = 0, rightSlope = 0;  // per metre of s
};
LaneSpan laneSpan(const ORoad& road, int lane, double s);

// A road's end at the node that is being written.
struct EndRef {
    int road = 0;  // in `Run::roads`
    bool atStart = false;
};

// CARLA takes a link to a junction for one to a road when a road has that number. No file is long enough for so many roads.
inline constexpr int kFirstJunction = 10'000'001;

// One export.
struct Run {
    const Network& map;
    const GeoCache& cache;
    std::vector<ORoad> roads = {};  // those of the map, then those inside junctions
    int nextRoad = 1, nextJunction = kFirstJunction, nextController = 1, nextSignal = 1;
    std::vector<std::string> controllers = {}, junctions = {}, junctionGroups = {};  // finished elements
    OdrStats stats = {};

    const ORoad& road(const EndRef& end) const { return roads[end.road]; }
    ORoad& road(const EndRef& end) { return roads[end.road]; }
};

// The end of a map road among those at a node; null when it is not there or not written (odr_junctions.cpp).
const EndRef* endOf(const Run& run, const std::vector<EndRef>& ends, uint32_t mapRoad);

// The Driving and Bus lanes that lead into the node, or out of it, at a road's end. In the order in which they lie outwards
// from the middle of the road (odr_lanes.cpp).
std::vector<int> lanesInto(const ORoad& road, bool atStart);
std::vector<int> lanesOutOf(const ORoad& road, bool atStart);

// --- Roads: called for many of them at the same time ----------------------------------------------------------------

// What a road record is made from.
struct Source {
    const Network& map;
    const GeoCache& cache;
    const Road& road;
    const RoadGeo& geo;
    const RoadItems& items;  // that stand on the road
};

// Lays the reference line, its heights and its banking along the road's stretch of the map curve, with its ends turned by so
// many radians. Returns by how many metres it strays from there (odr_reference_line.cpp).
double fitReferenceLine(const Curve& curve, double turnStart, double turnEnd, ORoad& road);

// Fills everything of the cross-section (odr_lanes.cpp).
void buildLanes(const Profile& profile, const CountryProfile& country, ORoad& road);

// Fills `objects`, `barriers` and `tunnels`. The record's lines and lanes stand already (odr_objects.cpp).
void addRoadObjects(const Source& source, ORoad& road);

// Appends the stop lines, give-way lines and arrows (`painted` of them), then the map's signs, all without an id
// (odr_signals.cpp, as all signs and lights).
void addRoadSignals(const Source& source, ORoad& road);

// --- Junctions: called one after another ----------------------------------------------------------------------------

struct JunctionSite {
    const Node& node;
    int id = 0;  // of the OpenDRIVE junction
    const std::vector<EndRef>& ends;
};

// The traffic lights that were put up at a junction, by signal id.
struct JunctionHeads {
    std::vector<int> all;                  // in the order in which they were made
    std::vector<std::vector<int>> groups;  // by group of the signal program that runs the junction; else empty
    std::map<uint32_t, int> main;          // the one that stands for an approach, by map road
};

// Puts signs or traffic lights up at the ends of the approaches. They are numbered at once.
JunctionHeads addJunctionSignals(Run& run, const JunctionSite& site);

// "Give way" and "Roundabout" at an approach whose traffic enters a ring.
void addRoundaboutSigns(Run& run, const EndRef& end);

// Makes the controllers and the signal plan, and writes what belongs into the open junction element (odr_controllers.cpp).
void addControllers(Run& run, const JunctionSite& site, const JunctionHeads& heads, Xml& junction);

// --- The document ---------------------------------------------------------------------------------------------------

void writeHeader(Xml& xml, const Run& run);   // odr_header.cpp
void writeRoad(Xml& xml, const ORoad& road);  // odr_road.cpp

}  // namespace odr
