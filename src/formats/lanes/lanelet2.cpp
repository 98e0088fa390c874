// Nodes are points, ways are lane boundaries and stop lines, relations are lanelets and traffic lights.

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <map>
#include <set>
#include <span>
#include <utility>

#include "formats/lanes/lane_exports.h"
#include "formats/lanes/lane_graph.h"
#include "formats/output_files.h"
#include "formats/parallel_text.h"
#include "formats/xml_text.h"
#include "geometry/geo_frame.h"
#include "geometry/traffic_lights.h"
#include "model/lane_type.h"
#include "model/network.h"
#include "model/number_text.h"
#include "model/plane.h"
#include "topology/movements.h"

namespace {

constexpr double kStandInLat = 49, kStandInLon = 8.4;  // degrees
constexpr float kCell = 0.02f;                         // m in plan within which points are one node...
constexpr float kCellHeight = 0.05f;                   // ...and in height
constexpr float kLightHeight = 5;                      // m above the stop line
constexpr float kNonUrban = 90;                        // km/h

using Tags = std::vector<std::pair<const char*, const char*>>;

struct Line {
    const char* subtype = "solid";
    bool yellow = false;
};
constexpr Line kLines[] = {
    {},  // none
    {"solid"},
    {"dashed"},
    {"dashed"},
    {"solid_solid"},
    {"solid_dashed"},
    {"dashed_solid"},
    {"solid", true},
    {"dashed", true},
    {"solid_solid", true},
    {"solid_dashed", true},
    {"dashed_solid", true},
};
static_assert(std::size(kLines) == kMarkingCount);

Tags boundaryTags(Marking marking, bool border) {
    if (marking == Marking::None) return {{"type", border ? "road_border" : "virtual"}};
    const Line& line = kLines[std::clamp(int(marking), 0, kMarkingCount - 1)];
    Tags tags{{"type", "line_thin"}, {"subtype", line.subtype}};
    if (line.yellow) tags.emplace_back("color", "yellow");
    return tags;
}

const char* subtypeOf(LaneType type) {
    switch (type) {
        case LaneType::Sidewalk:
            return "walkway";
        case LaneType::Bike:
            return "bicycle_lane";
        case LaneType::Bus:
            return "bus_lane";
        case LaneType::Driving:
        case LaneType::CentreTurn:
        case LaneType::Tram:     // `writeLanelet` adds who uses it
        case LaneType::Parking:  // this one and the rest are left out of the file
        case LaneType::Shoulder:
        case LaneType::Hatched:
        case LaneType::Median:
        case LaneType::Verge:
        case LaneType::Barrier:
            return "road";
    }
    return "road";
}

const char* directionOf(uint8_t turn) {
    if (turn & kTurnLeft) return "left";
    return turn & kTurnRight ? "right" : "straight";
}

// The two edges of a lanelet, in the direction of travel.
struct Edges {
    std::vector<glm::vec3> left, right;
};

// Seen from above, beside the nearest piece of the line.
bool isRightOf(const std::vector<glm::vec3>& line, const glm::vec3& point) {
    const auto right = [](const glm::vec3& a, const glm::vec3& b, const glm::vec3& p) {
        return cross(inPlan(b - a), inPlan(p - a)) > 0;
    };
    size_t nearest = 1;
    SegmentPoint best{0, INFINITY};
    for (size_t i = 1; i < line.size(); ++i) {
        const SegmentPoint at = nearestOnSegment(inPlan(line[i - 1]), inPlan(line[i]), inPlan(point));
        if (at.distance >= best.distance) continue;
        best = at;
        nearest = i;
    }
    const bool side = right(line[nearest - 1], line[nearest], point);
    if (best.t < 1 || nearest + 1 == line.size() || side == right(line[nearest], line[nearest + 1], point)) return side;
    return !right(line[nearest - 1], line[nearest], line[nearest + 1]);  // beyond a corner, which turns away from there
}

// The format says nowhere which way a lanelet leads. Readers take each edge to run so that the middle of the other lies on its
// proper side, and turn it round where it does not.
bool leadsClearly(const Edges& edges) {
    const auto middle = [](const std::vector<glm::vec3>& line) {
        return line.size() > 2 ? line[line.size() / 2] : (line.front() + line.back()) / 2.f;
    };
    return isRightOf(edges.left, middle(edges.right)) && !isRightOf(edges.right, middle(edges.left));
}

// The two halves of a turn that meet at a point of its outer edge and so far from there, in m. Their inner edges are straight.
std::vector<Edges> halves(const LaneStrip& strip, size_t meeting, float width) {
    const bool turnsLeft = lengthOf(strip.left) < lengthOf(strip.right);
    const std::vector<glm::vec3>&outer = turnsLeft ? strip.right : strip.left, &inner = turnsLeft ? strip.left : strip.right;
    const glm::vec3 along = outer[meeting + 1] - outer[meeting - 1];
    const glm::vec3 inwards = glm::vec3(-along.z, 0, along.x) * (turnsLeft ? -1.f : 1.f);
    const glm::vec3 corner = outer[meeting] + inwards * (width / std::max(glm::length(inwards), 0.001f));
    const std::vector<glm::vec3> before(outer.begin(), outer.begin() + meeting + 1), after(outer.begin() + meeting, outer.end());
    const std::vector<glm::vec3> first{inner.front(), corner}, second{corner, inner.back()};
    if (turnsLeft) return {{first, before}, {second, after}};
    return {{before, first}, {after, second}};
}

// A turn so tight that its inner edge would have to run backwards becomes two lanelets, one behind the other.
std::vector<Edges> clearParts(const LaneStrip& strip) {
    const Edges whole{strip.left, strip.right};
    if (leadsClearly(whole)) return {whole};
    const float width = glm::distance(strip.left.front(), strip.right.front());
    const size_t middle = strip.left.size() / 2;
    for (const float share : {0.5f, 0.25f, 0.1f})
        for (size_t away = 0; away + 1 < middle; ++away)
            for (const size_t meeting : {middle - away, middle + away}) {
                if (meeting + 1 >= strip.left.size()) continue;
                std::vector<Edges> parts = halves(strip, meeting, share * width);
                if (std::all_of(parts.begin(), parts.end(), leadsClearly)) return parts;
            }
    // Where the lanes on either side all but meet, the way between them is straight.
    const Edges straight{{strip.left.front(), strip.left.back()}, {strip.right.front(), strip.right.back()}};
    return {leadsClearly(straight) ? straight : whole};
}

// Where lines of as many points are cut, from the first point to the last.
using Cuts = std::vector<size_t>;

std::vector<glm::vec3> pieceOf(const std::vector<glm::vec3>& line, const Cuts& cuts, size_t piece) {
    return {line.begin() + cuts[piece], line.begin() + cuts[piece + 1] + 1};
}

using Cell = std::array<int64_t, 3>;
Cell cellOf(const glm::vec3& p) {
    return {std::llround(p.x / kCell), std::llround(p.z / kCell), std::llround(p.y / kCellHeight)};
}

// The points of the file. Those that share a cell are one, which stands where the first of them did.
class Nodes {
public:
    struct Node {
        glm::vec3 pos;
        int64_t id;
    };
    std::vector<Node> list;

