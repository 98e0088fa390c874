#pragma once
// All roads as one net of places whose heights depend on each other: along a road, where roads meet, and where they lie side by
// side or over one another.

#include <algorithm>
#include <cstdint>
#include <functional>
#include <glm/vec2.hpp>
#include <queue>
#include <utility>
#include <vector>

#include "geometry/plan_distance.h"
#include "model/network.h"

struct RoadNet {
    struct Place {
        glm::vec2 at{0};
        float height = 0;   // of the road there, in the map
        float along = 0;    // m in plan that it stands for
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

    struct Step {
        float length;  // m
        uint32_t to;
    };
    // m along the roads from the nearest of the places that have a start, where `passes` lets one go on. Beyond `farthest` INFINITY.
    template <class Passes>
    std::vector<float> ways(std::vector<float> starts, float farthest, const Passes& passes) const;

    std::vector<Place> places;  // first the nodes, in the map's order
    std::vector<Line> lines;    // in the order of the map's roads
    std::vector<Beside> beside;
    std::vector<Onward> onward;
    std::vector<std::vector<Step>> steps;  // to the next places along the roads, by place
};

template <class Passes>
std::vector<float> RoadNet::ways(std::vector<float> starts, float farthest, const Passes& passes) const {
    using Far = std::pair<float, uint32_t>;
    std::priority_queue<Far, std::vector<Far>, std::greater<>> open;
    for (uint32_t i = 0; i < starts.size(); ++i)
        if (starts[i] < farthest) open.push({starts[i], i});
    while (!open.empty()) {
        const auto [far, here] = open.top();
        open.pop();
        if (far > starts[here]) continue;
        for (const Step& step : steps[here])
            if (far + step.length < std::min(starts[step.to], farthest) && passes(step.to))
                open.push({starts[step.to] = far + step.length, step.to});
    }
    return starts;
}

RoadNet roadNet(const Network& map);
