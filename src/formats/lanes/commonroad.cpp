// A lanelet for every strip of the lane graph, with the signs, traffic lights and intersections that it refers to.

#include <algorithm>
#include <cctype>
#include <cmath>
#include <filesystem>
#include <map>
#include <set>

#include "formats/lanes/commonroad_parts.h"
#include "formats/lanes/lane_exports.h"
#include "formats/lanes/lane_graph.h"
#include "formats/output_files.h"
#include "geometry/traffic_lights.h"
#include "model/lane_type.h"
#include "model/network.h"
#include "model/number_text.h"
#include "model/plane.h"
#include "model/speed.h"
#include "scenario/signal_steps.h"
#include "topology/movements.h"

namespace commonroad {

void writePoint(Xml& xml, const glm::vec3& point) {
    xml.begin("point");
    xml.element("x", fixedNumber(point.x, 4));
    xml.element("y", fixedNumber(-point.z, 4));
    xml.end();
}

std::string angleOf(const glm::vec3& direction) { return fixedNumber(headingFromEast(direction), 4); }

namespace {

const char* markingOf(Marking marking) {
    switch (marking) {
        case Marking::None:
            return "no_marking";
        case Marking::DashedWhite:
        case Marking::ShortDashWhite:
        case Marking::DashedYellow:
            return "dashed";
        case Marking::DoubleWhite:
        case Marking::DoubleYellow:
            return "broad_solid";
        default:
            return "solid";
    }
}

// A lane that only some may use, and who they are. `name` is null where all vehicles may.
struct OwnLane {
    const char* name = nullptr;
    const char* user = "vehicle";
};

OwnLane ownLane(LaneType type) {
    switch (type) {
        case LaneType::Bus:
            return {"busLane", "bus"};
        case LaneType::Bike:
            return {"bicycleLane", "bicycle"};
        case LaneType::Sidewalk:
            return {"sidewalk", "pedestrian"};
        case LaneType::Driving:
        case LaneType::CentreTurn:
        case LaneType::Tram:
        case LaneType::Parking:  // this one and the rest are left out of the file
        case LaneType::Shoulder:
        case LaneType::Hatched:
        case LaneType::Median:
        case LaneType::Verge:
        case LaneType::Barrier:
            return {};
    }
    return {};
}

const char* typeOf(const LaneStrip& strip) {
    constexpr float kHighway = 100, kCountry = 70;  // km/h
    if (strip.inJunction()) return "intersection";
    if (const char* own = ownLane(strip.type).name) return own;
    if (strip.speed >= kHighway) return "highway";
    return strip.speed >= kCountry ? "country" : "urban";
}

void writeUser(Xml& xml, LaneType type) {
    xml.element(laneUse(type) == LaneUse::Walking ? "userBidirectional" : "userOneWay", ownLane(type).user);
}

const char* colourOf(const SignalStep& step, uint32_t road) {
    SignalState state = SignalState::Red;
    for (const auto& [approach, shown] : step.states)
        if (approach == road) state = shown;
    switch (state) {
        case SignalState::Green:
            return "green";
        case SignalState::Amber:
            return "yellow";
        case SignalState::RedAmber:
            return "redYellow";
        default:
            return "red";
    }
}

class RoadNetwork {
public:
    RoadNetwork(const Network& map, const GeoCache& geo, const LaneGraph& graph)
        : map_(map), geo_(geo), index_(map), graph_(graph), refs_(graph.strips.size()) {
        nextId = laneletId(int(graph.strips.size()));
        for (int i = 0; i < int(graph.strips.size()); ++i)
            if (const uint32_t node = graph.strips[i].node) stripsAt_[node].push_back(i);
    }

    void writeSpeedSigns();
    void writeJunctions();
    void writeLanelet(Xml& xml, int index);

    int nextId = 0;  // the next free one
    Xml signs{1}, lights{1}, intersections{1};
    FormatStats stats;

private:
    // What a lanelet refers to.
    struct Refs {
        std::vector<int> signs, lights;
    };
    // The lanelets of one approach to a junction.
    struct Incoming {
        std::set<int> lanelets;
        std::vector<int> right, straight, left;
    };

    int writeTrafficLight(const RoadEnd& end, const std::vector<SignalStep>& steps, float offset);
    void writeIntersection(const std::vector<int>& strips);
    void writeBound(Xml& xml, const char* name, const std::vector<glm::vec3>& points, int boundary);