    // The place in `list`. A new one takes its id from `nextId`.
    uint32_t add(const glm::vec3& pos, int64_t& nextId) {
        if (2 * list.size() >= slots_.size()) grow();
        uint32_t& slot = slotOf(pos);
        if (!slot) {
            list.push_back({pos, nextId++});
            slot = uint32_t(list.size());
        }
        return slot - 1;
    }

private:
    // Where the cell's node is noted, or is to be.
    uint32_t& slotOf(const glm::vec3& pos) {
        const Cell cell = cellOf(pos);
        uint64_t hash = 0;
        for (const int64_t part : cell) hash = (hash ^ (hash >> 29) ^ uint64_t(part)) * 0x9E3779B97F4A7C15;
        size_t at = (hash ^ (hash >> 32)) % slots_.size();
        while (slots_[at] && cellOf(list[slots_[at] - 1].pos) != cell) at = (at + 1) % slots_.size();
        return slots_[at];
    }

    void grow() {
        slots_.assign(std::max<size_t>(1 << 10, 4 * list.size()), 0);
        for (size_t i = 0; i < list.size(); ++i) slotOf(list[i].pos) = uint32_t(i + 1);
    }

    // A hash table of places in `list`, counted from 1; 0 = free. With a city's millions of points the standard one would take
    // half of the time and of the memory.
    std::vector<uint32_t> slots_;
};

// Ids are given out one after another, in the order in which things are first needed. The texts are made at the end, on all
// cores: a city has millions of points.
class Lanelet2 {
public:
    Lanelet2(const Network& map, const GeoCache& geo, const LaneGraph& graph, const GeoOrigin& origin)
        : map_(map), geo_(geo), index_(map), graph_(graph), frame_(origin) {}

