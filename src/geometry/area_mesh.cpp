// Raised islands and painted areas: outlines drawn on a road, in road coordinates.

#include <algorithm>
#include <cmath>
#include <glm/geometric.hpp>
#include <vector>

#include "geometry/paint_quad.h"
#include "geometry/road_mesh.h"
#include "geometry/stations.h"
#include "model/plane.h"

namespace {

using Outline = std::vector<glm::vec2>;  // (s, t), closed from the last point to the first

constexpr float kFarthestPoint = 1000;  // m off the road

// A damaged outline would be hatched for ever.
bool buildable(const Area& area, const Curve& curve) {
    return area.pts.size() >= 3 && std::all_of(area.pts.begin(), area.pts.end(), [&](const glm::vec2& p) {
               return p.x >= -kFarthestPoint && p.x <= curve.length + kFarthestPoint && std::abs(p.y) <= kFarthestPoint;
           });
}

template <class Visit>
void forEachEdge(const Outline& outline, const Visit& visit) {
    for (size_t i = 0, last = outline.size() - 1; i < outline.size(); last = i++) visit(outline[last], outline[i]);
}

struct Range {
    float lo, hi;
};

template <class Measure>
Range rangeOf(const Outline& outline, const Measure& measure) {
    Range range{measure(outline.front()), measure(outline.front())};
    for (const glm::vec2& p : outline) range = {std::min(range.lo, measure(p)), std::max(range.hi, measure(p))};
    return range;
}

float station(const glm::vec2& p) { return p.x; }
float diagonal(const glm::vec2& p) { return p.x - p.y; }

// Where the outline crosses a station, as consecutive (enter, leave) pairs of lateral positions.
std::vector<float> areaSpans(const Outline& outline, float s) {
    std::vector<float> spans;
    forEachEdge(outline, [&](const glm::vec2& p, const glm::vec2& q) {
        if ((q.x <= s) != (p.x <= s)) spans.push_back(p.y + (s - p.x) * (q.y - p.y) / (q.x - p.x));
    });
    std::sort(spans.begin(), spans.end());
    if (spans.size() % 2) spans.pop_back();
    return spans;
}

// The same outline with no edge longer than 1 m, so that it follows the road.
Outline densify(const Outline& outline) {
    Outline dense;
    for (size_t k = 0; k < outline.size(); ++k) {
        const glm::vec2 from = outline[k], step = outline[(k + 1) % outline.size()] - from;
        const int pieces = std::max(1, static_cast<int>(std::ceil(glm::length(step))));
        for (int j = 0; j < pieces; ++j) dense.push_back(from + step * (static_cast<float>(j) / static_cast<float>(pieces)));
    }
    return dense;
}

glm::vec3 onLanes(const RoadBuild& build, const glm::vec2& st, float height) {
    const CurveSample at = build.curve.at(st.x);
    return at.pos + st.y * at.side + (build.road.profile.heightAt(st.x, st.y) + height) * kUp;
}

// Every metre and every corner of the outline: between two cuts the island's sides are straight.
std::vector<float> cutStations(const Outline& outline) {
    const Range range = rangeOf(outline, station);
    std::vector<float> all = stationsEvery(1, range.lo, range.hi);
    for (const glm::vec2& p : outline) all.push_back(p.x);
    std::sort(all.begin(), all.end());

    constexpr float kThinnestSlice = 0.02f;  // m
    std::vector<float> cuts;
    for (const float s : all)
        if (cuts.empty() || s - cuts.back() >= kThinnestSlice) cuts.push_back(s);
    return cuts;
}

void buildIslandTop(RoadBuild& build, const Area& area) {
    constexpr float kOffCut = 0.005f;  // m, where the outline's corners lie on neither side
    const LaneInfo& green = laneInfo(LaneType::Median);
    const std::vector<float> cuts = cutStations(area.pts);
    for (size_t k = 1; k < cuts.size(); ++k) {
        const float sA = cuts[k - 1], sB = cuts[k];
        const std::vector<float> a = areaSpans(area.pts, sA + kOffCut), b = areaSpans(area.pts, sB - kOffCut);
        if (a.size() != b.size()) continue;
        const CurveSample middle = build.curve.at((sA + sB) / 2);
        const glm::vec3 normal = glm::normalize(glm::cross(middle.side, middle.dir));
        const auto corner = [&](float s, float t) { return onLanes(build, {s, t}, area.height); };
        for (size_t j = 0; j + 1 < a.size(); j += 2)
            addQuad(build.mesh, {corner(sA, a[j]), corner(sA, a[j + 1]), corner(sB, b[j + 1]), corner(sB, b[j])}, normal,
                    green.tint, green.surface);
    }
}

void buildIslandWalls(RoadBuild& build, const Area& area) {
    Outline outline = densify(area.pts);
    float doubleArea = 0;
    forEachEdge(outline, [&](const glm::vec2& p, const glm::vec2& q) { doubleArea += cross(p, q); });
    if (doubleArea >= 0) std::reverse(outline.begin(), outline.end());  // so that walls face outwards

    forEachEdge(outline, [&](const glm::vec2& a, const glm::vec2& b) {
        const glm::vec3 p = onLanes(build, a, 0), q = onLanes(build, b, 0);
        const glm::vec3 across(p.z - q.z, 0, q.x - p.x);
        const float length = glm::length(across);
        if (length < 1e-6f) return;
        const glm::vec3 up = area.height * kUp;
        addQuad(build.mesh, {p, q, q + up, p + up}, across / length, kCurbTint, kMaterialConcrete);
    });
}

void paintOutline(RoadBuild& build, const Area& area) {
    constexpr float kHalfLine = 0.075f;  // m
    forEachEdge(densify(area.pts), [&](const glm::vec2& a, const glm::vec2& b) {
        const float length = glm::distance(a, b);
        if (length < 1e-4f) return;
        const glm::vec2 o = kHalfLine / length * glm::vec2(a.y - b.y, b.x - a.x);
        markQuadST(build.mesh, build.curve, build.road.profile, {a - o, b - o, b + o, a + o},
                   {{{0, 0}, {length, 0}, {length, 1}, {0, 1}}});
    });
}

// The stations where the outline crosses the line s - t = c.
std::vector<float> crossings(const Outline& outline, float c) {
    std::vector<float> found;
    forEachEdge(outline, [&](const glm::vec2& p, const glm::vec2& q) {
        const float gp = diagonal(p) - c, gq = diagonal(q) - c;
        if ((gq <= 0) != (gp <= 0)) found.push_back(p.x + gp / (gp - gq) * (q.x - p.x));
    });
    std::sort(found.begin(), found.end());
    return found;
}

void hatch(RoadBuild& build, const Area& area) {
    constexpr float kSpacing = 2.5f, kStripe = 0.5f, kInset = 0.2f, kShortest = 0.2f;  // m
    constexpr float kHalf = kStripe / 2;  // centred, so that no end reaches across the outline's paint
    const Range range = rangeOf(area.pts, diagonal);
    for (const float c : stationsEvery(kSpacing, std::ceil(range.lo / kSpacing) * kSpacing, range.hi)) {
        const std::vector<float> ends = crossings(area.pts, c);
        for (size_t i = 0; i + 1 < ends.size(); i += 2) {
            const float a = ends[i] + kInset, b = ends[i + 1] - kInset;
            if (b - a < kShortest) continue;
            const float length = (b - a) * std::sqrt(2.f);
            markQuadST(build.mesh, build.curve, build.road.profile,
                       {{{a - kHalf, a - c}, {a + kHalf, a - c}, {b + kHalf, b - c}, {b - kHalf, b - c}}},
                       {{{0, 0}, {0, 1}, {length, 1}, {length, 0}}});
        }
    }
}

}  // namespace

void buildIslands(RoadBuild& build) {
    for (const Area* area : build.items.on(build.road.id).areas) {
        if (area->kind != Area::Kind::Island || !buildable(*area, build.curve)) continue;
        buildIslandTop(build, *area);
        buildIslandWalls(build, *area);
    }
}

void paintAreas(RoadBuild& build) {
    for (const Area* area : build.items.on(build.road.id).areas) {
        if (area->kind != Area::Kind::Painted || !buildable(*area, build.curve)) continue;
        const Range range = rangeOf(area->pts, station);
        MarkTag tag;
        tag.kind = static_cast<uint8_t>(MarkKind::Hatching);
        tag.s0 = range.lo;
        tag.s1 = range.hi;
        tag.width = 0.15f;
        const TagScope scope(build.mesh, tag);
        paintOutline(build, *area);
        hatch(build, *area);
    }
}
