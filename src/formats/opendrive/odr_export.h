#pragma once
// The map as one OpenDRIVE file, and where everything went in it.

#include <cstdint>
#include <map>
#include <string>
#include <utility>
#include <vector>

#include "geometry/geo_cache.h"
#include "model/network.h"

// What the traffic lights of one junction show, step by step.
struct OdrSignalPlan {
    struct Step {
        std::string name;
        double duration = 0;              // s
        std::vector<std::string> states;  // per signal: "red", "red;yellow", "green", "yellow", "yellow flashing" or "off"
        bool actuated = false;
    };

    int junction = 0;
    uint32_t node = 0;
    std::vector<std::pair<uint32_t, int>> roadSignals;  // map road of an approach and the signal that stands for it
    double offset = 0;                                  // s
    std::vector<int> signals;
    std::vector<int> lamps;  // per signal; empty = 3 each
    std::vector<Step> steps;
};

struct OdrOptions {
    int minor = 6;          // OpenDRIVE 1.6, 1.7 or 1.8; only the header differs
    std::string simulator;  // the target's key; the file is the same for all
};

// Map stations count metres on the slope, `s` of an OpenDRIVE road counts them in plan.
struct StationMap {
    struct Knot {
        double station, s;
    };
    std::vector<Knot> knots;  // ascending; in between, both grow evenly

    double sOf(double station) const;  // never beyond the road's ends
    double stationOf(double s) const;
};

// Where everything of the map went in the file, and how much it is. A scenario beside the file finds its lanes and signals by it.
struct OdrStats {
    // Where a map road went.
    struct RoadRef {
        int id = 0;
        double s0 = 0, s1 = 0;     // stations on the map road's curve where the OpenDRIVE road begins and ends
        double length = 0;         // m in plan
        std::vector<int> laneIds;  // by lane of the profile
        StationMap plan;

        double sOf(double station) const { return plan.sOf(station); }
    };

    // A lane through a junction, from the lane that leads into it to the one that it leads into. `ring`: that one goes round a
    // roundabout, where the next junction follows.
    struct Connection {
        int fromRoad = 0, fromLane = 0;
        int road = 0, lane = 0;
        double length = 0;  // m
        double driven = 0;  // m along the middle of the lane; with the piece of ring behind it, if one follows
        int toRoad = 0, toLane = 0;
        bool ring = false;
    };

    int minor = 0;  // of the OpenDRIVE version that was written
    int roads = 0, connectingRoads = 0, junctions = 0, signals = 0;
    std::map<uint32_t, RoadRef> roadRefs;  // by id of the map road
    double maxDeviation = 0;               // m between a reference line and its road's curve
    std::vector<OdrSignalPlan> plans;      // in the order of the nodes
    std::vector<Connection> connections;   // by `fromRoad`, then by `fromLane`
};

// Writes the file. `cache` holds the map's up-to-date geometry. On failure `error` gets one sentence and `stats` stays as it
// is; both may be null.
bool exportOpenDrive(const Network& map, const GeoCache& cache, const std::string& path, std::string* error, OdrStats* stats,
                     const OdrOptions& options = {});

// The same file in pieces, for those who write it together with others.
std::vector<std::string> openDriveText(const Network& map, const GeoCache& cache, OdrStats& stats,
                                       const OdrOptions& options = {});
