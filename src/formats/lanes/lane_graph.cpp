#include "formats/lanes/lane_graph.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <glm/geometric.hpp>
#include <glm/gtx/spline.hpp>
#include <map>
#include <span>
#include <unordered_map>

#include "formats/lanes/ring_lanes.h"
#include "geometry/geo_cache.h"
#include "geometry/paved_surface.h"
#include "model/lane_type.h"
#include "model/network.h"
#include "topology/lane_users.h"

namespace {

constexpr float kShortestStrip = 0.5f;  // m
constexpr float kStep = 2;              // m, the most between two points of a boundary
constexpr float kParted = 0.03f;        // m that a closed lane keeps between its ends: readers tell left from right there

// The two edge points between which a lane begins or ends.
struct Gate {
    glm::vec3 left{0}, right{0};

    bool operator==(const Gate&) const = default;
    bool closed() const { return left == right; }
    glm::vec3 centre() const { return (left + right) / 2.f; }
};

Gate startOf(const LaneStrip& strip) { return {strip.left.front(), strip.right.front()}; }
Gate endOf(const LaneStrip& strip) { return {strip.left.back(), strip.right.back()}; }

LaneStrip stripOf(const Road& road, int lane) {
    LaneStrip strip;
    strip.road = road.id;
    strip.lane = lane;
    strip.type = road.profile.lanes[lane].type;
    strip.speed = road.profile.lanes[lane].speed;
    return strip;
}

class Builder {
public:
    Builder(const Network& map, const GeoCache& geo, bool withSidewalks)
        : map_(map), geo_(geo), index_(map), withSidewalks_(withSidewalks) {}

    LaneGraph build();

private:
    // Where the boundaries and strips of a road stand in the graph.
    struct Place {
        int boundary = 0;
        std::vector<int> strips;  // by lane, -1 = none
    };
    // One end of a road whose surface runs on into another's.
    struct OpenEnd {
        const Road* road;
        const Place* place;
        bool atB;
    };

    void addBoundaries(const Road& road);
    void joinSurfaces(const Node& node);
    void joinLanes(const OpenEnd& end, const OpenEnd& other);
    std::vector<OpenEnd> openEnds(const Node& node) const;
    glm::vec3& edgePoint(const OpenEnd& end, int boundary);
    Gate laneAt(const OpenEnd& end, int lane);

    void addRoadStrips(const Road& road, Place& place);
    void linkNeighbours(const Road& road, const Place& place);

    void addNodeStrips(const Node& node);
    void addMove(const Node& node, const LaneMove& move);
    void addRing(const Node& node, const RingLanes& ring, const std::vector<LaneMove>& moves);
    void addStretch(const Node& node, const RingLanes& ring, const RingLanes::Approach& last, double from, double to,
                    bool beside);
    void joinRing(const Node& node, const RingLanes& ring, const RingLanes::Approach& approach,
                  const std::vector<LaneMove>& moves, bool leaving);
    void followCarriageways(const Node& node, std::span<LaneStrip> strips) const;
    Gate gate(uint32_t road, int lane, bool arriving) const;
    void linkSuccessors();

    bool exported(const Lane& lane) const {
        return vehicleLane(lane.type) || (withSidewalks_ && laneUse(lane.type) == LaneUse::Walking);
    }

