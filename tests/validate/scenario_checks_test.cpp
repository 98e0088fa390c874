#include <gtest/gtest.h>

#include "support/stage.h"
#include "validate/checks.h"

TEST(ScenarioChecks, EachProblemOffersToOpenItsScenario) {
    Network map = crossingMap();
    map.scenarios.resize(2);
    map.scenarios[1].name = "Main";
    map.scenarios[0].actors = {actorAt(map.roads[0], 0, 10, 0)};
    map.scenarios[0].actors[0].ego = true;
    Findings findings;
    checkScenarios(map, findings);
    ASSERT_EQ(1, findings.size());
    EXPECT_EQ("Scenario \"Main\": A scenario has exactly one ego.", findings[0].message);
    ASSERT_EQ(1, findings[0].fixes.size());
    EXPECT_EQ(DiagFix::kOpenScenario, findings[0].fixes[0].type);
    EXPECT_EQ(1, findings[0].fixes[0].value);
}
