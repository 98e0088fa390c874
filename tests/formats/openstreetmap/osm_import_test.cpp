#include "formats/openstreetmap/osm_import.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <fstream>
#include <glm/geometric.hpp>

#include "support/osm_text.h"

namespace {

const OsmTags kStreet = {{"highway", "residential"}};
const OsmTags kRing = {{"highway", "primary"}, {"junction", "roundabout"}};

struct Imported {
    Network map;
    OsmImportStats stats;
    std::string error;
    bool done;

    explicit Imported(const OsmText& file, const OsmImportOptions& options = {})
        : done(importOsm(map, file.save(), options, &error, &stats)) {}
};

// Every road as its end points and the points between, in m east and north, rounded.
std::vector<std::string> lines(const Network& map) {
    std::vector<std::string> texts;
    for (const Road& road : map.roads) {
        std::vector<glm::vec3> points = {map.node(road.a)->pos};
        points.insert(points.end(), road.ctrl.begin(), road.ctrl.end());
        points.push_back(map.node(road.b)->pos);
        std::string text;
        for (const glm::vec3& p : points) text += std::to_string(lround(p.x)) + "," + std::to_string(lround(-p.z)) + " ";
        text.pop_back();
        texts.push_back(text);
    }
    return texts;
}

using Lines = std::vector<std::string>;

TEST(OsmImport, SaysWhyAFileCannotBeUsedAndKeepsTheMap) {
    OsmText footways, lost, outside;
    footways.way({footways.node(0, 0), footways.node(50, 0)}, {{"highway", "footway"}});
    lost.way({lost.node(0, 0), 77}, kStreet);
    outside.bounds(0, 0, 10, 10);
    outside.way({outside.node(500, 0), outside.node(600, 0)}, kStreet);
    const struct {
        std::string text, error;
    } cases[] = {
        {"no xml", "not a readable OpenStreetMap file: "},
        {"<gpx/>", "not an OpenStreetMap (.osm) file"},
        {footways.text(), "no roads in this OpenStreetMap file (only drivable highway=* ways are imported)"},
        {lost.text(), "no roads in this OpenStreetMap file (only drivable highway=* ways are imported)"},
        {R"(<osm><node id="1" lat="42" lon="1"/><node id="2" lon="1"/><way><nd ref="1"/><nd ref="2"/><tag k="highway" v="road"/>
            </way></osm>)",
         "no roads in this OpenStreetMap file (only drivable highway=* ways are imported)"},
        {outside.text(), "no roads inside the area of this OpenStreetMap file"},
    };
    const std::string path = testing::TempDir() + "korvantis_bad.osm";
    for (const auto& c : cases) {
        std::ofstream(path) << c.text;
        Network map;
        map.addNode({1, 2, 3});
        std::string error;
        EXPECT_FALSE(importOsm(map, path, {}, &error));
        EXPECT_EQ(error.substr(0, c.error.size()), c.error);
        EXPECT_EQ(map.nodes.size(), 1u);
    }
}

TEST(OsmImport, WaysMeetWhereTheyShareANode) {
    OsmText file;
    file.bounds(-200, -200, 200, 200);
    const int west = file.node(-100, 0), bend = file.node(-50, 20), straight = file.node(-25, 10.1), middle = file.node(0, 0);
    const int east = file.node(100, 0), north = file.node(0, 100);
    file.way({west, bend, straight, middle, east}, kStreet);
    file.way({middle, north}, {{"highway", "secondary"}, {"oneway", "-1"}});
    Imported result(file);
    ASSERT_TRUE(result.done) << result.error;
    EXPECT_EQ(lines(result.map), (Lines{"-100,0 -50,20 0,0", "0,0 100,0", "0,100 0,0"}));
    EXPECT_EQ(result.stats.junctions, 1);
    EXPECT_EQ(result.map.roads[0].profile.name, "OSM residential");
    EXPECT_FALSE(result.map.roads[0].lightsRight);
    EXPECT_TRUE(result.map.roads[2].lightsRight);
    EXPECT_NEAR(result.stats.width, 460, 0.1);  // 30 m around the area
    EXPECT_EQ(result.map.terrain.originX, -float(result.stats.width) / 2);
    EXPECT_EQ(result.map.terrain.resX, 231);
}

TEST(OsmImport, OnlyTheStretchesInsideTheAreaBecomeRoads) {
    OsmText file;
    file.bounds(-100, -100, 0, 100);
    file.bounds(0, -100, 100, 100);  // two neighbouring exports joined into one file
    file.bounds(-100, 0, 1e9, 0);    // nowhere on Earth
    const int a = file.node(-90, 0), b = file.node(90, 0), out = file.node(500, 50), c = file.node(90, 90),
              d = file.node(-90, 90);
    file.way({a, b, out, c, d}, kStreet);
    EXPECT_EQ(lines(Imported(file).map), (Lines{"-90,0 90,0", "90,90 -90,90"}));
}

