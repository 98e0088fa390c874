#include "formats/openstreetmap/osm_approaches.h"

#include <algorithm>
#include <glm/geometric.hpp>
#include <string>
#include <utility>

#include "model/carriageway.h"

namespace {

constexpr float kSignalsReach = 30;  // m from traffic lights to the junction they belong to

}  // namespace

int setSignals(Network& map, const OsmFile& file, const std::vector<OsmPlace>& places) {
    int signalised = 0;
    std::vector<Node*> junctions;
    for (Node& node : map.nodes)
        if (map.degree(node.id) >= 3) junctions.push_back(&node);
    const auto signalise = [&](Node& node) {
        if (node.control == JunctionControl::Signals) return;
        node.control = JunctionControl::Signals;
        ++signalised;
    };
    for (size_t i = 0; i < file.nodes.size(); ++i)
        if (file.nodes[i].signals && map.degree(places[i].node) >= 3) signalise(*map.node(places[i].node));

    std::stable_sort(junctions.begin(), junctions.end(), [](const Node* a, const Node* b) { return a->pos.x < b->pos.x; });
    for (size_t i = 0; i < file.nodes.size(); ++i) {
        if (!file.nodes[i].signals || map.node(places[i].node) || places[i].ring >= 0) continue;
        const glm::vec3& pos = places[i].pos;
        std::pair<float, uint32_t> nearest{kSignalsReach, 0};
        Node* found = nullptr;
        auto junction = std::lower_bound(junctions.begin(), junctions.end(), pos.x - kSignalsReach,
                                         [](const Node* node, float x) { return node->pos.x < x; });
        for (; junction != junctions.end() && (*junction)->pos.x < pos.x + kSignalsReach; ++junction) {
            const std::pair at{glm::distance((*junction)->pos, pos), (*junction)->id};
            if ((*junction)->control == JunctionControl::Roundabout || at >= nearest) continue;
            nearest = at;
            found = *junction;
        }
        if (found) signalise(*found);
    }
    return signalised;
}

void giveRingsPriority(Network& map, const std::vector<OsmStretch>& stretches) {
    for (size_t i = 0; i < stretches.size(); ++i) {
        if (!isRoundabout(*stretches[i].way)) continue;
        const Road& road = map.roads[i];
        for (const uint32_t end : {road.a, road.b}) {
            Node& node = *map.node(end);
            if (node.control == JunctionControl::Priority && map.degree(end) >= 3)
                node.rules.push_back({road.id, Node::Rule::Priority});
        }
    }
}

void paintApproaches(Network& map, const std::vector<OsmStretch>& stretches) {
    for (size_t i = 0; i < stretches.size(); ++i) {
        const bool fast = isFast(*stretches[i].way), ring = isRoundabout(*stretches[i].way);
        Road& road = map.roads[i];
        const bool sidewalk = hasSidewalk(road.profile);
        const auto paint = [&](uint32_t node, bool& crosswalk, bool& stopLine) {
            const bool lights = map.node(node)->control == JunctionControl::Signals;
            crosswalk = lights || (sidewalk && !fast && !ring);
            stopLine = lights || (!fast && !ring);  // elsewhere the right of way decides
        };
        paint(road.a, road.crosswalkA, road.stopLineA);
        paint(road.b, road.crosswalkB, road.stopLineB);
    }
}
