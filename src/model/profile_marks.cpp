// Markings that change along the road: a solid line before a junction, no overtaking over a crest.
#include <algorithm>
#include <cmath>
#include <utility>

#include "model/profile.h"

namespace {

constexpr float kShortestSpan = 0.05f;  // m, shorter ones are slips of the hand

void appendRun(std::vector<MarkSpan>& runs, const MarkSpan& run) {
    constexpr float kTouching = 0.0001f;  // m
    if (run.to - run.from < kTouching) return;
    if (!runs.empty() && runs.back().marking == run.marking && std::abs(runs.back().to - run.from) < kTouching)
        runs.back().to = run.to;
    else
        runs.push_back(run);
}

// Drops slivers and joins neighbours that look alike.
std::vector<MarkSpan> tidied(const std::vector<MarkSpan>& sorted) {
    constexpr float kTouching = 0.001f;  // m
    std::vector<MarkSpan> result;
    for (const MarkSpan& span : sorted) {
        if (span.to - span.from < kShortestSpan) continue;
        if (!result.empty() && result.back().marking == span.marking && span.from - result.back().to < kTouching)
            result.back().to = std::max(result.back().to, span.to);
        else
            result.push_back(span);
    }
    return result;
}

}  // namespace

bool Profile::spanned() const {
    return std::any_of(spans.begin(), spans.end(), [](const auto& list) { return !list.empty(); });
}

void Profile::clearSpans() { spans.clear(); }

std::vector<MarkSpan> Profile::markRuns(int boundary, float s0, float s1) const {
    std::vector<MarkSpan> runs;
    if (boundary < 0 || boundary >= static_cast<int>(marks.size()) || !(s0 < s1)) return runs;
    const Marking own = marks[boundary];
    float covered = s0;
    if (boundary < static_cast<int>(spans.size())) {
        for (const MarkSpan& span : spans[boundary]) {
            if (span.to <= covered || span.from >= s1) continue;
            const float start = std::max(span.from, covered);
            const float end = std::min(span.to, s1);
            appendRun(runs, {covered, start, own});
            appendRun(runs, {start, end, span.marking});
            covered = end;
        }
    }
    appendRun(runs, {covered, s1, own});
    return runs;
}

void Profile::paintMark(int boundary, float s0, float s1, Marking marking) {
    if (boundary < 0 || boundary >= static_cast<int>(marks.size())) return;
    const auto [from, to] = std::minmax(s0, s1);
    if (!(to - from >= kShortestSpan)) return;
    spans.resize(lanes.size() + 1);
    if (boundary >= static_cast<int>(spans.size())) return;

    std::vector<MarkSpan> painted;
    for (const MarkSpan& span : spans[boundary]) {
        if (from > span.from) painted.push_back({span.from, std::min(from, span.to), span.marking});
        if (span.to > to) painted.push_back({std::max(to, span.from), span.to, span.marking});
    }
    // Painting the boundary's own marking takes away what was painted there.
    if (marking != marks[boundary]) painted.push_back({from, to, marking});
    std::sort(painted.begin(), painted.end(), [](const MarkSpan& a, const MarkSpan& b) { return a.from < b.from; });
    spans[boundary] = tidied(painted);
    if (!spanned()) spans.clear();
}
