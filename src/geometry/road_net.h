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
        float height = 0;  // of the road there
        float length = 0;  // m of road that it stands for
    };
    // A road from its node `a` to its node `b`. Both are among its stops.
    struct Line {
        uint32_t a = 0, b = 0;          // their places
        uint32_t first = 0, count = 0;  // the places between them follow each other
        std::vector<float> along;       // by stop: m in plan from the road's start
        float levelA = 0, levelB = 0;   // m at its ends that belong to junctions
        float halfWidth = 0;
        PlanDistance plan;

        uint32_t place(size_t stop) const { return stop == 0 ? a : stop > count ? b : first + uint32_t(stop) - 1; }
        size_t stops() const { return count + 2; }
        float length() const { return along.back(); }
        float step(size_t stop) const { return along[stop] - along[stop - 1]; }  // from the stop before
    };
    // Where two roads share their ground. The nearest point of the other one lies between two of its places.
    struct Beside {
        uint32_t place, from, to;
        float share;   // of the way from the one to the other
        int over = 0;  // +1 the place passes over the other road, -1 under it
        // Whether they would be level with each other as two streets. Of roads that cross above one another only the middle would.
        bool level = true;

        template <class Heights>
        double gap(const Heights& heights) const {
            return heights[place] - heights[from] * (1 - share) - heights[to] * share;
        }
    };
    // A road that goes on in another: the place before their node, the node, the place behind it.
    struct Onward {
        uint32_t before, node, behind;
        float in, out;  // m
    };
    struct Step {
        float length;  // m
        uint32_t to;
    };

    std::vector<Place> places;  // first the nodes, in the map's order
    std::vector<Line> lines;    // in the order of the map's roads
    std::vector<Beside> beside;
    std::vector<Onward> onward;
    std::vector<std::vector<Step>> steps;  // to the next places along the roads, by place

    // How far it is along the roads from the nearest of some places, which have 0. `passes` says where one may go on; what lies
    // farther off than `farthest` metres has INFINITY.
    template <class Passes>
    void spread(std::vector<float>& ways, float farthest, const Passes& passes) const;
};

RoadNet roadNet(const Network& map);

template <class Passes>
void RoadNet::spread(std::vector<float>& ways, float farthest, const Passes& passes) const {
    using Way = std::pair<float, uint32_t>;
    std::priority_queue<Way, std::vector<Way>, std::greater<>> open;
    for (uint32_t i = 0; i < ways.size(); ++i)
        if (ways[i] == 0) open.push({0, i});
    while (!open.empty()) {
        const auto [way, here] = open.top();
        open.pop();
        if (way > ways[here]) continue;
        for (const Step& step : steps[here])
            if (way + step.length < std::min(ways[step.to], farthest) && passes(step.to))
                open.push({ways[step.to] = way + step.length, step.to});
    }
}
