#include "validate/road_scan.h"

#include <gtest/gtest.h>

#include <cmath>
#include <vector>

TEST(RoadScan, ABendIsAsTightOnASlopeAsOnLevelGround) {
    constexpr float kRadius = 9;  // m
    for (const float grade : {0.f, 0.2f, 0.5f, 1.f}) {
        std::vector<glm::vec3> points;
        for (float turn = 0; turn < 1.6f; turn += 0.1f)
            points.push_back(kRadius * glm::vec3(std::sin(turn), grade * turn, 1 - std::cos(turn)));
        const Curve curve = buildCurve(points, nullptr, nullptr);
        EXPECT_NEAR(kRadius, scanRoad(curve, kScanStep, curve.length - kScanStep).radius, 0.2f) << grade;
    }
}