    const Network& map_;
    const GeoCache& geo_;
    const Network::IndexScope index_;
    const LaneGraph& graph_;
    std::map<uint32_t, std::vector<int>> stripsAt_;  // by node
    std::vector<Refs> refs_;                         // by strip
};

void RoadNetwork::writeSpeedSigns() {
    for (size_t i = 0; i < graph_.strips.size(); ++i) {
        const LaneStrip& strip = graph_.strips[i];
        if (!(strip.speed > 0) || strip.node || laneUse(strip.type) == LaneUse::Walking) continue;
        signs.begin("trafficSign", "id", nextId);
        signs.begin("trafficSignElement");
        signs.element("trafficSignID", "274");
        signs.element("additionalValue", fixedNumber(strip.speed / kKmhPerMs, 3));
        signs.end();
        signs.begin("position");
        writePoint(signs, strip.right.front());
        signs.end();
        signs.element("virtual", "false");
        signs.end();
        refs_[i].signs.push_back(nextId++);
        ++stats.trafficLights;
    }
}

int RoadNetwork::writeTrafficLight(const RoadEnd& end, const std::vector<SignalStep>& steps, float offset) {
    const auto writeElement = [&](int duration, const char* colour) {
        lights.begin("cycleElement");
        lights.element("duration", std::to_string(duration));
        lights.element("color", colour);
        lights.end();
    };
    lights.begin("trafficLight", "id", nextId);
    lights.begin("cycle");
    int cycle = 0;  // time steps, as all times here
    for (const SignalStep& step : steps) {
        const int duration = std::max(1, int(std::lround(step.duration / kTimeStep)));
        writeElement(duration, colourOf(step, end.road));
        cycle += duration;
    }
    if (steps.empty()) writeElement(300, "green");
    if (const int start = int(cycleStart(std::round(offset / kTimeStep), cycle)))
        lights.element("timeOffset", std::to_string(start));
    lights.end();
    lights.begin("position");
    writePoint(lights, laneEndPoint(map_, geo_, end, end.inLanes.back()));
    lights.end();
    lights.element("direction", "all");
    lights.element("active", "true");
    lights.end();
    ++stats.trafficLights;
    return nextId++;
}

void RoadNetwork::writeIntersection(const std::vector<int>& strips) {
    std::map<uint32_t, Incoming> approaches;  // by road
    for (const int i : strips) {
        const LaneStrip& strip = graph_.strips[i];
        Incoming& incoming = approaches[strip.road];
        incoming.lanelets.insert(strip.predecessors.begin(), strip.predecessors.end());
        const bool right = strip.turn & kTurnRight, left = strip.turn & (kTurnLeft | kTurnU);
        (right ? incoming.right : left ? incoming.left : incoming.straight).push_back(i);
    }
    std::erase_if(approaches, [](const auto& approach) { return approach.second.lanelets.empty(); });
    if (approaches.empty()) return;

    const auto refer = [&](const char* name, const auto& lanelets) {
        for (const int i : lanelets) intersections.leaf(name, "ref", laneletId(i));
    };
    intersections.begin("intersection", "id", nextId++);
    for (const auto& [road, incoming] : approaches) {
        intersections.begin("incoming", "id", nextId++);
        refer("incomingLanelet", incoming.lanelets);
        refer("successorsRight", incoming.right);
        refer("successorsStraight", incoming.straight);
        refer("successorsLeft", incoming.left);
        intersections.end();
    }
    intersections.end();
}

void RoadNetwork::writeJunctions() {
    for (const Node& node : map_.nodes) {
        if (node.control != JunctionControl::Signals || !node.isIntersection(map_)) continue;
        const std::vector<SignalStep> steps = signalSteps(map_, geo_, node.id);
        const float offset = cycleOffset(map_, geo_, node);
        std::map<uint32_t, int> lightOf;  // by road
        for (const RoadEnd& end : roadEnds(map_, geo_, node.id))
            if (hasTrafficLight(map_, geo_, node, end.road)) lightOf[end.road] = writeTrafficLight(end, steps, offset);

        const std::vector<int>& strips = stripsAt_[node.id];
        std::set<int> arriving;
        for (const int i : strips) arriving.insert(graph_.strips[i].predecessors.begin(), graph_.strips[i].predecessors.end());
        for (const int i : arriving)
            if (const auto light = lightOf.find(graph_.strips[i].road); !graph_.strips[i].node && light != lightOf.end())
                refs_[i].lights.push_back(light->second);
        writeIntersection(strips);
    }
}

void RoadNetwork::writeBound(Xml& xml, const char* name, const std::vector<glm::vec3>& points, int boundary) {
    xml.begin(name);
    for (const glm::vec3& point : points) writePoint(xml, point);
    xml.element("lineMarking", markingOf(boundary < 0 ? Marking::None : graph_.boundaries[boundary].marking));
    xml.end();
}

void RoadNetwork::writeLanelet(Xml& xml, int index) {
    const LaneStrip& strip = graph_.strips[index];
    xml.begin("lanelet", "id", laneletId(index));
    writeBound(xml, "leftBound", strip.left, strip.leftBoundary);
    writeBound(xml, "rightBound", strip.right, strip.rightBoundary);
    for (const int i : strip.predecessors) xml.leaf("predecessor", "ref", laneletId(i));
    for (const int i : strip.successors) xml.leaf("successor", "ref", laneletId(i));
    const auto neighbour = [&](const char* name, int other, bool sameDir) {
        if (other >= 0) xml.leaf(name, "ref", laneletId(other), "drivingDir", sameDir ? "same" : "opposite");
    };
    neighbour("adjacentLeft", strip.leftNeighbour, strip.leftSameDir);
    neighbour("adjacentRight", strip.rightNeighbour, strip.rightSameDir);
    xml.element("laneletType", typeOf(strip));
    writeUser(xml, strip.type);
    for (const int id : refs_[index].signs) xml.leaf("trafficSignRef", "ref", id);
    for (const int id : refs_[index].lights) xml.leaf("trafficLightRef", "ref", id);
    xml.end();
    ++(strip.inJunction() ? stats.junctionLanes : stats.lanes);
}

// The map's part of the benchmark's id may hold letters and digits only.
std::string benchmarkName(const std::string& path) {
    std::filesystem::path file = std::filesystem::path(path).stem();
    if (lowerExtension(file.string()) == ".cr") file = file.stem();
    std::string name = file.string();
    std::erase_if(name, [](unsigned char c) { return c >= 0x80 || !std::isalnum(c); });
    return name.empty() ? "Map" : name;
}

std::string headOf(const GeoOrigin& origin, const std::string& path) {
    Xml xml(1);
    xml.begin("location");
    xml.element("geoNameId", "-999");
    xml.element("gpsLatitude", fixedNumber(origin.set ? origin.lat : 0, 7));
    xml.element("gpsLongitude", fixedNumber(origin.set ? origin.lon : 0, 7));
    xml.end();
    xml.begin("scenarioTags");
    xml.leaf("urban");
    xml.end();
    return "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n<commonRoad timeStepSize=\"0.1\" commonRoadVersion=\"2020a\" "
           "author=\"Korvantis\" affiliation=\"\" source=\"Korvantis\" benchmarkID=\"ZAM_" +
           benchmarkName(path) + "-1_1_T-1\" date=\"2026-01-01\">\n" + xml.text;
}

}  // namespace
}  // namespace commonroad

