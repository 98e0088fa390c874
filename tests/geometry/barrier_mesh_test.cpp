#include "geometry/barrier_mesh.h"

#include <gtest/gtest.h>

#include "support/maps.h"
#include "support/road_build.h"
#include "topology/lane_operations.h"
#include "topology/ramps.h"

namespace {

constexpr size_t kBoxIndices = 30;

struct BarrierCase {
    Network map = straightRoadMap(lanesProfile({-1, 1}));
    Barrier barrier;
    GeoCache cache;

    BarrierCase(BarrierKind kind, BarrierLine line, float s0, float s1) {
        const Road& road = map.roads.front();
        barrier.road = road.id;
        barrier.kind = kind;
        barrier.line = line;
        barrier.s0 = s0;
        barrier.s1 = s1;
        cache.roads[road.id].curve = map.roadCurve(road);
    }
    MeshData mesh() const {
        MeshData mesh;
        float s0, s1;
        const Road& road = map.roads.front();
        if (cache.barrierSpan(map, barrier, s0, s1))
            buildBarrierMesh(mesh, cache.roads.at(road.id).curve, road.profile, barrier, s0, s1);
        return mesh;
    }
};

}  // namespace

TEST(BarrierMesh, EveryKindHasItsHeightAndLength) {
    for (int k = 0; k < kBarrierKindCount; ++k) {
        const BarrierKind kind = static_cast<BarrierKind>(k);
        const Box box = surfaceBounds(BarrierCase(kind, BarrierLine::RightEdge, 30, 10).mesh());  // stations run backwards
        EXPECT_NEAR(box.hi.y, barrierInfo(kind).height, 0.11f) << barrierInfo(kind).name;
        EXPECT_NEAR(box.lo.x, 10, 0.13f) << barrierInfo(kind).name;
        EXPECT_NEAR(box.hi.x, 30, 0.13f) << barrierInfo(kind).name;
        EXPECT_NEAR((box.lo.z + box.hi.z) / 2, 3.5f, 0.35f) << barrierInfo(kind).name;
    }
}

TEST(BarrierMesh, BeamsFaceTheTrafficBeforeTheirPosts) {
    const struct {
        BarrierLine line;
        float shift;
        float traffic;  // sign of z towards the traffic
    } cases[] = {{BarrierLine::RightEdge, 0, -1}, {BarrierLine::LeftEdge, 0, 1}};
    for (const auto& c : cases) {
        const MeshData mesh = BarrierCase(BarrierKind::GuardRail, c.line, 10, 20).mesh();
        float post = 0, beam = 0;  // reach towards the traffic
        const float line = c.line == BarrierLine::RightEdge ? 3.5f : -3.5f;
        for (const SurfVtx& v : mesh.surfVerts) {
            float& reach = v.tint.x < 0.5f ? post : beam;
            reach = std::max(reach, (v.pos.z - line) * c.traffic + 1);
        }
        EXPECT_GT(beam, post + 0.1f) << barrierLineName(c.line);
    }
}

TEST(BarrierMesh, PostsStandEvenlyWithOneAtEachEnd) {
    const struct {
        float length;
        size_t posts;
    } cases[] = {{10, 8}, {0.3f, 2}, {0.1f, 0}};
    for (const auto& c : cases)
        EXPECT_EQ(BarrierCase(BarrierKind::Bollards, BarrierLine::Median, 10, 10 + c.length).mesh().surfIndices.size(),
                  c.posts * kBoxIndices)
            << c.length;
}

TEST(BarrierMesh, JunctionsCutBarriers) {
    BarrierCase c(BarrierKind::Concrete, BarrierLine::RightEdge, 0, 100);
    c.cache.roads.begin()->second.trimStart = 5;
    // The corner of the junction at the far end reaches 20 m along the right edge only.
    c.cache.nodes[c.map.roads.front().b].outline = {{80, 0, 2}, {110, 0, 2}, {110, 0, 20}, {80, 0, 20}};
    float s0, s1;
    ASSERT_TRUE(c.cache.barrierSpan(c.map, c.barrier, s0, s1));
    EXPECT_FLOAT_EQ(s0, 5);
    EXPECT_NEAR(s1, 79.5f, 0.25f);
    c.barrier.s0 = 85;
    EXPECT_FALSE(c.cache.barrierSpan(c.map, c.barrier, s0, s1));
}

