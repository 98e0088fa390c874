#include "drive/driving_analysis.h"

#include <algorithm>
#include <cmath>
#include <glm/geometric.hpp>
#include <iterator>

#include "model/speed.h"
#include "model/text.h"

namespace {

using Kind = ApFinding::Kind;

constexpr float kComfortable = 3;        // m/s^2 sideways
constexpr float kUnsettling = 4.5f;      // m/s^2, where drivers lose confidence
constexpr float kAroundJunction = 1.5f;  // s in which a careful driver may cut across lines
constexpr float kSpare = 0.2f;           // m to either side without which nobody keeps within a lane, as where it runs out

std::string placeOf(const ApFinding& finding) { return formatted("Road %u at %.0f m: ", finding.road, finding.s); }

}  // namespace

const char* autopilotModeName(AutopilotMode mode) {
    return mode == AutopilotMode::Guided ? "Limit as guidance" : "Exactly at the limit";
}

int ApReport::warnings() const { return static_cast<int>(std::ranges::count(findings, true, &ApFinding::warning)); }
int ApReport::notes() const { return static_cast<int>(findings.size()) - warnings(); }

ApSample sampleOf(const Car& car, const AssistWay& way, const AssistState& state, const LaneFix& fix, const DriveInput& keys) {
    ApSample sample;
    sample.pos = car.footing();
    sample.speed = car.speed();
    sample.sideAccel = car.accel.y;
    sample.onRoad = fix.road != 0;
    sample.inJunction = fix.node != 0;
    sample.road = fix.road;
    sample.lane = fix.lane;
    sample.s = fix.s;
    sample.reason = state.reason;
    sample.curveSpeed = state.curveSpeed;
    sample.braking = keys.brake;
    sample.grip = car.grip;
    if (way.points.empty()) return sample;

    sample.limit = way.points[state.nearest].limit;
    const WayDistance off = distanceToWay(way, sample.pos, state.nearest);
    if (off.distance < INFINITY) {
        const AssistPoint& beside = way.points[off.segment];
        sample.offPath = off.distance;
        sample.halfWidth = beside.halfWidth;
        if (beside.junction) {
            sample.onRoad = false;
            sample.inJunction = true;
        }
    }
    // Who turns round swings out beside the lane, and is still on the way back to it well beyond the turn.
    if (way.points[state.nearest].nearUTurn && (!sample.onRoad || state.reason == AssistState::Reason::Steering))
        sample.inJunction = true;
    const float here = way.points[state.nearest].at, seen = kAroundJunction * sample.speed;
    for (size_t i = state.nearest; i < way.points.size() && way.points[i].at - here <= seen; ++i) {
        if (!way.points[i].junction) continue;
        sample.toJunction = (way.points[i].at - here) / std::max(sample.speed, 0.1f);
        break;
    }
    return sample;
}

void ApAnalyzer::add(const ApSample& sample) {
    const float dt = started_ ? std::max(sample.time - last_.time, 0.f) : 0;
    const float driven = started_ ? std::max(sample.distance - last_.distance, 0.f) : 0;
    started_ = true;
    last_ = sample;
    if (mode == AutopilotMode::Guided) followBend(sample, dt);

    recent_.push_back({sample.time, sample.speed, sample.braking, std::abs(sample.sideAccel)});
    while (recent_.front().time < sample.time - 0.5f) recent_.pop_front();
    const float pull = meanSideways();
    follow(Kind::SidewaysPull, pull > kComfortable && sample.speed > 3, pull, 0.4f, sample);

    if (sample.inJunction) lastJunction_ = sample.time;
    const bool turning = sample.time - lastJunction_ < kAroundJunction || sample.toJunction < kAroundJunction;
    const float over = sample.offPath + kHalfBodyWidth - sample.halfWidth;
    const bool fits = sample.halfWidth > kHalfBodyWidth + kSpare;
    const bool overLine = sample.onRoad && fits && over > 0.15f && !(mode == AutopilotMode::Guided && turning);
    follow(Kind::OverLine, overLine, over, 0.3f, sample);

    const bool offRoad = !sample.onRoad && !sample.inJunction;
    follow(Kind::OffRoad, offRoad && sample.speed > 0.5f, 0, 0.5f, sample);
    findImpact(sample);
    if (!overLine && !offRoad && std::abs(sample.sideAccel) <= kComfortable) cleanDistance_ += driven;
}

