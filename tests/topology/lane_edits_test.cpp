#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "model/network.h"
#include "topology/branches.h"
#include "topology/gores.h"
#include "topology/keep_joins.h"
#include "topology/lane_joins.h"
#include "topology/lane_operations.h"
#include "topology/ramps.h"

namespace {

struct Dice {
    std::mt19937 engine;

    int below(int n) { return static_cast<int>(engine() % static_cast<unsigned>(n)); }
    float between(float a, float b) { return a + (b - a) * below(10000) / 10000.f; }
    glm::vec3 place() { return {between(-400, 400), between(0, 10), between(-400, 400)}; }
};

Network randomChain(Dice& dice) {
    Network map;
    const std::vector<Profile> presets = builtinProfiles();
    uint32_t last = map.addNode(dice.place());
    for (int i = 0; i < 4; ++i) {
        const uint32_t next = map.addNode(dice.place());
        map.addRoad(last, next, presets[dice.below(static_cast<int>(presets.size()))]);
        if (dice.below(2)) map.roads.back().ctrl = {dice.place()};
        last = next;
    }
    return map;
}

void randomEdit(Network& map, Dice& dice) {
    Road& road = map.roads[dice.below(static_cast<int>(map.roads.size()))];
    const int lane = dice.below(laneCount(road.profile));
    const float length = map.roadCurve(road).length, s = dice.between(0, length);
    const RampSpec spec{RampSpec::Kind(dice.below(3)), dice.below(4),        dice.between(0, 100),
                        dice.between(0, 200),          dice.between(0, 200), dice.between(-10, 130),
                        dice.between(-5, 5),           dice.below(2) == 0,   dice.below(2) == 0};
    switch (dice.below(7)) {
        case 0:
            addRampRoad(map, road.id, lane, s, spec);
            break;
        case 1:
            branchLanes(map, road.id, lane, s, {dice.place()});
            break;
        case 2:
            mergeRoadInto(map, road.id, dice.below(2), map.roads.front().id, s);
            break;
        case 3:
            blendJoin(map, dice.below(2) ? road.a : road.b, road.id, dice.between(-10, 60));
            break;
        case 4:
            blendGore(map, map.nodes[dice.below(static_cast<int>(map.nodes.size()))].id, dice.below(2));
            break;
        case 5:
            laneOperation(road.profile, {LaneOp(dice.below(4)), lane, dice.below(2) ? 1 : -1, s}, length);
            break;
        default:
            map.reverseRoad(road.id);
    }
}

void expectSound(const Profile& profile) {
    const size_t boundaries = profile.lanes.size() + 1;
    const auto fits = [&](const auto& list) { return list.empty() || list.size() == boundaries; };
    EXPECT_EQ(profile.marks.size(), boundaries);
    EXPECT_TRUE(fits(profile.shape) && fits(profile.spans) && fits(profile.easeA.d) && fits(profile.easeB.d));
    for (const auto& keys : profile.shape)
        for (size_t i = 0; i < keys.size(); ++i)
            EXPECT_TRUE(std::isfinite(keys[i].offset) && (i == 0 || keys[i - 1].s <= keys[i].s));
}

}  // namespace

// After any edit the joins come to rest: else the editor would rebuild the same roads for ever.
TEST(LaneEdits, LeaveSoundRoadsThatComeToRest) {
    for (int seed = 0; seed < 60; ++seed) {
        SCOPED_TRACE(seed);
        Dice dice{std::mt19937(seed)};
        Network map = randomChain(dice);
        for (int edit = 0; edit < 20 && !testing::Test::HasFailure(); ++edit) {
            randomEdit(map, dice);
            int rounds = 0;
            while (rounds < 10 && !keepJoins(map).empty()) ++rounds;
            EXPECT_LT(rounds, 10);
            for (const Road& road : map.roads) expectSound(road.profile);
        }
    }
}
