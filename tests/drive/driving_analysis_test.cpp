#include "drive/driving_analysis.h"

#include <gtest/gtest.h>

#include <functional>

namespace {

using Kind = ApFinding::Kind;
using Reason = AssistState::Reason;

// Drives at 60 samples a second on a road with a limit of 50, changed by `during` from second 2 for a while.
ApReport drive(AutopilotMode mode, float lasts, const std::function<void(ApSample&)>& during, const char* country = "DE") {
    ApAnalyzer analyzer(mode, countryProfile(country));
    for (int tick = 0; tick < 600; ++tick) {
        ApSample sample;
        sample.time = tick / 60.f;
        sample.distance = 13 * sample.time;
        sample.speed = 13;
        sample.limit = 50;
        sample.onRoad = true;
        sample.road = 7;
        if (sample.time >= 2 && sample.time < 2 + lasts) during(sample);
        analyzer.add(sample);
    }
    return analyzer.report();
}

}  // namespace

TEST(DrivingAnalysis, ReportsWhatDriversWouldComplainAbout) {
    const auto bendAt = [](float comfortable) {
        return [comfortable](ApSample& sample) {
            sample.reason = Reason::RoadBend;
            sample.curveSpeed = sample.speed = comfortable / 3.6f;
        };
    };
    const auto pull = [](float accel) { return [accel](ApSample& sample) { sample.sideAccel = -accel; }; };
    const auto over = [](float line) { return [line](ApSample& sample) { sample.offPath = 1.75f - 0.95f + line; }; };
    const auto beforeTurn = [&](ApSample& sample) {
        over(0.5f)(sample);
        sample.toJunction = 1;
    };
    const auto runsOut = [](ApSample& sample) {
        sample.halfWidth = 0.5f;
        sample.offPath = 0.3f;
    };
    const auto offRoad = [](ApSample& sample) { sample.onRoad = false; };
    enum Verdict { Nothing, Note, Warning };
    const struct {
        const char* what;
        float seconds;
        std::function<void(ApSample&)> during;
        Kind kind;
        Verdict guided, atLimit;
    } cases[] = {
        {"a bend a little slower", 3, bendAt(38), Kind::SlowBend, Note, Nothing},
        {"a bend much slower", 2, bendAt(34), Kind::SlowBend, Warning, Nothing},
        {"a bend that fits", 2, bendAt(45), Kind::SlowBend, Nothing, Nothing},
        {"a firm pull", 1.4f, pull(3.3f), Kind::SidewaysPull, Nothing, Note},
        {"a hard pull", 1, pull(5), Kind::SidewaysPull, Warning, Warning},
        {"a jolt", 0.1f, pull(6), Kind::SidewaysPull, Nothing, Nothing},
        {"a wheel over the line", 0.6f, over(0.3f), Kind::OverLine, Warning, Warning},
        {"and only just", 0.3f, over(0.3f), Kind::OverLine, Note, Note},
        {"cutting the line into a turn", 0.6f, beforeTurn, Kind::OverLine, Nothing, Warning},
        {"where the lane runs out", 1, runsOut, Kind::OverLine, Nothing, Nothing},
        {"off the road", 1, offRoad, Kind::OffRoad, Warning, Warning},
    };
    for (const auto& c : cases)
        for (const AutopilotMode mode : {AutopilotMode::Guided, AutopilotMode::AtLimit}) {
            const ApReport report = drive(mode, c.seconds, c.during);
            const Verdict verdict = mode == AutopilotMode::Guided ? c.guided : c.atLimit;
            ASSERT_EQ(verdict == Nothing ? 0 : 1, report.findings.size()) << c.what << ", " << autopilotModeName(mode);
            if (verdict == Nothing) continue;
            EXPECT_EQ(c.kind, report.findings[0].kind) << c.what;
            EXPECT_EQ(verdict == Warning, report.findings[0].warning) << c.what << ": " << report.findings[0].text;
            EXPECT_NEAR(2, report.findings[0].start, 0.6f);
        }
}

TEST(DrivingAnalysis, NamesNoRoadWhereThereIsNone) {
    for (const bool junction : {false, true}) {
        const ApReport report = drive(AutopilotMode::AtLimit, 1, [&](ApSample& sample) {
            sample.sideAccel = 5;
            sample.road = 0;
            sample.inJunction = junction;
        });
        ASSERT_EQ(1u, report.findings.size());
        EXPECT_TRUE(report.findings[0].text.starts_with(junction ? "In a junction: the bend" : "Beside the road: the bend"));
    }
}

TEST(DrivingAnalysis, SuggestsALimitInWholeTens) {
    const ApReport report = drive(AutopilotMode::Guided, 2, [](ApSample& sample) {
        sample.limit = 70;
        sample.reason = Reason::RoadBend;
        sample.speed = sample.curveSpeed = 47 / 3.6f;
    });
    ASSERT_EQ(1, report.findings.size());
    EXPECT_EQ(40, report.findings[0].suggestion);
    EXPECT_NEAR(47, report.findings[0].value, 0.1f);
}

TEST(DrivingAnalysis, SpeaksInTheMapsUnit) {
    constexpr float kMile = 1.609344f;  // km
    const ApReport report = drive(
        AutopilotMode::Guided, 2,
        [](ApSample& sample) {
            sample.limit = 50 * kMile;
            sample.reason = Reason::RoadBend;
            sample.speed = sample.curveSpeed = 29 * kMile / 3.6f;
        },
        "GB");
    ASSERT_EQ(1, report.findings.size());
    EXPECT_NEAR(25 * kMile, report.findings[0].suggestion, 0.01f) << "stored in km/h";
    const std::string& text = report.findings[0].text;
    EXPECT_NE(text.npos, text.find("about 29 mph under a 50 limit")) << text;
    EXPECT_NE(text.npos, text.find("A limit of 25 ")) << text;
}

TEST(DrivingAnalysis, TellsImpactsFromBraking) {
    for (const bool braking : {false, true}) {
        const ApReport report = drive(AutopilotMode::Guided, 0.7f, [&](ApSample& sample) {
            sample.speed = 2;
            sample.braking = braking;
        });
        ASSERT_EQ(braking ? 0 : 1, report.findings.size());
        if (!braking) {
            EXPECT_EQ(Kind::Impact, report.findings[0].kind);
        }
    }
}
