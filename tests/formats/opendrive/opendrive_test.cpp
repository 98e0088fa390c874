#include "formats/opendrive/opendrive.h"

#include <gtest/gtest.h>

#include <cmath>
#include <filesystem>
#include <glm/trigonometric.hpp>

#include "app/files.h"
#include "support/maps.h"
#include "support/odr_file.h"

namespace {

namespace fs = std::filesystem;

struct Exported {
    GeoCache cache;
    OdrStats stats;
    std::string text;
    OdrFile file{""};

    explicit Exported(const Network& map, const OdrOptions& options = {}) {
        const std::string path = (fs::temp_directory_path() / "korvantis_opendrive_test.xodr").string();
        std::string error;
        cache.gpu = false;
        cache.update(map);
        EXPECT_TRUE(exportOpenDrive(map, cache, path, &error, &stats, options)) << error;
        readFile(path, text);
        file = OdrFile(path);
        fs::remove(path);
    }

    const OdrRoadRead& road(uint32_t mapRoad) const { return file.roads.at(stats.roadRefs.at(mapRoad).id); }
    bool has(const std::string& part) const { return text.find(part) != text.npos; }
};

// The same place seen in a mirror, where traffic keeps left.
Network mirrored(Network map) {
    map.country = "GB";
    for (Node& node : map.nodes) node.pos.z = -node.pos.z;
    for (Road& road : map.roads) {
        for (glm::vec3& point : road.ctrl) point.z = -point.z;
        road.offA = -road.offA;
        road.offB = -road.offB;
        road.profile.mirror();
        for (Lane& lane : road.profile.lanes) lane.dir = -lane.dir;
    }
    return map;
}

// Streets over hills, their outer lanes tapering right up to the junction, some of them banked.
Network hillyMap() {
    Network map = crossingMap(4);
    for (size_t i = 0; i < map.roads.size(); ++i) {
        Road& road = map.roads[i];
        map.node(road.a)->pos.y = 4.0f * i;
        road.ctrl = {map.node(road.a)->pos * 0.5f + glm::vec3(10, 3, 15)};
        if (i % 2) {
            road.bankMode = Road::Bank::Fixed;
            road.bank = 6;
        }
        const int lanes = int(road.profile.lanes.size());
        road.profile.addRamp(lanes, lanes, 80, 25, 0, 2, TaperShape::Smooth);
    }
    return map;
}

// One road in a bend of 600 m radius, where the curve's chords are longest and lie farthest off the bend.
Network bendMap() {
    Network map;
    const auto onArc = [](float degrees) {
        const float a = glm::radians(degrees);
        return glm::vec3(600 * std::sin(a), 0.05f * 600 * a, 600 * (1 - std::cos(a)));
    };
    const uint32_t a = map.addNode(onArc(0)), b = map.addNode(onArc(60));
    const uint32_t road = map.addRoad(a, b, builtinProfiles().front());
    for (int degrees = 5; degrees < 60; degrees += 5) map.road(road)->ctrl.push_back(onArc(float(degrees)));
    return map;
}

}  // namespace

TEST(OpenDrive, LanesMeetWhereRoadsDo) {
    const struct {
        const char* name;
        Network map;
    } cases[] = {{"crossing", crossingMap(5)}, {"roundabout", roundaboutMap(4)},
                 {"split", splitMap()},        {"hills", hillyMap()},
                 {"city", cityMap(3)},         {"bend", bendMap()}};
    for (const auto& each : cases)
        for (const bool left : {false, true}) {
            const Exported out(left ? mirrored(each.map) : each.map);
            const OdrFile::Gap gap = out.file.worstGap();
            EXPECT_LT(gap.plan, 0.05) << each.name << left << ": roads " << gap.road << " and " << gap.next;
            EXPECT_LT(gap.height, 0.05) << each.name << left;
            EXPECT_LT(gap.angle, 1) << each.name << left << ": road " << gap.turned;
        }
}

TEST(OpenDrive, ReferenceLinesFollowTheMap) {
    for (const Network& map : {hillyMap(), bendMap()}) {
        const Exported out(map);
        EXPECT_LE(out.stats.maxDeviation, 0.02);
        for (const Road& road : map.roads) {
            const OdrRoadRead& written = out.road(road.id);
            const Curve& curve = out.cache.road(road.id)->curve;
            for (double s = 0; s <= written.length; s += 0.5) {
                const OdrPoint p = written.line(s);
                float away;
                const float station = curve.closest({p.x, p.z, -p.y}, &away);
                EXPECT_LT(away, 0.021) << "road " << road.id << " at " << s;
                EXPECT_NEAR(curve.at(station).pos.y, p.z, 0.03) << "road " << road.id << " at " << s;
            }
        }
    }
}

TEST(OpenDrive, LeftHandTrafficIsTheMirrorImage) {
    for (const Network& map : {crossingMap(4), roundaboutMap(4), splitMap(), cityMap(3)}) {
        const Exported right(map), left(mirrored(map));
        EXPECT_EQ(right.file.roads.size(), left.file.roads.size());
        EXPECT_EQ(right.file.junctions, left.file.junctions);
        EXPECT_EQ(right.file.connections.size(), left.file.connections.size());
        EXPECT_EQ(right.file.signals, left.file.signals);
        double lengthLeft = 0, lengthRight = 0;
        for (const auto& [id, road] : left.file.roads) {
            const OdrRoadRead& other = right.file.roads.at(id);
            EXPECT_TRUE(road.lht && !other.lht) << "road " << id;
            lengthLeft += road.length;
            lengthRight += other.length;
        }
        EXPECT_NEAR(lengthLeft, lengthRight, 0.01);
    }
}