bool exportCommonRoad(const Network& map, const GeoCache& geo, const Scenario* scenario, const std::string& path,
                      std::string* error, FormatStats* stats) {
    using namespace commonroad;
    const LaneGraph graph = buildLaneGraph(map, geo, true);
    if (graph.strips.empty()) return fail(error, "the map has no lanes to export (CommonRoad needs at least one lanelet)");
    RoadNetwork roads(map, geo, graph);
    roads.writeSpeedSigns();
    roads.writeJunctions();
    Traffic traffic = writeTraffic(map, geo, scenario, graph, roads.nextId);

    OutputFiles files(path);
    FileWriter& file = files.add(path);
    file.write(headOf(map.geoOrigin, path));
    for (int i = 0; i < int(graph.strips.size()); ++i) {
        Xml lanelet(1);
        roads.writeLanelet(lanelet, i);
        file.write(lanelet.text);
    }
    for (const Xml* part : {&roads.signs, &roads.lights, &roads.intersections, &traffic.staticObstacles,
                            &traffic.dynamicObstacles, &traffic.planningProblems})
        file.write(part->text);
    file.write("</commonRoad>\n");
    if (!files.commit(error)) return false;

    if (!stats) return true;
    *stats = std::move(roads.stats);
    stats->shortRoads = graph.shortRoads;
    stats->obstacles = traffic.obstacles;
    stats->notes = std::move(traffic.notes);
    if (!map.geoOrigin.set)
        stats->notes.push_back("the map has no georeference: the location is 0, 0 (ZAM, CommonRoad's code for made-up places)");
    return true;
}