    void write(FileWriter& file);

    FormatStats stats;

private:
    struct Way {
        int64_t id;
        size_t firstRef, endRef;  // in `refs_`
        Tags tags;
    };
    struct Lanelet {
        const LaneStrip& strip;
        int64_t id, left, right;  // the latter two are ways
        int64_t light;            // 0 = none
    };
    // A boundary that several lanelets share is written once, and again only where it has to run the other way.
    struct BoundaryWay {
        Cuts cuts;
        std::vector<int64_t> ids;  // of its pieces, along the road
        bool reversed = false;
    };

    int64_t addWay(const std::vector<glm::vec3>& points, Tags tags);
    void findClosedStarts();
    bool endsInClosedStart(const LaneStrip& strip) const;
    Cuts cutsOf(std::span<const LaneStrip> sideBySide) const;
    int64_t addBoundary(int boundary, bool reversed, const Cuts& cuts, size_t piece);
    void addBoundaries(std::span<const LaneStrip> sideBySide);
    void addTrafficLights(const Node& node);
    void addTrafficLight(const Node& node, const RoadEnd& end);
    void addLanelets(const LaneStrip& strip);
    void addLanelet(const LaneStrip& strip, int64_t left, int64_t right, int64_t light = 0);
    int64_t rightWay(const LaneStrip& strip, size_t piece);
    int64_t trafficLightOf(const LaneStrip& strip) const;  // 0 = none

    void writeNode(Xml& xml, const Nodes::Node& node) const;
    void writeWay(Xml& xml, const Way& way) const;
    static void writeLanelet(Xml& xml, const Lanelet& lanelet);

    static void begin(Xml& xml, const char* name, int64_t id) { xml.begin(name, "id", id, "visible", "true", "version", 1); }
    static void tag(Xml& xml, const char* key, std::string_view value) { xml.leaf("tag", "k", key, "v", value); }
    static void member(Xml& xml, const char* type, int64_t ref, const char* role) {
        xml.leaf("member", "type", type, "ref", ref, "role", role);
    }