TEST(OsmImport, LoopsThatARoadLeadsToKeepTheirStreets) {
    const struct {
        const char* what;
        bool joined, tail;
        size_t roads;
    } cases[] = {
        {"a loop that nothing leads to", false, false, 0},
        {"a closed way beside a street", true, false, 2},
        {"an open way that ends in a loop", false, true, 3},
    };
    for (const auto& c : cases) {
        OsmText file;
        file.bounds(-200, -200, 200, 200);
        const int far1 = file.node(-150, -150), far2 = file.node(-100, -150);
        file.way({far1, far2}, kStreet);
        const int start = file.node(-100, 0), gate = file.node(0, 0);
        std::vector<int> loop = {gate, file.node(40, 40), file.node(80, 0), file.node(40, -40), gate};
        if (c.tail) loop.insert(loop.begin(), start);
        file.way(loop, kStreet);
        if (c.joined) file.way({start, gate}, kStreet);
        const Imported result(file);
        EXPECT_EQ(result.map.roads.size() - 1 - c.joined, c.roads) << c.what;
        for (const Road& road : result.map.roads) EXPECT_NE(road.a, road.b);
    }
}

TEST(OsmImport, ARingOfWaysBecomesOneRoundabout) {
    OsmText file;
    file.bounds(-200, -200, 200, 200);
    const int east = file.node(20, 0), north = file.node(0, 20), west = file.node(-20, 0), south = file.node(0, -20);
    const int fork = file.node(100, 0), away = file.node(150, 0), end = file.node(-150, 0);
    file.way({east, north}, kRing);
    file.way({west, south}, kRing);
    file.way({north, west}, kRing);  // only now the two are one
    file.way({south, east}, kRing);
    file.way({fork, east}, {{"highway", "primary"}, {"oneway", "yes"}});
    file.way({south, fork}, {{"highway", "primary"}, {"oneway", "yes"}});
    file.way({fork, away}, kStreet);
    file.way({end, west}, kStreet);
    const Imported result(file);
    EXPECT_EQ(result.stats.roundabouts, 1);
    EXPECT_EQ(result.map.nodes[0].control, JunctionControl::Roundabout);
    EXPECT_NEAR(result.map.nodes[0].roundaboutRadius, 20 + 7.5f / 2, 0.1);
    EXPECT_EQ(result.stats.junctions, 1) << "the fork";
    EXPECT_EQ(lines(result.map), (Lines{"100,0 20,0 0,0", "0,0 0,-20 100,0", "100,0 150,0", "-150,0 0,0"}))
        << "entry and exit each keep their own point of the ring";

    OsmImportOptions plain;
    plain.roundabouts = false;
    EXPECT_EQ(Imported(file, plain).map.roads.size(), 8u);
}

TEST(OsmImport, TrafficLightsBelongToTheNearestJunction) {
    const struct {
        double distance;
        bool roundabout;
        int signalised;
    } cases[] = {{0, false, 1}, {20, false, 1}, {31, false, 0}, {20, true, 0}};
    for (const auto& c : cases) {
        OsmText file;
        file.bounds(-200, -200, 200, 200);
        const OsmTags lights = {{"highway", "traffic_signals"}};
        const int centre = file.node(0, 0, c.distance == 0 ? lights : OsmTags());
        if (c.distance > 0) file.node(c.distance, 0, lights);
        const int ring = file.node(0, 5);
        if (c.roundabout) file.way({centre, ring}, kRing);
        for (const auto& [east, north] : {std::pair{-100, 0}, {100, 0}, {0, -100}})
            file.way({centre, file.node(east, north)}, kStreet);
        EXPECT_EQ(Imported(file).stats.signalised, c.signalised) << c.distance << " m";
    }
}

TEST(OsmImport, SpeedSignsStandWhereTrafficEnters) {
    const struct {
        const char* maxspeed;
        double length;
        std::vector<float> values;
    } cases[] = {
        {"50", 100, {50, 50}}, {"30 mph", 100, {50, 50}}, {"none", 100, {}}, {"50", 20, {}}, {"", 100, {}},
    };
    for (const auto& c : cases) {
        OsmText file;
        file.bounds(-200, -200, 200, 200);
        const int start = file.node(0, 0), middle = file.node(c.length, 0), end = file.node(2 * c.length, 0);
        file.way({start, middle, end}, {{"highway", "residential"}, {"maxspeed", c.maxspeed}});
        file.way({middle, file.node(c.length, 90)}, kStreet);  // cuts the street in two
        const Imported result(file);
        std::vector<float> values;
        for (const Sign& sign : result.map.signs) values.push_back(sign.value);
        EXPECT_EQ(values, c.values) << c.maxspeed;
        if (values.empty()) continue;
        const Sign &first = result.map.signs[0], &second = result.map.signs[1];
        EXPECT_EQ(std::tuple(first.road, first.s, first.facing), std::tuple(result.map.roads[0].id, 12.0f, 1));
        EXPECT_EQ(std::tuple(second.road, second.facing), std::tuple(result.map.roads[1].id, -1));
        EXPECT_NEAR(second.s, 88, 0.1);
        EXPECT_NEAR(second.lateral, -5.6, 0.01);
    }
}

}  // namespace
