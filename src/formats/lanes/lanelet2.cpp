// Nodes are points, ways are lane boundaries and stop lines, relations are lanelets and traffic lights.

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <map>
#include <utility>

#include "formats/lanes/lane_exports.h"
#include "formats/lanes/lane_graph.h"
#include "formats/output_files.h"
#include "formats/xml_text.h"
#include "geometry/geo_frame.h"
#include "model/network.h"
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
constexpr Line kLines[kMarkingCount] = {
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
        default:
            return "road";
    }
}

const char* directionOf(uint8_t turn) {
    if (turn & kTurnLeft) return "left";
    return turn & kTurnRight ? "right" : "straight";
}

class Lanelet2 {
public:
    Lanelet2(const Network& map, const GeoCache& geo, const LaneGraph& graph, const GeoOrigin& origin, FileWriter& file)
        : map_(map), geo_(geo), index_(map), graph_(graph), frame_(origin), file_(file) {}

    void write();

    FormatStats stats;

private:
    int64_t nodeRef(const glm::vec3& point);
    int64_t writeWay(const std::vector<glm::vec3>& points, const Tags& tags);
    int64_t writeBoundary(int boundary, bool reversed);

    void writeBoundaries();
    void writeTrafficLights(const Node& node);
    void writeTrafficLight(const Node& node, const RoadEnd& end);
    void writeLanelet(const LaneStrip& strip);
    int64_t rightWay(const LaneStrip& strip);
    int64_t trafficLightOf(const LaneStrip& strip) const;  // 0 = none

    void begin(Xml& xml, const char* name, int64_t id) { xml.begin(name, "id", id, "visible", "true", "version", 1); }
    static void tag(Xml& xml, const char* key, std::string_view value) { xml.leaf("tag", "k", key, "v", value); }
    static void member(Xml& xml, const char* type, int64_t ref, const char* role) {
        xml.leaf("member", "type", type, "ref", ref, "role", role);
    }

    // A boundary that several lanelets share is written once, and again only where it has to run the other way.
    struct Way {
        int64_t id = 0;
        bool reversed = false;
    };

    const Network& map_;
    const GeoCache& geo_;
    const Network::IndexScope index_;
    const LaneGraph& graph_;
    const GeoFrame frame_;
    FileWriter& file_;
    int64_t nextId_ = 1;
    std::map<std::array<int64_t, 3>, int64_t> nodeIds_;               // by cell
    std::vector<Way> ways_;                                           // by boundary
    std::map<std::pair<uint32_t, uint32_t>, int64_t> trafficLights_;  // by (node, road)
    Xml nodes_{1}, wayText_{1}, regulatory_{1}, lanelets_{1};
};

int64_t Lanelet2::nodeRef(const glm::vec3& point) {
    const std::array<int64_t, 3> cell{std::llround(point.x / kCell), std::llround(point.z / kCell),
                                      std::llround(point.y / kCellHeight)};
    const auto [place, fresh] = nodeIds_.try_emplace(cell, nextId_);
    if (!fresh) return place->second;
    const LatLon where = frame_.toLatLon(point);
    nodes_.begin("node", "id", nextId_, "visible", "true", "version", 1, "lat", fixedNumber(where.lat, 9), "lon",
                 fixedNumber(where.lon, 9));
    tag(nodes_, "ele", fixedNumber(point.y + frame_.origin.height0, 3));
    tag(nodes_, "local_x", fixedNumber(point.x, 3));
    tag(nodes_, "local_y", fixedNumber(-point.z, 3));
    nodes_.end();
    file_.write(nodes_.text);  // they come first in the file, and are most of it
    nodes_.text.clear();
    return nextId_++;
}

int64_t Lanelet2::writeWay(const std::vector<glm::vec3>& points, const Tags& tags) {
    std::vector<int64_t> refs;
    for (const glm::vec3& point : points)
        if (const int64_t ref = nodeRef(point); refs.empty() || ref != refs.back()) refs.push_back(ref);
    if (refs.size() < 2) refs.push_back(nodeRef(points.back() + glm::vec3(kCell, 0, 0)));  // a way needs two nodes

    const int64_t id = nextId_++;
    begin(wayText_, "way", id);
    for (const int64_t ref : refs) wayText_.leaf("nd", "ref", ref);
    for (const auto& [key, value] : tags) tag(wayText_, key, value);
    wayText_.end();
    return id;
}

int64_t Lanelet2::writeBoundary(int boundary, bool reversed) {
    const LaneGraph::Boundary& line = graph_.boundaries[boundary];
    if (!reversed) return writeWay(line.points, boundaryTags(line.marking, line.border));
    return writeWay({line.points.rbegin(), line.points.rend()}, boundaryTags(mirrored(line.marking), line.border));
}

