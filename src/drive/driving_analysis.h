#pragma once
// What a drive of the autopilot says about the map: do its speed limits fit its bends, and is the road safe at them?

#include <cstdint>
#include <deque>
#include <glm/vec3.hpp>
#include <string>
#include <vector>

#include "drive/assist.h"
#include "model/country.h"

enum class AutopilotMode : int {
    Guided,   // slows for bends: where does a limit promise more than the road holds?
    AtLimit,  // takes every bend on a road at its limit: is that safe?
};
inline constexpr int kAutopilotModeCount = 2;
const char* autopilotModeName(AutopilotMode mode);

// One moment of a drive.
struct ApSample {
    float time = 0;       // s
    float distance = 0;   // m driven
    glm::vec3 pos{0};     // on the ground
    float speed = 0;      // m/s
    float limit = 0;      // km/h, 0 = none
    float sideAccel = 0;  // m/s^2
    // On a lane, in a junction, or neither.
    bool onRoad = false, inJunction = false;
    float toJunction = 1e9f;  // s until the next one
    float offPath = 0;        // m from the way
    float halfWidth = 1.75f;  // m of the lane
    uint32_t road = 0;
    int lane = -1;
    float s = 0;
    AssistState::Reason reason = AssistState::Reason::Limit;
    float curveSpeed = 0;  // m/s, of the bend that the driver slows for
    bool braking = false;
    float grip = 1;  // of the road, times that of a dry one
};

struct ApFinding {
    enum class Kind : int { SlowBend, SidewaysPull, OverLine, OffRoad, Impact } kind = Kind::SlowBend;
    bool warning = true;       // else a note
    float start = 0, end = 0;  // s
    glm::vec3 pos{0};          // of the worst moment
    uint32_t road = 0;
    float s = 0;
    float limit = 0;       // km/h
    float value = 0;       // km/h of a slow bend or an impact, m/s^2 sideways, m over the line
    float suggestion = 0;  // km/h, 0 = none
    std::string text;
};

struct ApReport {
    AutopilotMode mode = AutopilotMode::Guided;
    float score = 100;   // percent: how near to the limits the bends allow, or how much of the way was driven safely
    bool scored = true;  // false without any speed limit
    std::string summary;
    std::vector<ApFinding> findings;  // in the order they began
    float time = 0, distance = 0;     // s and m driven

    int warnings() const;
    int notes() const;
};

// The moment as the assist driver sees it, without time and distance. `fix` is where the car stands on the map.
ApSample sampleOf(const Car& car, const AssistWay& way, const AssistState& state, const LaneFix& fix, const DriveInput& keys);

// Takes the samples of a drive as they come; a report can be had at any time.
class ApAnalyzer {
public:
    // The country's unit is the one that the findings speak in.
    explicit ApAnalyzer(AutopilotMode mode, const CountryProfile& country) : mode(mode), country_(country) {}

    void add(const ApSample& sample);
    void forgetMotion() { recent_.clear(); }  // somebody put the car elsewhere: that is no impact
    ApReport report() const;
    const std::vector<ApFinding>& found() const { return findings_; }  // so far, without what still goes on

    const AutopilotMode mode;

private:
    // While something goes on: when, and its worst moment.
    struct Stretch {
        bool open = false;
        float start = 0, last = 0;
        float quietSince = -1;
        float worst = 0;
        float slow15 = 0, slow8 = 0;  // s at least that many km/h below the limit
        ApSample worstSample;

        float lasted() const { return last - start; }
    };
    enum class Verdict { Nothing, Note, Warning };
    struct Moment {
        float time, speed;
        bool braking;
        float sideAccel;
    };

    void follow(ApFinding::Kind kind, bool active, float value, float quiet, const ApSample& sample);
    void followBend(const ApSample& sample, float dt);
    float meanSideways() const;
    void findImpact(const ApSample& sample);
    void close(ApFinding::Kind kind, const Stretch& stretch, std::vector<ApFinding>& findings) const;
    Verdict judgeBend(const Stretch& stretch, ApFinding& finding) const;
    Verdict judgePull(const Stretch& stretch, ApFinding& finding) const;
    Verdict judgeLine(const Stretch& stretch, ApFinding& finding) const;

    float shown(float kmh) const { return speedShown(kmh, country_); }
    float fittingLimit(float kmh) const;

    const CountryProfile& country_;
    std::vector<ApFinding> findings_;
    Stretch stretches_[4];  // of the first four kinds
    ApSample last_;
    bool started_ = false;
    float limitTime_ = 0, bendDeficit_ = 0;  // s, and the share of them lost to bends
    float cleanDistance_ = 0;                // m
    float nextImpact_ = -1;                  // s
    float lastJunction_ = -1e9f;             // s
    std::deque<Moment> recent_;              // of the last half second
};
