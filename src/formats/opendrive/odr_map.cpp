/*
 * Works out positions, headings and lane borders on an OpenDRIVE road from its `s`. OdrRoad::line
 * picks the geometry piece that holds at `s`, follows it in the piece's own frame, by curvature or
 * by cubics, and then turns and shifts the result into the file's coordinates. OdrRoad::point adds
 * the banking to that, while the borders come from the lane offset and the summed lane widths. The
 * lookups by `s` share one search, which needs lists sorted by their start.
 */
#include "formats/opendrive/odr_map.h"

#include <algorithm>
#include <cmath>
#include <glm/vec2.hpp>

namespace {

// The integral of f over [0, length] by five-point Gauss quadrature on so many pieces.
template <class Value, class Function>
Value integral(double length, int pieces, const Function& f) {
    constexpr double kAt[] = {0, 0.5384693101056831, -0.5384693101056831, 0.9061798459386640, -0.9061798459386640};
    constexpr double kWeight[] = {0.5688888888888889, 0.4786286704993665, 0.4786286704993665, 0.2369268850561891,
                                  0.2369268850561891};
    // The nodes lie within -1 and 1 around a piece's middle. For 10 m in two pieces `half` is 2.5,
    // with the middles at 2.5 and 7.5.
    const double half = length / pieces / 2;
    Value sum{};
    for (int i = 0; i < pieces; ++i)
        for (int k = 0; k < 5; ++k) sum += f((2 * i + 1 + kAt[k]) * half) * kWeight[k];
    return sum * half;
}

double cubic(const double (&c)[4], double p) { return c[0] + p * (c[1] + p * (c[2] + p * c[3])); }
double cubicSlope(const double (&c)[4], double p) { return c[1] + p * (2 * c[2] + p * 3 * c[3]); }

// How far the piece has come, seen from its start: u ahead, v to the left, and by how much it has turned.
struct Progress {
    double u, v, turn;
};

// Lines, arcs and spirals alike: curvature changes evenly over the piece, heading is its integral,
// and the way is the integral of the heading's cosine and sine.
Progress along(const OdrGeometry& g, double ds) {
    constexpr double kSmoothTurn = 0.5;  // rad, that one piece of the integral bears
    constexpr double kMostPieces = 64;   // damaged curvatures must not take forever
    const double change = g.length > 0 ? (g.curvatureEnd - g.curvature) / g.length : 0;
    // An upper bound for the turning, which sets the number of pieces: curvature 0.1 over 20 m
    // gives 2 rad and so four pieces.
    const double turns = std::max(std::abs(g.curvature), std::abs(g.curvatureEnd)) * ds;
    const auto heading = [&](double at) { return at * (g.curvature + at * change / 2); };
    // In this order, so that no number becomes the most.
    const int pieces = int(std::max(1.0, std::min(kMostPieces, std::ceil(turns / kSmoothTurn))));
    const glm::dvec2 way =
        integral<glm::dvec2>(ds, pieces, [&](double at) { return glm::dvec2(std::cos(heading(at)), std::sin(heading(at))); });
    return {way.x, way.y, heading(ds)};
}

double cubicLength(const OdrGeometry& g, double p) {
    constexpr int kPieces = 4;
    return integral<double>(p, kPieces, [&](double at) { return std::hypot(cubicSlope(g.u, at), cubicSlope(g.v, at)); });
}

// The parameter after so many metres.
double parameterAt(const OdrGeometry& g, double ds) {
    constexpr int kRounds = 4;  // of Newton's method, which starts close
    // Here the parameter already counts metres along the line, so there is nothing to solve.
    const bool byLength = g.kind == OdrGeometry::Kind::ParamPoly3 && !g.normalized;
    if (byLength || !(g.length > 0)) return ds;
    // A normalized cubic may be longer or shorter than the stated length, so the target is the
    // same share of its real length. That way `ds` equal to the length ends at parameter 1.
    const double end = g.normalized ? 1 : g.length, target = g.normalized ? ds / g.length * cubicLength(g, end) : ds;
    double p = ds / g.length * end;
    for (int i = 0; i < kRounds; ++i) {
        const double speed = std::hypot(cubicSlope(g.u, p), cubicSlope(g.v, p));
        // Dividing by a vanishing speed would throw the parameter far off, so the last estimate
        // stands.
        if (!(speed > 1e-9)) break;
        p = std::clamp(p - (cubicLength(g, p) - target) / speed, 0.0, end);
    }
    return p;
}

Progress alongCubics(const OdrGeometry& g, double ds) {
    const double p = parameterAt(g, ds);
    return {cubic(g.u, p), cubic(g.v, p), std::atan2(cubicSlope(g.v, p), cubicSlope(g.u, p))};
}

// The last of a sorted list that begins at or before `s`; the first one when none does.
template <class Item>
const Item& itemAt(const std::vector<Item>& items, double s) {
    // The list must not be empty. Of several items with the same start the last one wins: with
    // starts 0, 10, 10, an `s` of 10 gives the third.
    const auto next = std::upper_bound(items.begin(), items.end(), s, [](double at, const Item& item) { return at < item.s; });
    return next == items.begin() ? items.front() : next[-1];
}

}  // namespace

