#include "geometry/junction_clusters.h"

#include <gtest/gtest.h>

#include "support/geometry_checks.h"

// Two side streets meet a road nearly opposite each other, so that each junction's corner would lie on the other's carriageway.
TEST(JunctionClusters, HaveFreeCarriageways) {
    for (const float apart : {6.f, 9.f, 12.f}) {
        Network map;
        const Profile street = builtinProfiles().front();
        const uint32_t first = map.addNode({0, 0, 0}), second = map.addNode({apart, 0, 0});
        map.addRoad(map.addNode({-100, 0, 0}), first, street);
        map.addRoad(first, second, street);
        map.addRoad(second, map.addNode({100 + apart, 0, 0}), street);
        map.addRoad(first, map.addNode({0, 0, 100}), street);
        map.addRoad(second, map.addNode({apart, 0, -100}), street);
        const auto covered = coveredCarriageways(map, builtFrom(map));
        EXPECT_TRUE(covered.empty()) << apart << " m apart: " << summary(covered);
    }
}
