#include "editor/map_copy.h"

#include <chrono>
#include <utility>

namespace {

constexpr size_t kLargeMap = 2000;  // roads; smaller ones are copied in a moment anyway
constexpr size_t kMostSpares = 2;   // an edit may follow at once on the check or the autosave of the one before

// How long the lists of a road are.
struct RoadShape {
    uint32_t points, lanes, marks;
};

std::vector<RoadShape> shapesOf(const Network& map) {
    std::vector<RoadShape> shapes;
    shapes.reserve(map.roads.size());
    for (const Road& road : map.roads)
        shapes.push_back({uint32_t(road.ctrl.size()), uint32_t(road.profile.lanes.size()), uint32_t(road.profile.marks.size())});
    return shapes;
}

// A map with as many elements, which hold nothing yet.
Network emptyLike(const std::vector<RoadShape>& shapes, size_t nodes, size_t props) {
    Network map;
    map.nodes.resize(nodes);
    map.props.resize(props);
    map.roads.resize(shapes.size());
    for (size_t i = 0; i < shapes.size(); ++i) {
        map.roads[i].ctrl.resize(shapes[i].points);
        map.roads[i].profile.lanes.resize(shapes[i].lanes);
        map.roads[i].profile.marks.resize(shapes[i].marks);
    }
    return map;
}

}  // namespace

void MapCopier::prepare(const Network& map) {
    if (spare_.valid() && spare_.wait_for(std::chrono::seconds(0)) == std::future_status::ready) spares_.push_back(spare_.get());
    if (spare_.valid() || spares_.size() >= kMostSpares || map.roads.size() < kLargeMap) return;
    spare_ = std::async(std::launch::async, emptyLike, shapesOf(map), map.nodes.size(), map.props.size());
}

Network MapCopier::copy(const Network& map) {
    if (spares_.empty()) return map;
    Network copy = std::move(spares_.back());
    spares_.pop_back();
    // What was meant for a much larger map would keep all its memory.
    if (copy.roads.size() > map.roads.size() + map.roads.size() / 8) return map;
    copy = map;
    return copy;
}

void MapCopier::recycle(Network map) {
    if (map.roads.size() < kLargeMap || spares_.size() >= kMostSpares) return;
    map.terrain = {};  // maps share their ground
    spares_.push_back(std::move(map));
}
