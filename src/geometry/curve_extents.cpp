#include "geometry/curve_extents.h"

void addCurveExtents(const Curve& curve, std::vector<Extent>& places) {
    constexpr float kPiece = 50, kFarthest = 1e5f;  // m; a damaged map has roads of any length
    float from = -kPiece;
    for (size_t i = 0; i < curve.samples.size(); ++i) {
        const CurveSample& sample = curve.samples[i];
        const glm::vec2 at = inPlan(sample.pos);
        if (i > 0) places.back() = {glm::min(places.back().min, at), glm::max(places.back().max, at)};
        if (sample.s < from + kPiece || sample.s > kFarthest) continue;
        places.push_back({at, at});
        from = sample.s;
    }
}
