#include "formats/lanes/lane_graph.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <glm/geometric.hpp>
#include <set>

#include "document/map_file.h"
#include "drive/drive_world.h"
#include "model/plane.h"
#include "support/geometry_checks.h"
#include "support/maps.h"
#include "support/source_file.h"
#include "topology/lane_router.h"

namespace {

using Lane = std::pair<uint32_t, int>;  // road and lane

// The lanes of roads that come next behind a strip, through whatever nodes lie between.
std::set<Lane> lanesAfter(const LaneGraph& graph, const LaneStrip& strip) {
    std::set<Lane> lanes;
    std::set<int> seen;
    std::vector<int> next = strip.successors;
    while (!next.empty()) {
        const int i = next.back();
        next.pop_back();
        if (!seen.insert(i).second) continue;
        const LaneStrip& other = graph.strips[i];
        if (other.node)
            next.insert(next.end(), other.successors.begin(), other.successors.end());
        else
            lanes.insert({other.road, other.lane});
    }
    return lanes;
}

// The same as the lane router finds them. Roads that are all junction have no strips.
std::set<Lane> lanesAfter(const Network& map, const LaneRouter& router, const std::set<Lane>& strips, const LaneWay& from) {
    std::set<Lane> lanes, passed;
    std::vector<LaneWay> ways{from};
    while (!ways.empty()) {
        const LaneWay way = ways.back();
        ways.pop_back();
        const Road& road = *map.road(way.road);
        if (map.degree(way.dir > 0 ? road.b : road.a) < 2) continue;  // nobody plans to turn round in a dead end
        for (const LaneNext& next : router.next(way)) {
            const Lane lane{next.way.road, next.way.lane};
            if (strips.count(lane))
                lanes.insert(lane);
            else if (passed.insert(lane).second)
                ways.push_back(next.way);
        }
    }
    return lanes;
}

glm::vec3 directionAt(const LaneStrip& strip, bool end) {
    const size_t last = end ? strip.left.size() - 1 : 1;
    return glm::normalize(strip.left[last] + strip.right[last] - strip.left[last - 1] - strip.right[last - 1]);
}

void expectSameWays(const Network& map, const std::string& name) {
    SCOPED_TRACE(name);
    const GeoCache geo = builtFrom(map);
    const LaneGraph graph = buildLaneGraph(map, geo, true);
    const Network::IndexScope index(map);
    const LaneRouter router(map, geo);
    std::set<Lane> strips;
    for (const LaneStrip& strip : graph.strips)
        if (!strip.node) strips.insert({strip.road, strip.lane});
    ASSERT_FALSE(strips.empty());

    for (const LaneStrip& strip : graph.strips) {
        const auto& lane = map.road(strip.road)->profile.lanes[strip.lane];
        if (strip.node || !trafficLane(lane)) continue;
        const std::set<Lane> expected = lanesAfter(map, router, strips, {strip.road, strip.lane, lane.dir});
        std::set<Lane> found = lanesAfter(graph, strip);
        // Whoever drives all the way round a large ring comes back.
        std::erase_if(found, [&](const Lane& next) { return next.first == strip.road && !expected.count(next); });
        EXPECT_EQ(found, expected) << "from lane " << strip.lane << " of road " << strip.road;
    }
}

Network wideningRoad() {
    Network map;
    const uint32_t west = map.addNode({-100, 0, 0}), middle = map.addNode({0, 0, 0}), east = map.addNode({100, 0, 0});
    Profile wide = lanesProfile({-1, 1});
    for (auto& lane : wide.lanes) lane.width = 5;
    map.addRoad(west, middle, lanesProfile({-1, 1}));
    map.addRoad(middle, east, wide);
    return map;
}

}  // namespace

TEST(LaneGraph, HasTheWaysOfTheLaneRouter) {
    expectSameWays(crossingMap(4), "crossing");
    expectSameWays(roundaboutMap(5), "roundabout");
    expectSameWays(splitMap(), "split");
    expectSameWays(mirrored(splitMap()), "split, on the left");
    expectSameWays(wideningRoad(), "two roads of different widths");
    expectSameWays(cityMap(3), "city");
    Network sample;
    ASSERT_TRUE(loadNetwork(sample, sourceFile("samples/interchange.json"), nullptr));
    expectSameWays(sample, "interchange");
}

TEST(LaneGraph, StripsGoOnInTheSamePoints) {
    Network map = cityMap(3);
    map.nodes[4].control = JunctionControl::Roundabout;
    const LaneGraph graph = buildLaneGraph(map, builtFrom(map), true);
    for (int i = 0; i < int(graph.strips.size()); ++i) {
        const LaneStrip& strip = graph.strips[i];
        ASSERT_GE(strip.left.size(), 2u);
        ASSERT_EQ(strip.left.size(), strip.right.size());
        for (const int next : strip.successors) {
            const LaneStrip& other = graph.strips[next];
            EXPECT_EQ(strip.left.back(), other.left.front());
            EXPECT_EQ(strip.right.back(), other.right.front());
            EXPECT_TRUE(std::count(other.predecessors.begin(), other.predecessors.end(), i));
        }
    }
}

