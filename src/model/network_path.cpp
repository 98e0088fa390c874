// The shortest way between two nodes or control points along the roads.

#include <algorithm>
#include <glm/geometric.hpp>
#include <queue>
#include <unordered_map>

#include "model/network.h"

namespace {

using Key = uint64_t;
constexpr int kIndexBits = 21;
constexpr Key kNodeIndex = (Key(1) << kIndexBits) - 1;

Key keyOf(const Network::PointRef& ref) { return Key(ref.id) << kIndexBits | (ref.index < 0 ? kNodeIndex : Key(ref.index)); }

struct Edge {
    Key to;
    float length;
    uint32_t road;
};

struct Vertex {
    Network::PointRef ref;
    std::vector<Edge> edges;
    float distance = INFINITY;
    Key from = 0;
    uint32_t road = 0;  // travelled from there
};

using Graph = std::unordered_map<Key, Vertex>;

Graph buildGraph(const Network& map) {
    Graph graph;
    graph.reserve(map.nodes.size());
    for (const Road& road : map.roads) {
        Network::PointRef last{road.a, -1};
        glm::vec3 lastPos = map.pointPos(last);
        const auto join = [&](const Network::PointRef& ref, const glm::vec3& pos) {
            const float length = glm::distance(lastPos, pos);
            Vertex &from = graph[keyOf(last)], &to = graph[keyOf(ref)];
            from.ref = last;
            to.ref = ref;
            from.edges.push_back({keyOf(ref), length, road.id});
            to.edges.push_back({keyOf(last), length, road.id});
            last = ref;
            lastPos = pos;
        };
        for (size_t i = 0; i < road.ctrl.size(); ++i) join({road.id, int(i)}, road.ctrl[i]);
        join({road.b, -1}, map.pointPos({road.b, -1}));
    }
    return graph;
}

void measureFrom(Graph& graph, Key start, Key target) {
    using Entry = std::pair<float, Key>;
    std::priority_queue<Entry, std::vector<Entry>, std::greater<>> queue;
    graph[start].distance = 0;
    queue.push({0, start});
    while (!queue.empty()) {
        const auto [distance, key] = queue.top();
        queue.pop();
        if (key == target) return;
        const Vertex& vertex = graph[key];
        if (distance > vertex.distance) continue;
        for (const Edge& edge : vertex.edges) {
            Vertex& next = graph[edge.to];
            if (!(distance + edge.length < next.distance)) continue;
            next.distance = distance + edge.length;
            next.from = key;
            next.road = edge.road;
            queue.push({next.distance, edge.to});
        }
    }
}

}  // namespace

glm::vec3 Network::pointPos(const PointRef& ref) const {
    if (ref.index < 0) {
        const Node* at = node(ref.id);
        return at ? at->pos : glm::vec3(0);
    }
    const Road* on = road(ref.id);
    return on && ref.index < int(on->ctrl.size()) ? on->ctrl[ref.index] : glm::vec3(0);
}

std::vector<Network::PointRef> Network::pointPath(const PointRef& start, const PointRef& target,
                                                  std::vector<uint32_t>* roads) const {
    Graph graph = buildGraph(*this);
    const Key from = keyOf(start), to = keyOf(target);
    if (!graph.count(from) || !graph.count(to)) return {};
    measureFrom(graph, from, to);
    if (graph[to].distance == INFINITY) return {};

    std::vector<PointRef> points;
    std::vector<uint32_t> travelled;
    for (Key key = to;; key = graph[key].from) {
        const Vertex& vertex = graph[key];
        points.push_back(vertex.ref);
        if (key == from) break;
        if (travelled.empty() || travelled.back() != vertex.road) travelled.push_back(vertex.road);
    }
    std::reverse(points.begin(), points.end());
    std::reverse(travelled.begin(), travelled.end());
    if (roads) *roads = std::move(travelled);
    return points;
}
