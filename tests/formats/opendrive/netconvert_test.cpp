// What netconvert makes of an exported file: a reader that knows nothing of us has to find the map's own lanes in it.

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <pugixml.hpp>
#include <set>

#include "document/map_file.h"
#include "formats/opendrive/odr_export.h"
#include "support/geometry_checks.h"
#include "support/maps.h"
#include "support/source_file.h"
#include "topology/movements.h"

namespace {

namespace fs = std::filesystem;

// A lane as netconvert names it: right lanes belong to the edge "-7", left ones to "7", counted from the outside.
using LaneName = std::pair<std::string, int>;
using Connection = std::pair<LaneName, LaneName>;

struct SumoNet {
    std::map<std::string, int> lanes;  // by edge
    std::set<Connection> connections;
};

// netconvert cuts an edge into "7#0", "7#1" and so on where a lane grows too narrow to drive on.
std::string wholeEdge(const std::string& id) { return id.substr(0, id.find('#')); }

// Parking lanes and the like are lanes to netconvert too, but not to us.
SumoNet readNet(const std::string& path) {
    SumoNet net;
    pugi::xml_document document;
    document.load_file(path.c_str());
    std::map<std::string, std::vector<int>> trafficLanes;  // by edge and netconvert's own lane, -1 = no traffic
    for (const pugi::xml_node& edge : document.child("net").children("edge")) {
        if (!edge.attribute("function").empty()) continue;
        const std::string id = wholeEdge(edge.attribute("id").value());
        std::vector<int>& lanes = trafficLanes[id];
        lanes.clear();
        int count = 0;
        for (const pugi::xml_node& lane : edge.children("lane")) {
            const std::string type = lane.attribute("type").value();
            lanes.push_back(type == "driving" || type == "bus" ? count++ : -1);
        }
        net.lanes[id] = count;
    }
    for (const pugi::xml_node& node : document.child("net").children("connection")) {
        const std::string from = wholeEdge(node.attribute("from").value()), to = wholeEdge(node.attribute("to").value());
        if (from[0] == ':' || from == to) continue;
        const LaneName lane{from, trafficLanes[from].at(node.attribute("fromLane").as_int())};
        net.connections.insert({lane, {to, trafficLanes[to].at(node.attribute("toLane").as_int())}});
    }
    return net;
}

LaneName nameOf(const Network& map, const OdrStats& stats, uint32_t road, int lane) {
    const OdrStats::RoadRef& ref = stats.roadRefs.at(road);
    const int id = ref.laneIds[lane];
    int outside = 0;
    for (size_t i = 0; i < ref.laneIds.size(); ++i)
        outside += trafficLane(map.road(road)->profile.lanes[i]) && (id > 0 ? ref.laneIds[i] > id : ref.laneIds[i] < id);
    return {(id < 0 ? "-" : "") + std::to_string(ref.id), outside};
}

int writtenRoadsAt(const Network& map, const OdrStats& stats, const Node& node) {
    int count = 0;
    for (const uint32_t road : map.roadsAt(node.id)) count += int(stats.roadRefs.count(road));
    return count;
}

// Roundabouts and lane splits become several junctions, so their movements are not those of the map.
bool keepsMoves(const Node& node, int roads) {
    return !node.split && roads > 1 && !(node.control == JunctionControl::Roundabout && roads > 2);
}

std::set<Connection> connectionsOf(const Network& map, const GeoCache& cache, const OdrStats& stats) {
    std::set<Connection> connections;
    for (const Node& node : map.nodes) {
        if (!keepsMoves(node, writtenRoadsAt(map, stats, node))) continue;
        for (const LaneMove& move : nodeMoves(map, cache, node.id))
            if (stats.roadRefs.count(move.fromRoad) && stats.roadRefs.count(move.toRoad))
                connections.insert(
                    {nameOf(map, stats, move.fromRoad, move.fromLane), nameOf(map, stats, move.toRoad, move.toLane)});
    }
    return connections;
}

// The lanes by which traffic arrives at a roundabout or a lane split.
std::set<LaneName> lanesIntoOthers(const Network& map, const GeoCache& cache, const OdrStats& stats) {
    std::set<LaneName> lanes;
    for (const Node& node : map.nodes) {
        const int roads = writtenRoadsAt(map, stats, node);
        if (roads < 2 || keepsMoves(node, roads)) continue;
        for (const RoadEnd& end : roadEnds(map, cache, node.id))
            for (const int lane : end.inLanes)
                if (stats.roadRefs.count(end.road)) lanes.insert(nameOf(map, stats, end.road, lane));
    }
    return lanes;
}

void compareLanes(const Network& map, const OdrStats& stats, const SumoNet& net) {
    for (const auto& [id, ref] : stats.roadRefs) {
        std::map<std::string, int> lanes;
        for (size_t i = 0; i < ref.laneIds.size(); ++i)
            if (trafficLane(map.road(id)->profile.lanes[i])) ++lanes[nameOf(map, stats, id, int(i)).first];
        for (const auto& [edge, count] : lanes) {
            const auto found = net.lanes.find(edge);
            EXPECT_EQ(found == net.lanes.end() ? 0 : found->second, count) << "map road " << id << ", edge " << edge;
        }
    }
}

void compareConnections(const Network& map, const GeoCache& cache, const OdrStats& stats, const SumoNet& net) {
    const std::set<Connection> wanted = connectionsOf(map, cache, stats);
    // netconvert keeps one of several lanes that merge into one, and finds ways of its own for a road that leads nowhere.
    std::set<std::pair<std::string, LaneName>> intoLanes;
    std::set<std::string> leadOn;
    for (const auto& [from, to] : wanted) leadOn.insert(from.first);
    for (const auto& [from, to] : net.connections) intoLanes.insert({from.first, to});
    for (const auto& [from, to] : wanted)
        EXPECT_TRUE(intoLanes.count({from.first, to}))
            << from.first << "_" << from.second << " does not lead to " << to.first << "_" << to.second;

    std::set<std::string> mapEdges;
    for (const auto& [id, ref] : stats.roadRefs) mapEdges.insert({std::to_string(ref.id), "-" + std::to_string(ref.id)});
    std::set<LaneName> others = lanesIntoOthers(map, cache, stats);
    for (const auto& [edge, count] : net.lanes)
        for (int lane = 0; lane < count && !mapEdges.count(edge); ++lane) others.insert({edge, lane});  // of a ring
    std::set<LaneName> goOn;
    for (const Connection& connection : net.connections) {
        const auto& [from, to] = connection;
        goOn.insert(from);
        if (!leadOn.count(from.first) || others.count(from) || !mapEdges.count(to.first)) continue;
        EXPECT_TRUE(wanted.count(connection)) << from.first << "_" << from.second << " leads to " << to.first << "_" << to.second;
    }
    for (const LaneName& lane : others) EXPECT_TRUE(goOn.count(lane)) << lane.first << "_" << lane.second << " ends";
}

void expectSameLanes(const Network& map, const std::string& name) {
    SCOPED_TRACE(name);
    const GeoCache cache = builtFrom(map);
    const std::string file = (fs::temp_directory_path() / ("korvantis_" + name)).string();
    OdrStats stats;
    std::string error;
    ASSERT_TRUE(exportOpenDrive(map, cache, file + ".xodr", &error, &stats)) << error;
    const std::string command =
        "netconvert --no-turnarounds --opendrive-files '" + file + ".xodr' -o '" + file + ".net.xml' > /dev/null 2>&1";
    ASSERT_EQ(std::system(command.c_str()), 0) << command;
    const SumoNet net = readNet(file + ".net.xml");
    fs::remove(file + ".xodr");
    fs::remove(file + ".net.xml");

    const Network::IndexScope index(map);
    compareLanes(map, stats, net);
    compareConnections(map, cache, stats, net);
}

}  // namespace

TEST(Netconvert, FindsTheLanesOfTheMap) {
    setenv("SUMO_HOME", "/usr/share/sumo", 0);
    if (std::system("netconvert --version > /dev/null 2>&1") != 0) GTEST_SKIP() << "netconvert is not installed";
    expectSameLanes(crossingMap(4), "crossing");
    expectSameLanes(roundaboutMap(3), "roundabout");
    expectSameLanes(splitMap(), "split");
    expectSameLanes(cityMap(3), "city");

    // The samples, and real places where a folder of them is given.
    const char* given = std::getenv("KORVANTIS_MAPS");
    for (const std::string& folder : {sourceFile("samples"), std::string(given ? given : "")}) {
        if (!fs::is_directory(folder)) continue;
        for (const fs::directory_entry& file : fs::directory_iterator(folder)) {
            Network map;
            if (file.path().extension() != ".json") continue;
            ASSERT_TRUE(loadNetwork(map, file.path().string(), nullptr)) << file.path();
            expectSameLanes(map, file.path().stem().string());
        }
    }
}
