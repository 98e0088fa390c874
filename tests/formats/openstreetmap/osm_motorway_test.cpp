#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <glm/geometric.hpp>
#include <glm/vec2.hpp>

#include "formats/openstreetmap/osm_import.h"
#include "model/plane.h"
#include "support/osm_text.h"

namespace {

Network imported(const OsmText& file) {
    Network map;
    std::string error;
    EXPECT_TRUE(importOsm(map, file.save(), {}, &error)) << error;
    return map;
}

// The middle of the leftmost lane, every metre from west to east, along roads that run on from one another that way.
std::vector<glm::vec2> innerLane(const Network& map, const std::string& profile, bool eastward) {
    std::vector<glm::vec2> line;
    for (const Road& road : map.roads) {
        const Curve curve = map.roadCurve(road);
        if (road.profile.name != profile || (curve.samples.back().pos.x > curve.samples[0].pos.x) != eastward) continue;
        for (float s = 0.5f; s < curve.length; ++s) {
            const std::vector<float> edges = edgesAt(road.profile, s);
            const auto lane = std::ranges::find(road.profile.lanes, LaneType::Driving, &Lane::type) - road.profile.lanes.begin();
            line.push_back(inPlan(curve.pointAt(s, (edges[lane] + edges[lane + 1]) / 2, 0)));
        }
    }
    std::ranges::sort(line, {}, &glm::vec2::x);
    return line;
}

// Of the circle through three places so many metres apart.
float tightestRadius(const std::vector<glm::vec2>& line) {
    constexpr size_t kApart = 8;
    float tightest = INFINITY;
    for (size_t i = kApart; i + kApart < line.size(); ++i) {
        const glm::vec2 a = line[i] - line[i - kApart], b = line[i + kApart] - line[i];
        const float area = std::abs(a.x * b.y - a.y * b.x);
        tightest = std::min(tightest, glm::length(a) * glm::length(b) * glm::length(a + b) / std::max(2 * area, 1e-6f));
    }
    return tightest;
}

// Its carriageways are drawn nearer to each other than they are wide, and have to part.
TEST(OsmMotorway, TrafficThatPassesAnExitDrivesStraightOn) {
    for (const char* road : {"motorway", "trunk"})
        for (const auto& [apart, beside] : {std::pair{5., 12.}, {8., 12.}, {12., 12.}, {8., 6.}}) {
            OsmText file;
            file.bounds(-900, -300, 900, 300);
            const OsmTags main = {{"highway", road}, {"oneway", "yes"}, {"lanes", "2"}};
            const OsmTags ramp = {{"highway", std::string(road) + "_link"}, {"oneway", "yes"}};
            for (const int side : {-1, 1}) {  // driven to the east south of the middle, and back
                const auto at = [&](double ahead, double right) { return file.node(-side * ahead, side * (apart / 2 + right)); };
                const int exit = at(-250, 0), entrance = at(250, 0);
                file.way({at(-900, 0), exit, entrance, at(900, 0)}, main);
                file.way({exit, at(-150, beside), at(-50, 60), at(0, 150)}, ramp);
                file.way({at(0, 150), at(50, 60), at(150, beside), entrance}, ramp);
            }
            const Network map = imported(file);
            EXPECT_EQ(std::ranges::count(map.nodes, true, &Node::split), 4);
            for (const bool eastward : {false, true}) {
                const std::vector<glm::vec2> lane = innerLane(map, std::string("OSM ") + road, eastward);
                EXPECT_GT(lane.size(), 1700u);
                EXPECT_GT(tightestRadius(lane), 100) << road << ", " << apart << " m apart, ramps " << beside << " m beside it";
            }
        }
}

TEST(OsmMotorway, AStraightRoadKeepsItsLineBesideALink) {
    for (const bool leaves : {true, false}) {
        OsmText file;
        file.bounds(-600, -300, 600, 300);
        const int junction = file.node(0, 0);
        file.way({file.node(-600, 0), junction, file.node(600, 0)}, {{"highway", "trunk"}, {"lanes", "2"}});
        std::vector<int> link{junction, file.node(99, -14), file.node(297, -42), file.node(350, -150)};
        if (!leaves) std::ranges::reverse(link);
        file.way(link, {{"highway", "trunk_link"}, {"oneway", "yes"}});
        const Network map = imported(file);
        for (const Road& road : map.roads) {
            if (road.profile.name != "OSM trunk") continue;
            for (const CurveSample& sample : map.roadCurve(road).samples) EXPECT_NEAR(sample.pos.z, 0, 0.1f) << sample.pos.x;
        }
    }
}

}  // namespace
