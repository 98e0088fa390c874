#include "geometry/plan_distance.h"

#include <algorithm>

#include "model/plane.h"

PlanDistance::PlanDistance(const Curve& curve) {
    if (curve.samples.size() < 2) return;
    marks_.resize(1);
    for (size_t i = 1; i < curve.samples.size(); ++i) {
        const CurveSample &from = curve.samples[i - 1], &to = curve.samples[i];
        marks_.push_back({to.s, marks_.back().along + glm::distance(inPlan(from.pos), inPlan(to.pos))});
    }
}

namespace {

// Goes on evenly past the ends.
template <class Mark>
float translated(const std::vector<Mark>& marks, float value, float Mark::*from, float Mark::*to) {
    const auto next =
        std::upper_bound(marks.begin() + 1, marks.end() - 1, value, [&](float at, const Mark& mark) { return at < mark.*from; });
    const Mark &a = next[-1], &b = *next;
    const float step = b.*from - a.*from;
    return a.*to + (step > 1e-6f ? (value - a.*from) / step * (b.*to - a.*to) : 0);
}

}  // namespace

float PlanDistance::at(float s) const { return translated(marks_, s, &Mark::s, &Mark::along); }
float PlanDistance::station(float along) const { return translated(marks_, along, &Mark::along, &Mark::s); }
