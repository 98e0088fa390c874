#pragma once
// Who gets where on a map: its lanes, cut into short steps, and which of them lead into which. It looks at every lane that is
// driven in, also by bicycles and trams, and finds lanes again by their place after an edit has numbered them anew.

#include <glm/vec3.hpp>
#include <map>
#include <set>
#include <vector>

#include "geometry/geo_cache.h"
#include "model/network.h"
#include "topology/lane_router.h"

// The middle of a lane, half-way along its road.
struct LaneSpot {
    uint32_t road = 0;
    int lane = -1;
    LaneType type = LaneType::Driving;
    glm::vec3 pos{0}, heading{0};
};

class LaneWays {
public:
    // Only of these roads. The map and its geometry must outlive it.
    LaneWays(const Network& map, const GeoCache& geo, const std::set<uint32_t>& roads);

    std::vector<LaneSpot> spots() const;
    // For each spot, also one of an earlier map, whether there still is such a lane at its place, and which others it leads to.
    struct Reach {
        bool there = false;
        std::vector<bool> others;
    };
    std::vector<Reach> reach(const std::vector<LaneSpot>& spots) const;

private:
    // The steps of one road: those of its first lane, then of the next.
    struct Steps {
        int first = 0, count = 1;
        RoadSpan span;

        float station(int step) const { return span.s0 + (float(step) + 0.5f) * (span.s1 - span.s0) / float(count); }
        int at(float s) const;
        int of(int lane, int step) const { return first + lane * count + step; }
    };

    static bool open(const Road& road, int lane, float s);
    LaneSpot spot(const Road& road, int lane, float s) const;
    void lead(const Road& road, const Steps& steps);
    void leave(const Road& road, int lane, std::vector<int>& next);
    int find(const LaneSpot& wanted) const;
    std::vector<bool> from(int step) const;

    const Network& map_;
    const GeoCache& geo_;
    const LaneRouter router_;
    std::map<uint32_t, Steps> roads_;
    std::vector<std::vector<int>> next_;  // by step
};
