#include "scenario/scenario_points.h"

#include <gtest/gtest.h>

#include "support/stage.h"

TEST(ScenarioPoints, LieAheadOfTheDriverAndOnTheRoad) {
    const Stage stage(longRoad());  // lane 0 runs against the road
    const struct {
        int lane;
        float s;
        bool reverse;
        float ahead;
    } cases[] = {{1, 100, false, 140}, {0, 100, false, 60},  {0, 100, true, 140},
                 {1, 100, true, 60},   {1, 490, false, 500}, {0, 10, false, 0}};
    for (const auto& c : cases) {
        ScenarioActor actor = actorAt(stage.map.roads[0], c.lane, c.s, 10);
        actor.reverse = c.reverse;
        const ScenarioPoint point = pointAhead(stage.map, stage.geo, actor, 40);
        EXPECT_EQ(c.ahead, point.s) << c.lane << " at " << c.s;
        EXPECT_EQ(c.lane, point.lane);
    }
}