// In the direction of the lane that has them on its right.
void Lanelet2::writeBoundaries() {
    ways_.resize(graph_.boundaries.size());
    for (const LaneStrip& strip : graph_.strips)
        if (strip.rightBoundary >= 0 && strip.reversed) ways_[strip.rightBoundary].reversed = true;
    for (const LaneStrip& strip : graph_.strips)
        for (const int boundary : {strip.leftBoundary, strip.rightBoundary})
            if (boundary >= 0 && !ways_[boundary].id) ways_[boundary].id = writeBoundary(boundary, ways_[boundary].reversed);
}

void Lanelet2::writeTrafficLights(const Node& node) {
    if (node.control != JunctionControl::Signals || !node.isIntersection(map_)) return;
    for (const RoadEnd& end : roadEnds(map_, geo_, node.id))
        if (!end.inLanes.empty()) writeTrafficLight(node, end);
}

void Lanelet2::writeTrafficLight(const Node& node, const RoadEnd& end) {
    const Profile& profile = map_.road(end.road)->profile;
    const auto [first, last] = std::minmax_element(end.inLanes.begin(), end.inLanes.end());
    std::vector<glm::vec3> line{end.pos + profile.edge(*first, end.s) * end.side,
                                end.pos + profile.edge(*last + 1, end.s) * end.side};
    if (end.end == 0) std::swap(line[0], line[1]);  // from left to right for who arrives
    const int64_t stopLine = writeWay(line, {{"type", "stop_line"}});
    for (glm::vec3& point : line) point.y += kLightHeight;
    const int64_t light = writeWay(line, {{"type", "traffic_light"}, {"subtype", "red_yellow_green"}, {"height", "1"}});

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

int64_t Lanelet2::rightWay(const LaneStrip& strip) {
    const Way& way = ways_[strip.rightBoundary];
    return way.reversed == strip.reversed ? way.id : writeBoundary(strip.rightBoundary, strip.reversed);
}

int64_t Lanelet2::trafficLightOf(const LaneStrip& strip) const {
    if (strip.node) return 0;
    for (const int next : strip.successors) {
        const auto light = trafficLights_.find({graph_.strips[next].node, strip.road});
        if (light != trafficLights_.end()) return light->second;
    }
    return 0;
}

void Lanelet2::writeLanelet(const LaneStrip& strip) {
    const Tags edge{{"type", "virtual"}};
    const int64_t left = strip.node ? writeWay(strip.left, edge) : ways_[strip.leftBoundary].id;
    const int64_t right = strip.node ? writeWay(strip.right, edge) : rightWay(strip);
    begin(lanelets_, "relation", nextId_++);
    member(lanelets_, "way", left, "left");
    member(lanelets_, "way", right, "right");
    if (const int64_t light = trafficLightOf(strip)) member(lanelets_, "relation", light, "regulatory_element");
    tag(lanelets_, "type", "lanelet");
    tag(lanelets_, "subtype", subtypeOf(strip.type));
    tag(lanelets_, "location", strip.speed >= kNonUrban ? "nonurban" : "urban");
    tag(lanelets_, "one_way", strip.type == LaneType::Sidewalk ? "no" : "yes");
    if (strip.speed > 0) tag(lanelets_, "speed_limit", fixedNumber(strip.speed, 0) + " km/h");
    if (strip.type == LaneType::Tram) tag(lanelets_, "participant:vehicle:tram", "yes");
    if (strip.inJunction()) tag(lanelets_, "turn_direction", directionOf(strip.turn));
    lanelets_.end();
    ++(strip.inJunction() ? stats.junctionLanes : stats.lanes);
}

void Lanelet2::write() {
    file_.write("<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n<osm version=\"0.6\" generator=\"Korvantis\">\n");
    writeBoundaries();
    for (const Node& node : map_.nodes) writeTrafficLights(node);
    for (const LaneStrip& strip : graph_.strips) writeLanelet(strip);
    for (const Xml* part : {&wayText_, &regulatory_, &lanelets_}) file_.write(part->text);
    file_.write("</osm>\n");
}

}  // namespace

bool exportLanelet2(const Network& map, const GeoCache& geo, const std::string& path, std::string* error, FormatStats* stats) {
    const LaneGraph graph = buildLaneGraph(map, geo, true);
    if (graph.strips.empty()) {
        if (error) *error = "the map has no lanes to export";
        return false;
    }
    GeoOrigin origin = map.geoOrigin;
    if (!origin.set) {
        origin.set = true;
        origin.lat = kStandInLat;
        origin.lon = kStandInLon;
    }
    OutputFiles files(path);
    Lanelet2 document(map, geo, graph, origin, files.add(path));
    document.write();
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
