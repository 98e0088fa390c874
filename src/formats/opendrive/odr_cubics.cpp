#include "formats/opendrive/odr_cubics.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace odr {
namespace {

// Length of the cubic per step of its parameter.
double speedAt(const Geom& geom, double p) {
    const double u = geom.bU + p * (2 * geom.cU + p * 3 * geom.dU), v = geom.bV + p * (2 * geom.cV + p * 3 * geom.dV);
    return std::sqrt(u * u + v * v);
}

}  // namespace

Pose reversed(const Pose& pose) { return {pose.x, pose.y, pose.z, pose.hdg + std::numbers::pi, -pose.slope, -pose.roll}; }

Pose shifted(const Pose& pose, double t) {
    Pose moved = pose;
    const double level = t * std::cos(pose.roll);
    moved.x -= std::sin(pose.hdg) * level;
    moved.y += std::cos(pose.hdg) * level;
    moved.z += t * std::sin(pose.roll);
    return moved;
}

Geom hermite(const Pose& a, const Pose& b, double tangent) {
    const double c = std::cos(a.hdg), s = std::sin(a.hdg);
    const double turn = b.hdg - a.hdg;
    const double chordU = (b.x - a.x) * c + (b.y - a.y) * s, chordV = (b.y - a.y) * c - (b.x - a.x) * s;
    const double endU = tangent * std::cos(turn), endV = tangent * std::sin(turn);
    Geom geom;
    geom.x = a.x;
    geom.y = a.y;
    geom.hdg = a.hdg;
    geom.bU = tangent;
    geom.cU = 3 * chordU - 2 * tangent - endU;
    geom.dU = -2 * chordU + tangent + endU;
    geom.cV = 3 * chordV - endV;
    geom.dV = -2 * chordV + endV;
    return geom;
}

glm::dvec2 pointAt(const Geom& geom, double p) {
    if (geom.arc) {
        const double hdg = geom.hdg + p * geom.length * geom.curvature;
        return {geom.x + (std::sin(hdg) - std::sin(geom.hdg)) / geom.curvature,
                geom.y - (std::cos(hdg) - std::cos(geom.hdg)) / geom.curvature};
    }
    const double u = p * (geom.bU + p * (geom.cU + p * geom.dU)), v = p * (geom.bV + p * (geom.cV + p * geom.dV));
    const double c = std::cos(geom.hdg), s = std::sin(geom.hdg);
    return {geom.x + c * u - s * v, geom.y + s * u + c * v};
}

double curvatureAt(const Geom& geom, double p) {
    const double u = geom.bU + p * (2 * geom.cU + p * 3 * geom.dU), v = geom.bV + p * (2 * geom.cV + p * 3 * geom.dV);
    const double du = 2 * geom.cU + 6 * p * geom.dU, dv = 2 * geom.cV + 6 * p * geom.dV;
    return (u * dv - v * du) / std::max(std::pow(u * u + v * v, 1.5), 1e-9);
}

double lengthOf(const Geom& geom) {
    constexpr int kSteps = 64;
    double sum = speedAt(geom, 0) + speedAt(geom, 1);
    for (int i = 1; i < kSteps; ++i) sum += (i % 2 ? 4 : 2) * speedAt(geom, double(i) / kSteps);
    return sum / (3 * kSteps);
}

Poly blendPoly(double s, double length, const Blend& v) {
    if (length <= 1e-6) return {s, v.from, v.fromSlope};
    const double mean = (v.to - v.from) / length;
    return {s, v.from, v.fromSlope, (3 * mean - 2 * v.fromSlope - v.toSlope) / length,
            (v.fromSlope + v.toSlope - 2 * mean) / (length * length)};
}

}  // namespace odr
