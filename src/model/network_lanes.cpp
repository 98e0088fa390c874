// Lanes are named by their number, counted from the left, all over the map. When a road's lanes change, the names follow.

#include <algorithm>
#include <cmath>
#include <utility>

#include "model/network.h"
#include "model/references.h"

namespace {

// Where the lanes of a road went.
struct Renumbering {
    uint32_t road;
    Profile before;
    std::vector<int> now;  // by old number; -1 = removed

    bool names(uint32_t named, int lane) const { return named == road && lane >= 0 && lane < int(now.size()); }
    bool removed(uint32_t named, int lane) const { return names(named, lane) && now[lane] < 0; }

    // What stood on a removed lane moves to the one beside it, if possible to one of the same direction.
    int nearest(int lane) const {
        const auto centre = [&](int i) { return before.laneLeft(i) + before.lanes[i].width / 2; };
        int best = -1;
        float leastCost = INFINITY;
        for (int i = 0; i < int(now.size()); ++i) {
            constexpr float kOtherWay = 1000;  // m, further than any lane
            const float cost =
                std::abs(centre(i) - centre(lane)) + (before.lanes[i].dir == before.lanes[lane].dir ? 0 : kOtherWay);
            if (now[i] < 0 || cost >= leastCost) continue;
            best = now[i];
            leastCost = cost;
        }
        return best;
    }
    void follow(uint32_t named, int& lane) const {
        if (names(named, lane)) lane = now[lane] < 0 ? nearest(lane) : now[lane];
    }
};

void renumberNode(Node& node, const Renumbering& lanes) {
    const size_t links = node.links.size();
    std::erase_if(node.links, [&](const Node::LaneLink& link) {
        return lanes.removed(link.fromRoad, link.fromLane) || lanes.removed(link.toRoad, link.toLane);
    });
    if (links > 0 && node.links.empty()) node.manualLinks = false;  // else nothing could pass any more
    for (int i = int(node.program.detectors.size()) - 1; i >= 0; --i)
        if (const SignalDetector& detector = node.program.detectors[i]; lanes.removed(detector.road, detector.lane))
            node.program.removeDetector(i);
    eachRoadNamed(node, [&](uint32_t& road, int* lane) {
        if (lane) lanes.follow(road, *lane);
    });
}

}  // namespace

void Network::setLanes(uint32_t id, Profile profile) {
    Road* edited = road(id);
    if (!edited) return;
    const std::vector<int> was = std::exchange(profile.laneWas, {});
    Renumbering lanes{id, std::exchange(edited->profile, std::move(profile)), {}};
    if (was.empty()) return;
    lanes.now.assign(lanes.before.lanes.size(), -1);
    bool moved = false;
    for (int i = 0; i < int(was.size()); ++i) {
        if (was[i] >= 0) lanes.now[was[i]] = i;
        moved |= was[i] != i;
    }
    if (!moved && was.size() == lanes.now.size()) return;

    if (Node* start = node(edited->a)) renumberNode(*start, lanes);
    if (Node* end = node(edited->b); end && edited->b != edited->a) renumberNode(*end, lanes);
    eachLaneChange(*this, [&](uint32_t road, int& lane) { lanes.follow(road, lane); });
    eachPosition(*this, [&](const PositionRef& position) { lanes.follow(position.road, position.lane); });
}