    const Network& map_;
    const GeoCache& geo_;
    const Network::IndexScope index_;
    const LaneGraph& graph_;
    const GeoFrame frame_;
    int64_t nextId_ = 1;
    Nodes nodes_;
    std::vector<uint32_t> refs_;  // of all ways, in `nodes_`
    std::vector<Way> ways_;
    std::set<Cell> closedStarts_;                                     // nodes in which both edges of a lane begin
    std::vector<BoundaryWay> boundaryWays_;                           // by boundary
    std::map<std::pair<uint32_t, uint32_t>, int64_t> trafficLights_;  // by (node, road)
    Xml regulatory_{1};
    std::vector<Lanelet> lanelets_;
};

int64_t Lanelet2::addWay(const std::vector<glm::vec3>& points, Tags tags) {
    const size_t first = refs_.size();
    for (const glm::vec3& point : points)
        if (const uint32_t ref = nodes_.add(point, nextId_); refs_.size() == first || ref != refs_.back()) refs_.push_back(ref);
    // A way needs two nodes.
    if (refs_.size() < first + 2) refs_.push_back(nodes_.add(points.back() + glm::vec3(kCell, 0, 0), nextId_));
    ways_.push_back({nextId_++, first, refs_.size(), std::move(tags)});
    return ways_.back().id;
}

void Lanelet2::findClosedStarts() {
    for (const LaneStrip& strip : graph_.strips)
        if (const Cell start = cellOf(strip.left.front()); start == cellOf(strip.right.front())) closedStarts_.insert(start);
}

// A lane that has ended before its road does goes on as hardly more than a line. Where another such line begins in the very node
// in which its edges meet, readers take the two for one lane.
bool Lanelet2::endsInClosedStart(const LaneStrip& strip) const {
    const Cell end = cellOf(strip.left.back());
    return end == cellOf(strip.right.back()) && closedStarts_.count(end);
}

// A road that passes over itself, as in the loops of an interchange, has the middle of a lane's edge beside quite another place.
// All of its lanes are then divided at the same places, so that they still share their boundaries.
Cuts Lanelet2::cutsOf(std::span<const LaneStrip> sideBySide) const {
    constexpr size_t kMost = 16;
    const size_t last = sideBySide[0].left.size() - 1;
    const auto clear = [&](const LaneStrip& strip, const Cuts& cuts) {
        for (size_t i = 0; i + 1 < cuts.size(); ++i) {
            Edges edges{pieceOf(graph_.boundaries[strip.leftBoundary].points, cuts, i),
                        pieceOf(graph_.boundaries[strip.rightBoundary].points, cuts, i)};
            if (strip.reversed)
                for (std::vector<glm::vec3>* edge : {&edges.left, &edges.right}) std::reverse(edge->begin(), edge->end());
            if (!leadsClearly(edges)) return false;
        }
        return true;
    };
    std::set<size_t> needed{0, last};
    for (const LaneStrip& strip : sideBySide)
        if (endsInClosedStart(strip)) needed.insert(strip.reversed ? 1 : last - 1);  // what lies beyond is left out
    for (size_t pieces = 1; pieces <= std::min(kMost, last); pieces *= 2) {
        std::set<size_t> places = needed;
        for (size_t i = 1; i < pieces; ++i) places.insert(last * i / pieces);
        const Cuts cuts(places.begin(), places.end());
        if (std::all_of(sideBySide.begin(), sideBySide.end(), [&](const LaneStrip& strip) { return clear(strip, cuts); }))
            return cuts;
    }
    return {needed.begin(), needed.end()};
}

int64_t Lanelet2::addBoundary(int boundary, bool reversed, const Cuts& cuts, size_t piece) {
    const LaneGraph::Boundary& line = graph_.boundaries[boundary];
    std::vector<glm::vec3> points = pieceOf(line.points, cuts, piece);
    if (reversed) std::reverse(points.begin(), points.end());
    return addWay(points, boundaryTags(reversed ? mirrored(line.marking) : line.marking, line.border));
}

// In the direction of the lane that has them on its right.
void Lanelet2::addBoundaries(std::span<const LaneStrip> sideBySide) {
    const Cuts cuts = cutsOf(sideBySide);
    for (const LaneStrip& strip : sideBySide)
        if (strip.reversed) boundaryWays_[strip.rightBoundary].reversed = true;
    for (const LaneStrip& strip : sideBySide)
        for (const int boundary : {strip.leftBoundary, strip.rightBoundary}) {
            BoundaryWay& way = boundaryWays_[boundary];
            if (!way.ids.empty()) continue;
            way.cuts = cuts;
            for (size_t i = 0; i + 1 < cuts.size(); ++i) way.ids.push_back(addBoundary(boundary, way.reversed, cuts, i));
        }
}

void Lanelet2::addTrafficLights(const Node& node) {
    if (node.control != JunctionControl::Signals || !node.isIntersection(map_)) return;
    for (const RoadEnd& end : roadEnds(map_, geo_, node.id))
        if (hasTrafficLight(map_, geo_, node, end.road)) addTrafficLight(node, end);
}

void Lanelet2::addTrafficLight(const Node& node, const RoadEnd& end) {
    const Profile& profile = map_.road(end.road)->profile;
    const auto [first, last] = std::minmax_element(end.inLanes.begin(), end.inLanes.end());
    std::vector<glm::vec3> line{end.pos + profile.edge(*first, end.s) * end.side,
                                end.pos + profile.edge(*last + 1, end.s) * end.side};
    if (end.end == 0) std::swap(line[0], line[1]);  // from left to right for whoever arrives
    const int64_t stopLine = addWay(line, {{"type", "stop_line"}});
    for (glm::vec3& point : line) point.y += kLightHeight;
    const int64_t light = addWay(line, {{"type", "traffic_light"}, {"subtype", "red_yellow_green"}, {"height", "1"}});

    const int64_t id = nextId_++;
    begin(regulatory_, "relation", id);
    member(regulatory_, "way", light, "refers");
    member(regulatory_, "way", stopLine, "ref_line");
    tag(regulatory_, "type", "regulatory_element");
    tag(regulatory_, "subtype", "traffic_light");
    regulatory_.end();
    trafficLights_[{node.id, end.road}] = id;
    ++stats.trafficLights;
}

int64_t Lanelet2::rightWay(const LaneStrip& strip, size_t piece) {
    const BoundaryWay& way = boundaryWays_[strip.rightBoundary];
    if (way.reversed == strip.reversed) return way.ids[piece];
    return addBoundary(strip.rightBoundary, strip.reversed, way.cuts, piece);
}

int64_t Lanelet2::trafficLightOf(const LaneStrip& strip) const {
    for (const int next : strip.successors) {
        const auto light = trafficLights_.find({graph_.strips[next].node, strip.road});
        if (light != trafficLights_.end()) return light->second;
    }
    return 0;
}

void Lanelet2::addLanelets(const LaneStrip& strip) {
    if (strip.leftBoundary >= 0) {
        const std::vector<int64_t>& left = boundaryWays_[strip.leftBoundary].ids;
        const size_t end = left.size() - (endsInClosedStart(strip) ? 1 : 0);
        for (size_t i = 0; i < end; ++i) {
            const size_t piece = strip.reversed ? left.size() - 1 - i : i;
            addLanelet(strip, left[piece], rightWay(strip, piece), i + 1 == left.size() ? trafficLightOf(strip) : 0);
        }
        return;
    }
    const Tags edge{{"type", "virtual"}};
    for (const Edges& part : clearParts(strip)) {
        const int64_t left = addWay(part.left, edge);
        addLanelet(strip, left, addWay(part.right, edge));
    }
}

void Lanelet2::addLanelet(const LaneStrip& strip, int64_t left, int64_t right, int64_t light) {
    lanelets_.push_back({strip, nextId_++, left, right, light});
    ++(strip.inJunction() ? stats.junctionLanes : stats.lanes);
}

void Lanelet2::writeNode(Xml& xml, const Nodes::Node& node) const {
    const LatLon where = frame_.toLatLon(node.pos);
    xml.begin("node", "id", node.id, "visible", "true", "version", 1, "lat", fixedNumber(where.lat, 9), "lon",
              fixedNumber(where.lon, 9));
    tag(xml, "ele", fixedNumber(node.pos.y + frame_.origin.height0, 3));
    tag(xml, "local_x", fixedNumber(node.pos.x, 3));
    tag(xml, "local_y", fixedNumber(-node.pos.z, 3));
    xml.end();
}

void Lanelet2::writeWay(Xml& xml, const Way& way) const {
    begin(xml, "way", way.id);
    for (size_t i = way.firstRef; i < way.endRef; ++i) xml.leaf("nd", "ref", nodes_.list[refs_[i]].id);
    for (const auto& [key, value] : way.tags) tag(xml, key, value);
    xml.end();
}

void Lanelet2::writeLanelet(Xml& xml, const Lanelet& lanelet) {
    const LaneStrip& strip = lanelet.strip;
    begin(xml, "relation", lanelet.id);
    member(xml, "way", lanelet.left, "left");
    member(xml, "way", lanelet.right, "right");
    if (lanelet.light) member(xml, "relation", lanelet.light, "regulatory_element");
    tag(xml, "type", "lanelet");
    tag(xml, "subtype", subtypeOf(strip.type));
    tag(xml, "location", strip.speed >= kNonUrban ? "nonurban" : "urban");
    tag(xml, "one_way", laneUse(strip.type) == LaneUse::Walking ? "no" : "yes");
    if (strip.speed > 0) tag(xml, "speed_limit", fixedNumber(strip.speed, 0) + " km/h");
    if (strip.type == LaneType::Tram) tag(xml, "participant:vehicle:tram", "yes");
    if (strip.inJunction()) tag(xml, "turn_direction", directionOf(strip.turn));
    xml.end();
}

void Lanelet2::write(FileWriter& file) {
    findClosedStarts();
    boundaryWays_.resize(graph_.boundaries.size());
    const auto& strips = graph_.strips;
    for (int first = 0, end = 0; first < int(strips.size()); first = end) {
        const auto besideLast = [&](int i) { return strips[i].leftNeighbour == i - 1 || strips[i].rightNeighbour == i - 1; };
        for (end = first + 1; end < int(strips.size()) && besideLast(end);) ++end;
        if (strips[first].leftBoundary >= 0) addBoundaries({strips.begin() + first, strips.begin() + end});
    }
    for (const Node& node : map_.nodes) addTrafficLights(node);
    for (const LaneStrip& strip : graph_.strips) addLanelets(strip);

    const auto writeAll = [&](size_t count, const auto& element) {
        writeInParallel(file, count, [&](std::string& text, size_t i) {
            Xml xml(1);
            xml.text.swap(text);
            element(xml, i);
            xml.text.swap(text);
        });
    };
    file.write("<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n<osm version=\"0.6\" generator=\"Korvantis\">\n");
    writeAll(nodes_.list.size(), [&](Xml& xml, size_t i) { writeNode(xml, nodes_.list[i]); });
    writeAll(ways_.size(), [&](Xml& xml, size_t i) { writeWay(xml, ways_[i]); });
    file.write(regulatory_.text);
    writeAll(lanelets_.size(), [&](Xml& xml, size_t i) { writeLanelet(xml, lanelets_[i]); });
    file.write("</osm>\n");
}

}  // namespace

bool exportLanelet2(const Network& map, const GeoCache& geo, const std::string& path, std::string* error, FormatStats* stats) {
    const LaneGraph graph = buildLaneGraph(map, geo, true);
    if (graph.strips.empty()) return fail(error, "the map has no lanes to export");
    GeoOrigin origin = map.geoOrigin;
    if (!origin.set) {
        origin.set = true;
        origin.lat = kStandInLat;
        origin.lon = kStandInLon;
    }
    OutputFiles files(path);
    Lanelet2 document(map, geo, graph, origin);
    document.write(files.add(path));
    document.stats.shortRoads = graph.shortRoads;
    if (!files.commit(error)) return false;

    if (!map.geoOrigin.set)
        document.stats.notes.push_back(
            "the map has no georeference: latitude / longitude are around a stand-in origin (49.0 N, 8.4 E); local_x / local_y "
            "are the map's metres");
    document.stats.notes.push_back(
        "right of way at priority junctions is not written (Lanelet2 derives it from the traffic rules); traffic lights are");
    if (stats) *stats = std::move(document.stats);
    return true;
}
