#include "scenario/actor_catalogue.h"

#include <gtest/gtest.h>

#include <set>

#include "scenario/scenario_kinds.h"

TEST(ActorCatalogue, AnActorIsWhatItNamesIfThatIsOfItsKind) {
    const struct {
        ActorKind kind;
        const char* named;
        const char* entry;
    } cases[] = {
        {ActorKind::Pedestrian, "child", "child"}, {ActorKind::Pedestrian, "ncap-gvt", "pedestrian"},
        {ActorKind::Car, "truck", "car"},          {ActorKind::Emergency, "", "ambulance"},
        {ActorKind::Object, "", "cone"},           {static_cast<ActorKind>(12), "", "cone"},
    };
    for (const auto& c : cases) {
        ScenarioActor actor;
        actor.kind = c.kind;
        actor.catalog = c.named;
        EXPECT_EQ(c.entry, catalogEntry(actor).id) << c.named;
    }
}

TEST(ActorCatalogue, WhatMovesHasLimitsAndWheelsOrLegs) {
    std::set<std::string> ids;
    for (const ActorEntry& entry : scenarioCatalogue()) {
        EXPECT_TRUE(ids.insert(entry.id).second) << entry.id;
        EXPECT_EQ(&entry, findCatalogEntry(entry.id));
        const bool moves = entry.kind != ActorKind::Object;
        EXPECT_EQ(moves, entry.maxSpeed > 0 && entry.maxAccel > 0 && entry.maxDecel > 0) << entry.id;
        EXPECT_EQ(moves && entry.kind != ActorKind::Pedestrian, entry.wheelbase > 0) << entry.id;
        EXPECT_GT(entry.length, entry.wheelbase) << entry.id;
    }
    EXPECT_EQ(nullptr, findCatalogEntry(""));
}

TEST(ScenarioKinds, AreFoundByTheirIds) {
    for (int i = 0; i < kScenarioKindCount; ++i) {
        ScenarioKind found{};
        ASSERT_TRUE(scenarioKindFromId(scenarioKindInfo(static_cast<ScenarioKind>(i)).id, found));
        EXPECT_EQ(i, static_cast<int>(found));
    }
    ScenarioKind kind = ScenarioKind::Cbla;
    EXPECT_FALSE(scenarioKindFromId("Rear-end", kind));
    EXPECT_EQ(ScenarioKind::Cbla, kind);
    EXPECT_EQ(&scenarioKindInfo(ScenarioKind(kScenarioKindCount - 1)), &scenarioKindInfo(ScenarioKind(kScenarioKindCount + 9)));
}