    const Network& map_;
    const GeoCache& geo_;
    const Network::IndexScope index_;
    const bool withSidewalks_;
    std::unordered_map<uint32_t, Place> places_;
    LaneGraph graph_;
};

void Builder::addBoundaries(const Road& road) {
    const RoadGeo* entry = geo_.road(road.id);
    if (!entry) return;
    const float from = entry->trimStart, length = entry->curve.length - entry->trimEnd - from;
    if (!(length >= kShortestStrip)) {
        ++graph_.shortRoads;
        return;
    }

    const int first = static_cast<int>(graph_.boundaries.size()), lanes = laneCount(road.profile);
    places_[road.id] = {first, std::vector<int>(lanes, -1)};
    graph_.boundaries.resize(first + lanes + 1);
    const int steps = static_cast<int>(std::ceil(length / kStep));
    std::vector<glm::vec3> path;
    std::vector<float> edges;
    for (int i = 0; i <= steps; ++i) {
        const float s = from + i * length / steps;
        const CurveSample sample = entry->curve.at(s);
        path.push_back(sample.pos);
        edgesAt(road.profile, s, edges);
        for (int b = 1; b <= lanes && i > 0 && i < steps; ++b) edges[b] = std::max(edges[b], edges[b - 1] + kParted);
        for (int b = 0; b <= lanes; ++b) graph_.boundaries[first + b].points.push_back(sample.pos + edges[b] * sample.side);
    }
    for (int b = 0; b <= lanes; ++b) {
        LaneGraph::Boundary& boundary = graph_.boundaries[first + b];
        keepForward(path, boundary.points);
        if (b < static_cast<int>(road.profile.marks.size())) boundary.marking = road.profile.marks[b];
        const bool left = b > 0 && exported(road.profile.lanes[b - 1]), right = b < lanes && exported(road.profile.lanes[b]);
        boundary.border = left != right;
    }
}

std::vector<Builder::OpenEnd> Builder::openEnds(const Node& node) const {
    std::vector<OpenEnd> ends;
    for (const uint32_t id : map_.roadsAt(node.id)) {
        const auto place = places_.find(id);
        if (place == places_.end()) continue;
        const Road* road = map_.road(id);
        const RoadGeo& entry = *geo_.road(id);
        if (road->a == node.id && entry.kindStart == EndKind::Open) ends.push_back({road, &place->second, false});
        if (road->b == node.id && entry.kindEnd == EndKind::Open) ends.push_back({road, &place->second, true});
    }
    // The undivided road of a split comes first: its branches follow it.
    std::stable_partition(ends.begin(), ends.end(), [&](const OpenEnd& end) { return end.road->id == node.trunk; });
    return ends;
}

glm::vec3& Builder::edgePoint(const OpenEnd& end, int boundary) {
    std::vector<glm::vec3>& points = graph_.boundaries[end.place->boundary + boundary].points;
    return end.atB ? points.back() : points.front();
}

Gate Builder::laneAt(const OpenEnd& end, int lane) { return {edgePoint(end, lane), edgePoint(end, lane + 1)}; }

// Lanes that go on in a lane of the other road begin in the very points where it ends.
void Builder::joinLanes(const OpenEnd& end, const OpenEnd& other) {
    const bool sameWay = end.atB != other.atB;  // both roads run the same way through the node
    for (int lane = 0; lane < laneCount(other.road->profile); ++lane) {
        const Lane& from = other.road->profile.lanes[lane];
        const Gate gate = laneAt(other, lane);
        if (!exported(from) || !laneOpen(glm::distance(gate.left, gate.right))) continue;
        int nearest = -1;
        float distance = kSameLaneWithin;
        for (int i = 0; i < laneCount(end.road->profile); ++i) {
            const Lane& to = end.road->profile.lanes[i];
            const bool goesOn = to.dir == (sameWay ? from.dir : -from.dir);
            if (!goesOn || !sameUsers(to, from)) continue;
            const Gate there = laneAt(end, i);
            if (!laneOpen(glm::distance(there.left, there.right))) continue;
            const float apart = glm::distance(there.centre(), gate.centre());
            if (apart > distance) continue;
            distance = apart;
            nearest = i;
        }
        if (nearest < 0) continue;
        edgePoint(other, lane) = edgePoint(end, sameWay ? nearest : nearest + 1);
        edgePoint(other, lane + 1) = edgePoint(end, sameWay ? nearest + 1 : nearest);
    }
}

void Builder::joinSurfaces(const Node& node) {
    if (node.isIntersection(map_)) return;
    const std::vector<OpenEnd> ends = openEnds(node);
    for (size_t i = 1; i < ends.size(); ++i) joinLanes(ends[0], ends[i]);
}

void Builder::addRoadStrips(const Road& road, Place& place) {
    for (int i = 0; i < laneCount(road.profile); ++i) {
        const Lane& lane = road.profile.lanes[i];
        if (!exported(lane)) continue;
        LaneStrip strip = stripOf(road, i);
        strip.reversed = lane.dir < 0;
        strip.leftBoundary = place.boundary + i + (strip.reversed ? 1 : 0);
        strip.rightBoundary = place.boundary + i + (strip.reversed ? 0 : 1);
        strip.left = graph_.boundaries[strip.leftBoundary].points;
        strip.right = graph_.boundaries[strip.rightBoundary].points;
        if (strip.reversed) {
            std::reverse(strip.left.begin(), strip.left.end());
            std::reverse(strip.right.begin(), strip.right.end());
        }
        place.strips[i] = static_cast<int>(graph_.strips.size());
        graph_.strips.push_back(std::move(strip));
    }
    linkNeighbours(road, place);
}

void Builder::linkNeighbours(const Road& road, const Place& place) {
    for (int i = 0; i + 1 < laneCount(road.profile); ++i) {
        if (place.strips[i] < 0 || place.strips[i + 1] < 0) continue;
        LaneStrip &a = graph_.strips[place.strips[i]], &b = graph_.strips[place.strips[i + 1]];
        const bool sameDir = a.reversed == b.reversed;  // a lane without a direction runs along its road
        (a.reversed ? a.leftNeighbour : a.rightNeighbour) = place.strips[i + 1];
        (a.reversed ? a.leftSameDir : a.rightSameDir) = sameDir;
        (b.reversed ? b.rightNeighbour : b.leftNeighbour) = place.strips[i];
        (b.reversed ? b.rightSameDir : b.leftSameDir) = sameDir;
    }
}

// Where a lane reaches the node at its end, or leaves the one at its start. A road that is all junction has no strips: there
// one movement ends where the next begins, in its middle.
Gate Builder::gate(uint32_t roadId, int lane, bool arriving) const {
    if (const auto place = places_.find(roadId); place != places_.end()) {
        const LaneStrip& strip = graph_.strips[place->second.strips[lane]];
        return arriving ? endOf(strip) : startOf(strip);
    }
    const Road& road = *map_.road(roadId);
    const RoadGeo& entry = *geo_.road(roadId);
    const RoadSpan span = drivableSpan(entry);
    const float s = (span.s0 + span.s1) / 2;
    const CurveSample sample = entry.curve.at(s);
    const std::vector<float> edges = edgesAt(road.profile, s);
    const glm::vec3 left = sample.pos + edges[lane] * sample.side, right = sample.pos + edges[lane + 1] * sample.side;
    return road.profile.lanes[lane].dir < 0 ? Gate{right, left} : Gate{left, right};
}

// m from the start of a line to each of its points; at least a little to the last.
std::vector<float> distancesAlong(const std::vector<glm::vec3>& line) {
    std::vector<float> along(line.size(), 0.f);
    for (size_t i = 1; i < line.size(); ++i) along[i] = along[i - 1] + glm::distance(line[i - 1], line[i]);
    along.back() = std::max(along.back(), 0.001f);
    return along;
}

// The two edges of a strip along a path, whose width changes evenly from gate to gate.
void layEdges(const std::vector<glm::vec3>& path, const Gate& from, const Gate& to, LaneStrip& strip) {
    const size_t count = path.size();
    const std::vector<float> along = distancesAlong(path);
    const float length = along.back();
    const float startWidth = glm::distance(from.left, from.right), endWidth = glm::distance(to.left, to.right);

    strip.left.resize(count);
    strip.right.resize(count);
    for (size_t i = 0; i < count; ++i) {
        const glm::vec3 step = path[std::min(i + 1, count - 1)] - path[i > 0 ? i - 1 : 0];
        const float run = std::hypot(step.x, step.z);
        const glm::vec3 side = run > 1e-6f ? glm::vec3(-step.z / run, 0, step.x / run) : glm::vec3(1, 0, 0);
        const float half = (startWidth + (endWidth - startWidth) * along[i] / length) / 2;
        strip.left[i] = path[i] - half * side;
        strip.right[i] = path[i] + half * side;
    }
    // What the ends miss the gates by is spread over the whole length.
    const auto fit = [&](std::vector<glm::vec3>& edge, const glm::vec3& first, const glm::vec3& last) {
        const glm::vec3 atStart = first - edge.front(), atEnd = last - edge.back();
        for (size_t i = 0; i < count; ++i) edge[i] += glm::mix(atStart, atEnd, along[i] / length);
        edge.front() = first;  // without what rounding leaves
        edge.back() = last;
        keepForward(path, edge);
    };
    fit(strip.left, from.left, to.left);
    fit(strip.right, from.right, to.right);
}

void Builder::addMove(const Node& node, const LaneMove& move) {
    const Gate from = gate(move.fromRoad, move.fromLane, true), to = gate(move.toRoad, move.toLane, false);
    const bool intersection = node.isIntersection(map_);
    if (move.path.size() < 2 || (!intersection && from == to)) return;
    LaneStrip strip = stripOf(*map_.road(move.fromRoad), move.fromLane);
    strip.node = node.id;
    if (intersection) strip.turn = move.kind;
    layEdges(move.path, from, to, strip);
    graph_.strips.push_back(std::move(strip));
}

// A way that is driven between an approach and the ring crosses the ring's lanes. This one joins them as an even bend from gate
// to gate does.
void bendAtRing(std::vector<glm::vec3>& way, const Gate& from, const Gate& to, bool leaving) {
    constexpr float kBent = 0.75f;  // of the way; the rest beside the road keeps off the kerbs
    const glm::vec3 a = from.centre(), b = to.centre();
    const auto ahead = [&](const Gate& gate) {
        const glm::vec3 side = gate.right - gate.left;
        return glm::normalize(gate.closed() ? b - a : glm::vec3(side.z, 0, -side.x));
    };
    const glm::vec3 out = ahead(from), in = ahead(to);
    const float half = std::sqrt((1 + std::clamp(glm::dot(out, in), -1.f, 1.f)) / 2);  // cosine of half the turn
    const float reach = glm::distance(a, b) * 2 / (1 + half);                          // as of an arc
    const std::vector<float> along = distancesAlong(way);
    for (size_t i = 0; i < way.size(); ++i) {
        const float t = along[i] / along.back();
        const glm::vec3 bend = glm::hermite(a, reach * out, b, reach * in, t);
        way[i] = glm::mix(way[i], bend, glm::smoothstep(0.f, kBent, leaving ? 1 - t : t));
    }
}

// All lanes of a piece of the ring, which lies beside an approach or between two.
void Builder::addStretch(const Node& node, const RingLanes& ring, const RingLanes::Approach& last, double from, double to,
                         bool beside) {
    const int firstBoundary = static_cast<int>(graph_.boundaries.size()), firstStrip = static_cast<int>(graph_.strips.size());
    for (int edge = 0; edge <= ring.lanes; ++edge) {
        const bool inner = edge == 0, outer = edge == ring.lanes;
        const Marking marking = inner || outer ? Marking::None : Marking::DashedWhite;
        graph_.boundaries.push_back({ring.edge(edge, from, to), marking, inner || (outer && !beside)});
    }
    const std::vector<int>& joining = last.in.empty() ? last.out : last.in;  // a footpath has neither
    const float speed = joining.empty() ? 0 : map_.road(last.end->road)->profile.lanes[joining.front()].speed;
    for (int lane = 0; lane < ring.lanes; ++lane) {
        LaneStrip& strip = graph_.strips.emplace_back();
        strip.road = last.end->road;
        strip.speed = speed;
        strip.node = node.id;
        strip.turn = kTurnStraight;
        strip.leftBoundary = firstBoundary + lane + (ring.keepsLeft ? 1 : 0);
        strip.rightBoundary = firstBoundary + lane + (ring.keepsLeft ? 0 : 1);
        strip.left = graph_.boundaries[strip.leftBoundary].points;
        strip.right = graph_.boundaries[strip.rightBoundary].points;
        const int inside = lane > 0 ? firstStrip + lane - 1 : -1, outside = lane + 1 < ring.lanes ? firstStrip + lane + 1 : -1;
        strip.leftNeighbour = ring.keepsLeft ? outside : inside;
        strip.rightNeighbour = ring.keepsLeft ? inside : outside;
    }
}

// The ways from an approach onto the ring, or off it. Lanes join each other as they lie side by side, and what one of both has
// more of joins the other's outermost one.
void Builder::joinRing(const Node& node, const RingLanes& ring, const RingLanes::Approach& approach,
                       const std::vector<LaneMove>& moves, bool leaving) {
    const std::vector<int>& lanes = leaving ? approach.out : approach.in;
    const int count = static_cast<int>(lanes.size());
    const double angle = leaving ? approach.angle - approach.before : approach.angle + approach.after;
    for (int i = 0; count > 0 && i < std::max(count, ring.lanes); ++i) {
        const int lane = lanes[std::min(i, count - 1)], on = std::min(i, ring.lanes - 1);
        const LaneMove* farthest = nullptr;  // whoever goes that far keeps to the ring longest
        for (const LaneMove& move : moves) {
            const bool takes =
                leaving ? move.toRoad == approach.end->road && move.toEnd == approach.end->end && move.toLane == lane
                        : move.fromRoad == approach.end->road && move.fromEnd == approach.end->end && move.fromLane == lane;
            if (takes && (!farthest || move.path.size() > farthest->path.size())) farthest = &move;
        }
        if (!farthest) continue;
        const glm::vec3 inner = ring.edge(on, angle, angle).back(), outer = ring.edge(on + 1, angle, angle).back();
        const Gate onRing = ring.keepsLeft ? Gate{outer, inner} : Gate{inner, outer};
        const Gate onRoad = gate(approach.end->road, lane, !leaving);
        LaneStrip strip = stripOf(*map_.road(approach.end->road), lane);
        strip.node = node.id;
        strip.turn = !leaving ? kTurnStraight : ring.keepsLeft ? kTurnLeft : kTurnRight;
        const Gate &from = leaving ? onRing : onRoad, &to = leaving ? onRoad : onRing;
        std::vector<glm::vec3> way = ring.wayToRing(farthest->path, approach, leaving);
        bendAtRing(way, from, to, leaving);
        layEdges(way, from, to, strip);
        graph_.strips.push_back(std::move(strip));
    }
}

void Builder::addRing(const Node& node, const RingLanes& ring, const std::vector<LaneMove>& moves) {
    const auto& approaches = ring.approaches;
    for (const RingLanes::Approach& at : approaches) addStretch(node, ring, at, at.angle - at.before, at.angle + at.after, true);
    for (size_t i = 0; i < approaches.size(); ++i) {
        const RingLanes::Approach &at = approaches[i], &next = approaches[(i + 1) % approaches.size()];
        addStretch(node, ring, at, at.angle + at.after, next.angle - next.before, false);
    }
    const size_t first = graph_.strips.size();
    for (const RingLanes::Approach& approach : approaches)
        for (const bool leaving : {false, true}) joinRing(node, ring, approach, moves, leaving);
    followCarriageways(node, std::span(graph_.strips).subspan(first));
}

// At intersections, and where the surface between two roads of different widths belongs to neither.
void Builder::addNodeStrips(const Node& node) {
    if (node.split || map_.degree(node.id) < 2) return;
    const std::vector<RoadEnd> ends = roadEnds(map_, geo_, node.id);
    // Who may not go everywhere needs a way of his own.
    const bool free = node.banned.empty() && !node.manualLinks;
    const bool largeRing = free && isRing(node, ends) && geo_.nodes.at(node.id).ringLanes > 1;
    if (largeRing) addRing(node, ringLanesOf(map_, geo_, node, ends), nodeMoves(map_, geo_, node, ends));
    const size_t first = graph_.strips.size();
    for (const LaneMove& move : largeRing ? ownLaneMoves(map_, geo_, node, ends) : everyonesMoves(map_, geo_, node, ends))
        addMove(node, move);
    followCarriageways(node, std::span(graph_.strips).subspan(first));
}

void Builder::followCarriageways(const Node& node, std::span<LaneStrip> strips) const {
    if (strips.empty()) return;
    Extent place;
    for (const LaneStrip& strip : strips)
        for (const Extent& edge : {extentOf(strip.left), extentOf(strip.right)})
            place = {glm::min(place.min, edge.min), glm::max(place.max, edge.max)};
    const PavedSurface surface(map_, geo_, node.id, place);
    for (LaneStrip& strip : strips) {
        surface.carry(strip.left);
        surface.carry(strip.right);
    }
}

void Builder::linkSuccessors() {
    using Key = std::array<float, 6>;
    const auto key = [](const Gate& gate) {
        return Key{gate.left.x, gate.left.y, gate.left.z, gate.right.x, gate.right.y, gate.right.z};
    };
    std::vector<LaneStrip>& strips = graph_.strips;
    const int count = static_cast<int>(strips.size());
    std::map<Key, std::vector<int>> starting;
    for (int i = 0; i < count; ++i)
        if (const Gate start = startOf(strips[i]); !start.closed()) starting[key(start)].push_back(i);
    for (int i = 0; i < count; ++i) {
        const auto next = starting.find(key(endOf(strips[i])));
        if (next == starting.end()) continue;
        for (const int j : next->second) {
            if (j == i) continue;
            strips[i].successors.push_back(j);
            strips[j].predecessors.push_back(i);
        }
    }
}

LaneGraph Builder::build() {
    for (const Road& road : map_.roads) addBoundaries(road);
    for (const Node& node : map_.nodes) joinSurfaces(node);
    for (const Road& road : map_.roads)
        if (const auto place = places_.find(road.id); place != places_.end()) addRoadStrips(road, place->second);
    for (const Node& node : map_.nodes) addNodeStrips(node);
    linkSuccessors();
    return std::move(graph_);
}

// Lays the points between two of a line evenly on the straight way between them.
void straighten(std::vector<glm::vec3>& line, size_t from, size_t to) {
    const glm::vec3 start = line[from], end = line[to];
    for (size_t i = from + 1; i < to; ++i) line[i] = glm::mix(start, end, float(i - from) / float(to - from));
}

// Whether a line could take the straight way between two of its points without turning back there.
bool leadsOn(const std::vector<glm::vec3>& path, const std::vector<glm::vec3>& line, size_t from, size_t to) {
    constexpr float kLeast = 0.01f;      // m
    constexpr float kSharpest = -0.34f;  // cosine of 110 degrees: the lines of a hairpin draw together before it
    const glm::vec3 way = line[to] - line[from];
    const auto agrees = [&](const glm::vec3& step) {
        return glm::dot(way, step) > kSharpest * glm::length(way) * glm::length(step);
    };
    return glm::length(way) > kLeast && glm::dot(way, path[to] - path[from]) > 0 &&
           (from == 0 || agrees(line[from] - line[from - 1])) && (to + 1 == line.size() || agrees(line[to + 1] - line[to]));
}

// The points of a line between which the straight way leads past a fold, as near to it as possible.
std::pair<size_t, size_t> aroundFold(const std::vector<glm::vec3>& path, const std::vector<glm::vec3>& line, size_t first,
                                     size_t end) {
    constexpr size_t kReach = 20;  // points: folds are no longer than a turn is
    const size_t last = line.size() - 1;
    for (size_t reach = 0; reach <= kReach; ++reach)
        for (size_t back = 0; back <= reach; ++back) {
            const size_t from = first - std::min(first, back), to = std::min(last, end + reach - back);
            if (leadsOn(path, line, from, to)) return {from, to};
        }
    if (last <= kReach) return {0, last};
    return {first, end};
}

// Where the points of a line all but fall together, takes in neighbours until they have room: readers divide by their distance.
void keepApart(std::vector<glm::vec3>& line) {
    constexpr float kApart = 0.01f;  // m
    const size_t last = line.size() - 1;
    for (size_t i = 0; i < last; ++i) {
        if (glm::distance(line[i], line[i + 1]) >= kApart / 2) continue;
        size_t from = i, to = i + 1;
        while (glm::distance(line[from], line[to]) < kApart * float(to - from) && (from > 0 || to < last)) {
            from -= from > 0;
            to += to < last;
        }
        straighten(line, from, to);
        i = to - 1;
    }
}

}  // namespace

void keepForward(const std::vector<glm::vec3>& path, std::vector<glm::vec3>& edge) {
    const size_t last = edge.size() - 1;
    const auto runsBack = [&](size_t i) { return glm::dot(edge[i + 1] - edge[i], path[i + 1] - path[i]) <= 0; };
    for (size_t i = 0; i < last; ++i) {
        if (!runsBack(i)) continue;
        size_t end = i + 1;
        while (end < last && runsBack(end)) ++end;
        const auto [from, to] = aroundFold(path, edge, i, end);
        straighten(edge, from, to);
        i = to - 1;
    }
    keepApart(edge);
}

LaneGraph buildLaneGraph(const Network& map, const GeoCache& geo, bool withSidewalks) {
    return Builder(map, geo, withSidewalks).build();
}
