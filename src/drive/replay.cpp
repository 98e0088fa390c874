#include "drive/replay.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr float kAround = 2;  // s before and after a finding that belong to it

float timeFrom(const ApFinding& finding, float time) {
    return std::max({0.f, finding.start - kAround - time, time - finding.end - kAround});
}

float highlightSpeed(const std::vector<ApFinding>& findings, float time) {
    constexpr float kSlow = 0.25f, kFast = 4, kChange = 3;  // s over which it changes
    float away = kChange;
    for (const ApFinding& finding : findings) away = std::min(away, timeFrom(finding, time));
    const float u = away / kChange;
    return kSlow + (kFast - kSlow) * u * u * (3 - 2 * u);
}

}  // namespace

const AutopilotFrame& Replay::advance(float seconds) {
    constexpr float kLongestFrame = 0.1f;  // s
    speed = paused ? 0 : realTime ? 1 : highlightSpeed(run->report.findings, time);
    time = std::min(time + std::min(seconds, kLongestFrame) * speed, length());
    return *run->at(time);
}

void Replay::jump(int direction) {
    constexpr float kBefore = 3, kHere = 0.5f;  // s
    float target = direction > 0 ? length() : 0;
    for (const ApFinding& finding : run->report.findings) {
        const float at = std::max(finding.start - kBefore, 0.f);
        if (direction > 0 && at > time + kHere) target = std::min(target, at);
        if (direction < 0 && at < time - kHere) target = std::max(target, at);
    }
    time = target;
}

const ApFinding* Replay::finding() const {
    const ApFinding* shown = nullptr;
    for (const ApFinding& finding : run->report.findings)
        if (timeFrom(finding, time) <= 0) shown = &finding;
    return shown;
}