double valueAt(const OdrPoly& poly, double s, double* slope) {
    const double ds = s - poly.s;
    if (slope) *slope = poly.b + ds * (2 * poly.c + ds * 3 * poly.d);
    return poly.a + ds * (poly.b + ds * (poly.c + ds * poly.d));
}

double valueAt(const std::vector<OdrPoly>& polys, double s, double* slope) {
    if (!polys.empty()) return valueAt(itemAt(polys, s), s, slope);
    if (slope) *slope = 0;
    return 0;
}

OdrPoly countedFrom(const std::vector<OdrPoly>& polys, double s) {
    if (polys.empty()) return {.s = s};
    const OdrPoly& poly = itemAt(polys, s);
    // The same cubic, expanded around the new start. With only d = 1 from 0, moving to 2 gives a =
    // 8, b = 12, c = 6, d = 1.
    OdrPoly moved{.s = s, .c = poly.c + 3 * poly.d * (s - poly.s), .d = poly.d};
    moved.a = valueAt(poly, s, &moved.b);
    return moved;
}

const OdrLane* OdrLaneSection::lane(int id) const {
    const auto found = std::find_if(lanes.begin(), lanes.end(), [&](const OdrLane& lane) { return lane.id == id; });
    return found == lanes.end() ? nullptr : &*found;
}

OdrPose OdrRoad::line(double s) const {
    if (geometry.empty()) return {};
    const OdrGeometry& g = itemAt(geometry, s);
    // Beyond either end of the piece the place in plan stays at that end; the elevation is still
    // read at the unclamped `s`.
    const double ds = std::clamp(s - g.s, 0.0, std::max(g.length, 0.0));
    const bool cubics = g.kind == OdrGeometry::Kind::ParamPoly3 || g.kind == OdrGeometry::Kind::Poly3;
    const Progress way = cubics ? alongCubics(g, ds) : along(g, ds);
    const double c = std::cos(g.hdg), d = std::sin(g.hdg);
    return {g.x + c * way.u - d * way.v, g.y + d * way.u + c * way.v, valueAt(elevation, s), g.hdg + way.turn};
}

glm::dvec3 OdrRoad::point(double s, double t, double h) const {
    const OdrPose pose = line(s);
    // `level` is what remains of `t` and `h` sideways once the surface is banked. A positive roll
    // lifts the left side: 0.1 rad raises t = 2 by about 0.2 m.
    const double roll = valueAt(superelevation, s), level = t * std::cos(roll) - h * std::sin(roll);
    return {pose.x - std::sin(pose.hdg) * level, pose.y + std::cos(pose.hdg) * level,
            pose.z + t * std::sin(roll) + h * std::cos(roll)};
}

const OdrLaneSection* OdrRoad::section(double s) const { return sections.empty() ? nullptr : &itemAt(sections, s); }

double OdrRoad::border(const OdrLaneSection& section, int id, double s) const {
    double width = 0;
    // Sums the lanes from the centre to `id` on its side, whatever their order, counting negative
    // widths as 0. With offset 0.5 and widths 3.5 and 3, lane -2 ends at -6. For id 0 only the
    // offset remains.
    for (const OdrLane& lane : section.lanes)
        if (lane.id != 0 && (lane.id > 0) == (id > 0) && std::abs(lane.id) <= std::abs(id))
            width += std::max(valueAt(lane.widths, s), 0.0);
    return valueAt(laneOffset, s) + (id > 0 ? width : -width);
}

double OdrRoad::laneMiddle(const OdrLaneSection& section, int id, double s) const {
    return (border(section, id, s) + border(section, id > 0 ? id - 1 : id + 1, s)) / 2;
}

const OdrRoad* OdrMap::road(const std::string& id) const {
    const auto found = roads.find(id);
    return found == roads.end() ? nullptr : &found->second;
}
