#include "model/vocabulary.h"

#include <gtest/gtest.h>

#include "model/network.h"

// Files can hold any number: it reads as the nearest value there is.
TEST(Vocabulary, BadValuesReadAsTheNearestRow) {
    EXPECT_STREQ(laneInfo(LaneType(-3)).name, "Driving");
    EXPECT_STREQ(laneInfo(LaneType(40)).name, laneInfo(LaneType(kLaneTypeCount - 1)).name);
    EXPECT_STREQ(decalInfo(DecalKind(11)).name, "Crosswalk");
    EXPECT_STREQ(barrierInfo(BarrierKind(-1)).name, "Guard rail");
    EXPECT_STREQ(taperShapeName(TaperShape(7)), "Gentle end");
    EXPECT_STREQ(areaKindName(Area::Kind(5)), "Raised island");
    EXPECT_STREQ(areaKindName(Area::Kind(-2)), "Painted area");
    EXPECT_STREQ(conditionName(ScenarioCondition::Kind(99)), "After event");
}