// Keeps the stretch of a kind: it ends when its condition has not held for `quiet` seconds.
void ApAnalyzer::follow(Kind kind, bool active, float value, float quiet, const ApSample& sample) {
    Stretch& stretch = stretches_[static_cast<int>(kind)];
    if (active) {
        const bool opens = !stretch.open;
        if (opens) {
            stretch = {};
            stretch.open = true;
            stretch.start = sample.time;
        }
        if (opens || value > stretch.worst) {
            stretch.worst = value;
            stretch.worstSample = sample;
        }
        stretch.last = sample.time;
        stretch.quietSince = -1;
    } else if (stretch.open) {
        if (stretch.quietSince < 0) stretch.quietSince = sample.time;
        if (sample.time - stretch.quietSince <= quiet) return;
        stretch.open = false;
        close(kind, stretch, findings_);
    }
}

void ApAnalyzer::followBend(const ApSample& sample, float dt) {
    using Reason = AssistState::Reason;
    const bool bend = sample.reason == Reason::RoadBend;
    const float limit = sample.limit / kKmhPerMs;
    const bool limited = sample.onRoad && limit > 0;
    const bool slow = limited && bend && sample.curveSpeed > 0 && sample.speed < 0.97f * limit;
    follow(Kind::SlowBend, slow, sample.limit - kKmhPerMs * sample.curveSpeed, 0.6f, sample);
    if (slow) {
        Stretch& stretch = stretches_[static_cast<int>(Kind::SlowBend)];
        const float below = sample.limit - kKmhPerMs * sample.speed;
        if (below >= 15) stretch.slow15 += dt;
        if (below >= 8) stretch.slow8 += dt;
    }
    if (!limited || sample.speed <= 1 || (!bend && sample.reason != Reason::Limit)) return;
    limitTime_ += dt;
    if (bend) bendDeficit_ += std::max(1 - sample.speed / limit, 0.f) * dt;
}

// In whole steps of the country's unit, as limits are.
float ApAnalyzer::fittingLimit(float kmh) const {
    const float step = country_.mph ? 5 : 10;
    return speedFromShown(std::max(std::floor(shown(kmh) / step + 0.01f) * step, step), country_);
}

float ApAnalyzer::meanSideways() const {
    float sum = 0;
    for (const Moment& moment : recent_) sum += moment.sideAccel;
    return sum / float(recent_.size());
}

void ApAnalyzer::findImpact(const ApSample& sample) {
    constexpr float kWithin = 0.3f, kApart = 2;  // s
    constexpr float kSlowest = 3, kLost = 4;     // m/s
    float before = 0;
    for (const Moment& moment : recent_) {
        if (moment.time < sample.time - kWithin) continue;
        if (moment.braking) return;
        before = std::max(before, moment.speed);
    }
    if (sample.time <= nextImpact_ || before <= kSlowest || before - sample.speed <= kLost) return;
    nextImpact_ = sample.time + kApart;
    const std::string where = sample.road ? " on road " + std::to_string(sample.road) : "";
    findings_.push_back({Kind::Impact, true, sample.time, sample.time, sample.pos, sample.road, sample.s, sample.limit,
                         kKmhPerMs * before, 0,
                         formatted("Hit something at %.0f %s (down to %.0f within 0.3 s, no brake)%s.", shown(kKmhPerMs * before),
                                   speedUnit(country_), shown(kKmhPerMs * sample.speed), where.c_str())});
}

// Adds what a stretch is worth saying, if anything.
void ApAnalyzer::close(Kind kind, const Stretch& stretch, std::vector<ApFinding>& findings) const {
    const ApSample& worst = stretch.worstSample;
    ApFinding finding{kind, true, stretch.start, stretch.last, worst.pos, worst.road, worst.s, worst.limit, stretch.worst, 0, {}};
    Verdict verdict = Verdict::Nothing;
    switch (kind) {
        case Kind::SlowBend:
            verdict = judgeBend(stretch, finding);
            break;
        case Kind::SidewaysPull:
            verdict = judgePull(stretch, finding);
            break;
        case Kind::OverLine:
            verdict = judgeLine(stretch, finding);
            break;
        default:
            if (stretch.lasted() >= 0.3f) verdict = Verdict::Warning;
            finding.text = formatted("Left the road at %.0f %s (%.1f s off it).", shown(kKmhPerMs * worst.speed),
                                     speedUnit(country_), stretch.lasted());
    }
    if (verdict == Verdict::Nothing) return;
    finding.warning = verdict == Verdict::Warning;
    findings.push_back(std::move(finding));
}

