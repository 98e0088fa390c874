#pragma once
// All roads as one net of places whose heights depend on each other: along a road, where roads meet, and where they lie side by
// side or over one another.

#include <cstdint>
#include <glm/vec2.hpp>
#include <vector>

#include "geometry/plan_distance.h"
#include "model/network.h"

struct RoadNet {
    struct Place {
        glm::vec2 at{0};
        float height = 0;   // of the road there, in the map
        float along = 0;    // m in plan that it stands for
        int tunnel = -1;    // among the map's
        float tunnelTop = 0;
    };
    struct Line {
        uint32_t first = 0, last = 0;       // the places of its nodes
        uint32_t from = 0, count = 0;       // those between them follow each other
        float length = 0;                   // m in plan
        std::vector<float> along;           // m in plan from its start, by stop: both nodes count
        float levelA = 0, levelB = 0;       // m at its ends that belong to junctions
        float halfWidth = 0;
        PlanDistance plan;

        uint32_t place(size_t stop) const { return stop == 0 ? first : stop > count ? last : from + uint32_t(stop) - 1; }
    };
    // Where two roads share their ground. The nearest point of the other one lies between two of its places.
    struct Beside {
        uint32_t place, from, to;
        float share;  // of the way from the one to the other
    };
    // A road that goes on in another: the place before the node, the node, the place behind it.
    struct Onward {
        uint32_t before, node, behind;
        float in, out;  // m
    };

    std::vector<Place> places;  // first the nodes, in the map's order
    std::vector<Line> lines;    // in the order of the map's roads
    std::vector<Beside> beside;
    std::vector<Onward> onward;
};

RoadNet roadNet(const Network& map);
