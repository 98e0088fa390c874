// Markings that change along the road: a solid line before a junction, no overtaking over a crest.
#include <algorithm>
#include <cmath>
#include <utility>

#include "model/profile.h"

namespace {

constexpr float kShortestSpan = 0.05f;   // m, shorter strokes are slips of the hand
constexpr float kShortestRun = 0.0001f;  // m, shorter runs come from rounding

// Adds a span behind the others, or lengthens the last one where it looks alike and touches it. Leaves out slivers.
void append(std::vector<MarkSpan>& spans, const MarkSpan& span, float shortest) {
    constexpr float kTouching = 0.001f;  // m
    if (span.to - span.from < shortest) return;
    if (!spans.empty() && spans.back().marking == span.marking && span.from - spans.back().to < kTouching)
        spans.back().to = std::max(spans.back().to, span.to);
    else
        spans.push_back(span);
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
            append(runs, {covered, start, own}, kShortestRun);
            append(runs, {start, end, span.marking}, kShortestRun);
            covered = end;
        }
    }
    append(runs, {covered, s1, own}, kShortestRun);
    return runs;
}

bool Profile::hasLine(int boundary, float s) const {
    if (!shaped()) return true;
    const auto driven = [&](int lane) { return lane >= 0 && lane < laneCount(*this) && laneInfo(lanes[lane].type).traffic; };
    if (!driven(boundary - 1) || !driven(boundary)) return true;
    const bool oneWay = lanes[boundary - 1].dir == lanes[boundary].dir;
    const auto closed = [&](int lane, int step) {
        const int dir = lanes[lane].dir;
        while (driven(lane) && !laneOpen(laneWidthAt(lane, s))) {
            lane += step;
            if (oneWay && driven(lane) && lanes[lane].dir != dir) return true;
        }
        return !driven(lane);
    };
    return !closed(boundary - 1, -1) && !closed(boundary, 1);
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
    spans[boundary].clear();
    for (const MarkSpan& span : painted) append(spans[boundary], span, kShortestSpan);
    if (!spanned()) spans.clear();
}