ApAnalyzer::Verdict ApAnalyzer::judgeBend(const Stretch& stretch, ApFinding& finding) const {
    const float comfortable = finding.limit - stretch.worst;
    finding.value = comfortable;
    finding.suggestion = fittingLimit(comfortable);
    if (stretch.worst >= 15 && stretch.slow15 >= 1.5f) {
        finding.text = placeOf(finding) + formatted(
                                              "a bend comfortable at about %.0f %s under a %.0f limit (%.1f s well below it). "
                                              "A limit of %.0f (or an advisory speed) would fit it.",
                                              shown(comfortable), speedUnit(country_), shown(finding.limit), stretch.slow15,
                                              shown(finding.suggestion));
        return Verdict::Warning;
    }
    if (stretch.worst < 8 || stretch.slow8 < 1) return Verdict::Nothing;
    finding.text = placeOf(finding) + formatted("slows to about %.0f %s for a bend under a %.0f limit (%.1f s).",
                                                shown(comfortable), speedUnit(country_), shown(finding.limit), stretch.slow8);
    return Verdict::Note;
}

ApAnalyzer::Verdict ApAnalyzer::judgePull(const Stretch& stretch, ApFinding& finding) const {
    const bool hard = stretch.worst >= kUnsettling || (stretch.worst >= 3.5f && stretch.lasted() >= 2);
    const float speed = kKmhPerMs * stretch.worstSample.speed;
    finding.suggestion = fittingLimit(std::sqrt(kComfortable / stretch.worst) * speed);
    const char* noRoad = stretch.worstSample.inJunction ? "In a junction: " : "Beside the road: ";
    finding.text =
        (finding.road ? placeOf(finding) : noRoad) +
        formatted("the bend at %.0f %s takes %.1f m/s^2 sideways (comfortable up to %.0f%s). About %.0f %s would be comfortable.",
                  shown(speed), speedUnit(country_), stretch.worst, kComfortable,
                  hard ? "; above 4.5 drivers lose confidence" : "", shown(finding.suggestion), speedUnit(country_));
    if (hard) return Verdict::Warning;
    return mode == AutopilotMode::AtLimit && stretch.lasted() >= 0.8f ? Verdict::Note : Verdict::Nothing;
}

ApAnalyzer::Verdict ApAnalyzer::judgeLine(const Stretch& stretch, ApFinding& finding) const {
    finding.text =
        placeOf(finding) + formatted("a wheel %.2f m over the lane's line for %.1f s at %.0f %s.", stretch.worst,
                                     stretch.lasted(), shown(kKmhPerMs * stretch.worstSample.speed), speedUnit(country_));
    if (stretch.lasted() >= 0.5f || stretch.worst >= 0.4f) return Verdict::Warning;
    return stretch.lasted() >= 0.2f ? Verdict::Note : Verdict::Nothing;
}

ApReport ApAnalyzer::report() const {
    constexpr float kNoTime = 1e-3f, kNoWay = 1e-3f;
    ApReport report;
    report.mode = mode;
    report.findings = findings_;
    for (int kind = 0; kind < static_cast<int>(std::size(stretches_)); ++kind)
        if (stretches_[kind].open) close(static_cast<Kind>(kind), stretches_[kind], report.findings);
    std::ranges::stable_sort(report.findings, {}, &ApFinding::start);
    report.time = last_.time;
    report.distance = last_.distance;
    const std::string slippery = last_.grip < 1 ? formatted(" The road was slippery, with %.2f x dry grip.", last_.grip) : "";

    if (mode == AutopilotMode::AtLimit) {
        if (report.distance > kNoWay) report.score = std::clamp(100 * cleanDistance_ / report.distance, 0.f, 100.f);
        report.summary =
            formatted("%.0f %% of the way driven at the limits within %.0f m/s^2 sideways, in the lane and on the road.",
                      report.score, kComfortable) +
            slippery;
        return report;
    }
    const float lost = limitTime_ > kNoTime ? bendDeficit_ / limitTime_ : 0;
    report.scored = limitTime_ >= kNoTime;
    report.score = std::clamp(100 * (1 - lost), 0.f, 100.f);
    if (!report.scored) {
        report.summary = "No stretch with a speed limit set was driven.";
    } else if (lost < 0.005f) {
        report.summary = "The limits can be driven everywhere: no bend asked for less.";
    } else {
        report.summary = formatted("Bends hold it %.1f %% below the limits on average, where they apply.", 100 * lost);
    }
    report.summary += slippery;
    return report;
}