// Traffic may change lanes there, and comes off wherever the map lets it.
TEST(LaneGraph, LargeRingsHaveAllTheirLanes) {
    Network map = roundaboutMap(4);
    map.roads[0].profile = map.roads[2].profile = lanesProfile({-1, -1, 1, 1});
    for (const Network& each : {map, mirrored(map)}) {
        SCOPED_TRACE(each.country);
        const GeoCache geo = builtFrom(each);
        const LaneGraph graph = buildLaneGraph(each, geo, true);
        const Network::IndexScope index(each);
        const LaneRouter router(each, geo);
        int ringLanes = 0;
        for (const LaneStrip& strip : graph.strips) {
            if (!strip.node) {
                if (strip.reversed) continue;  // away from the ring
                const auto found = lanesAfter(graph, strip);
                for (const LaneNext& next : router.next({strip.road, strip.lane, 1}))
                    EXPECT_TRUE(found.count({next.way.road, next.way.lane})) << strip.road << " to " << next.way.road;
                continue;
            }
            EXPECT_FALSE(strip.successors.empty() || strip.predecessors.empty());
            for (const int next : strip.successors)
                EXPECT_GT(glm::dot(directionAt(strip, true), directionAt(graph.strips[next], false)), 0.98f) << strip.road;
            if (strip.leftBoundary < 0) continue;
            ++ringLanes;
            const bool outside = glm::length(strip.left[0] + strip.right[0]) / 2 > 12, islandOnLeft = each.country != "GB";
            EXPECT_EQ(islandOnLeft, glm::length(strip.left[0]) < glm::length(strip.right[0]));
            EXPECT_EQ(outside == islandOnLeft, strip.leftNeighbour >= 0);
            EXPECT_EQ(outside != islandOnLeft, strip.rightNeighbour >= 0);
        }
        EXPECT_EQ(ringLanes, 2 * 2 * 4) << "beside each road, and up to the next one";
    }
}

// A sidewalk, a lane each way, a parking lane.
TEST(LaneGraph, KnowsWhatLiesBesideALane) {
    Network map = crossingMap(1);
    Profile& profile = map.roads[0].profile;
    profile = lanesProfile({0, -1, 1, 1});
    profile.lanes[0].type = LaneType::Sidewalk;
    profile.lanes[3].type = LaneType::Parking;
    const GeoCache geo = builtFrom(map);

    const LaneGraph graph = buildLaneGraph(map, geo, true);
    ASSERT_EQ(graph.strips.size(), 3u);
    const LaneStrip &back = graph.strips[1], &ahead = graph.strips[2];
    EXPECT_GT(glm::dot(back.left.front() - back.left.back(), ahead.left.back() - ahead.left.front()), 0);
    EXPECT_EQ(back.leftNeighbour, 2);
    EXPECT_FALSE(back.leftSameDir);
    EXPECT_EQ(back.rightNeighbour, 0);
    EXPECT_FALSE(back.rightSameDir) << "the sidewalk's strip runs along the road";
    EXPECT_EQ(ahead.leftNeighbour, 1);
    EXPECT_EQ(ahead.rightNeighbour, -1);
    std::vector<bool> borders;
    for (const LaneGraph::Boundary& boundary : graph.boundaries) borders.push_back(boundary.border);
    EXPECT_EQ(borders, (std::vector<bool>{true, false, false, true, false}));

    EXPECT_EQ(buildLaneGraph(map, geo, false).strips.size(), 2u);
}

TEST(LaneGraph, EdgesNeverRunBackInsideABend) {
    Network map;
    Profile profile = lanesProfile({-1, 1});
    profile.offset = 8;  // all lanes lie inside the bend
    const uint32_t from = map.addNode({0, 0, 0}), to = map.addNode({0, 0, 10});
    map.addRoad(from, to, profile);
    map.roads[0].ctrl = {{60, 0, 0}, {65, 0, 5}, {60, 0, 10}};
    const LaneGraph graph = buildLaneGraph(map, builtFrom(map), true);
    ASSERT_EQ(graph.strips.size(), 2u);
    for (const LaneStrip& strip : graph.strips)
        for (const auto* edge : {&strip.left, &strip.right})
            for (size_t i = 2; i < edge->size(); ++i) {
                const glm::vec3 before = (*edge)[i - 1] - (*edge)[i - 2], step = (*edge)[i] - (*edge)[i - 1];
                ASSERT_GT(glm::length(step), 0.001f) << "the same point twice";
                EXPECT_GT(glm::dot(glm::normalize(before), glm::normalize(step)), -0.6f) << "back at point " << i;
            }
}

TEST(LaneGraph, LanesLieOnTheSurfaceOfTheirJunction) {
    Network map = crossingMap();
    for (size_t i = 0; i < map.nodes.size(); ++i) map.nodes[i].pos.y = 4.f * i;
    for (const Network& each : {map, mirrored(map)}) {
        const GeoCache geo = builtFrom(each);
        const World world(each, geo);
        for (const LaneStrip& strip : buildLaneGraph(each, geo, true).strips) {
            if (!strip.node) continue;
            for (size_t i = 0; i < strip.left.size(); ++i) {
                const glm::vec3 middle = (strip.left[i] + strip.right[i]) / 2.f;
                EXPECT_NEAR(world.height(inPlan(middle), middle.y), middle.y, 0.05f) << strip.road << ", point " << i;
            }
        }
    }
}

TEST(LaneGraph, NoPointOfAnEdgeStandsTwice) {
    const std::vector<glm::vec3> path = {{0, 0, 0}, {1, 0, 0}, {2, 0, 0}, {3, 0, 0}, {4, 0, 0}, {5, 0, 0}};
    std::vector<glm::vec3> edge = {{0, 0, 1}, {0.5f, 0, 1}, {0.5001f, 0, 1}, {0.5002f, 0, 1}, {0.5003f, 0, 1}, {1, 0, 1}};
    keepForward(path, edge);
    EXPECT_EQ(edge.front(), glm::vec3(0, 0, 1));
    EXPECT_EQ(edge.back(), glm::vec3(1, 0, 1));
    for (size_t i = 1; i < edge.size(); ++i) EXPECT_GT(edge[i].x - edge[i - 1].x, 0.005f) << i;
}