// A lane that opens takes the shoulder's room: a rail along the edge makes way for it.
TEST(BarrierMesh, StandsOutsideALaneThatHasTakenTheShoulder) {
    for (const bool onLeft : {false, true}) {
        Network map;
        const uint32_t id = map.addRoad(map.addNode({0, 0, 0}), map.addNode({800, 0, 0}), builtinProfile("Highway 3+3"));
        const Barrier barrier{
            map.nextId++, id, BarrierKind::Concrete, 0, 800, onLeft ? BarrierLine::LeftEdge : BarrierLine::RightEdge, 0};
        const float out = onLeft ? -1 : 1, half = barrierInfo(barrier.kind).width / 2;
        const Profile before = map.road(id)->profile;
        map.editLanes(id, [&](Profile& lanes) {
            const LaneTaper change{
                .op = LaneOp::AddAfter, .lane = onLeft ? 1 : 9, .side = onLeft ? -1 : 1, .s = 400, .takeRoom = true};
            ASSERT_TRUE(laneOperation(lanes, change, 800));
        });
        const Profile& now = map.road(id)->profile;
        EXPECT_FLOAT_EQ(barrierLateral(barrier, before, 100), barrierLateral(barrier, now, 100));
        float last = barrierLateral(barrier, now, 300);
        for (float s = 300; s < 800; s += 2) {
            const int shoulder = onLeft ? 0 : laneCount(now) - 1;
            const float t = barrierLateral(barrier, now, s), traffic = now.edge(onLeft ? shoulder + 1 : shoulder, s);
            EXPECT_GE(out * (t - traffic), half - 0.001f) << s;
            EXPECT_NEAR(t, last, 0.5f) << "no step at " << s;
            last = t;
        }
    }
}

// Beside a gore the shoulders begin with no width: a rail along them starts where it stands clear of the lanes.
TEST(BarrierMesh, LeavesTheLanesFreeWhereARampLeavesOrJoins) {
    for (const RampSpec::Kind kind : {RampSpec::Kind::Exit, RampSpec::Kind::Entrance}) {
        for (const bool onLeft : {false, true}) {
            Network map;
            const uint32_t id = map.addRoad(map.addNode({0, 0, 0}), map.addNode({800, 0, 0}), builtinProfile("Highway 3+3"));
            for (const BarrierLine line : {BarrierLine::LeftEdge, BarrierLine::RightEdge})
                map.barriers.push_back({map.nextId++, id, BarrierKind::Concrete, 0, 800, line, 0});
            ASSERT_TRUE(addRampRoad(map, id, onLeft ? 1 : 9, 400, {.kind = kind, .takeRoom = false}));

            GeoCache cache;
            cache.gpu = false;
            cache.allDirty = true;
            cache.update(map);
            ASSERT_EQ(map.barriers.size(), 4u);
            for (const Barrier& barrier : map.barriers) {
                const Profile& profile = map.road(barrier.road)->profile;
                const float half = barrierInfo(barrier.kind).width / 2;
                float s0, s1;
                ASSERT_TRUE(cache.barrierSpan(map, barrier, s0, s1));
                EXPECT_GT(s1 - s0, 370);
                const size_t shoulder = barrier.line == BarrierLine::LeftEdge ? 0 : profile.lanes.size() - 1;
                for (const float s : {s0, s1}) {
                    const std::vector<float> edges = edgesAt(profile, s);
                    const float t = barrierLateral(barrier, profile, s);
                    EXPECT_GE(t - half, edges[shoulder] - 0.001f);
                    EXPECT_LE(t + half, edges[shoulder + 1] + 0.001f);
                }
            }
        }
    }
}
