#pragma once
// Shapes as seen from above, where a point is (x, z): what sculpting, water and paint on a road ask of an outline or a line.

#include <algorithm>
#include <cmath>
#include <glm/common.hpp>
#include <glm/geometric.hpp>
#include <glm/vec2.hpp>
#include <glm/vec3.hpp>
#include <optional>
#include <vector>

struct Extent {
    glm::vec2 min{1e30f}, max{-1e30f};
};

inline glm::vec2 inPlan(const glm::vec3& p) { return {p.x, p.z}; }
inline glm::vec2 inPlan(const glm::vec2& p) { return p; }

template <class Point>
Extent extentOf(const std::vector<Point>& points) {
    Extent extent;
    for (const Point& p : points) extent = {glm::min(extent.min, inPlan(p)), glm::max(extent.max, inPlan(p))};
    return extent;
}

// Twice the area between two directions: positive where `b` points to the right of `a`, 0 where they lie on one line.
inline float cross(const glm::vec2& a, const glm::vec2& b) { return a.x * b.y - a.y * b.x; }

// The angle from one direction to another, in rad, positive to the right.
inline float turnAngle(const glm::vec2& from, const glm::vec2& to) { return std::atan2(cross(from, to), glm::dot(from, to)); }

// Where two lines meet: how far along `a` and along `b`, as multiples of them. `apart` leads from the start of `a` to that of
// `b`. Parallel lines never meet. From when on they count as parallel is for the caller to say, by their cross product.
inline glm::vec2 whereLinesMeet(const glm::vec2& a, const glm::vec2& b, const glm::vec2& apart) {
    return glm::vec2(cross(b, apart), cross(a, apart)) / cross(b, a);
}

// The same of two segments, which have this length and direction. Nothing where they pass each other, or span less than
// `parallel`.
inline std::optional<glm::vec2> whereSegmentsCross(const glm::vec2& a, const glm::vec2& b, const glm::vec2& apart,
                                                   float parallel) {
    const float area = std::abs(cross(a, b));
    if (area == 0 || area < parallel) return {};
    const glm::vec2 at = whereLinesMeet(a, b, apart);
    if (!(at.x >= 0 && at.x <= 1 && at.y >= 0 && at.y <= 1)) return {};
    return at;
}

// The point of a segment that is nearest to `p`: `t` runs from 0 at `a` to 1 at `b`.
struct SegmentPoint {
    float t, distance;
};

inline SegmentPoint nearestOnSegment(const glm::vec2& a, const glm::vec2& b, const glm::vec2& p) {
    const glm::vec2 along = b - a, to = p - a;
    const float length2 = glm::dot(along, along);
    const float t = length2 > 1e-9f ? std::clamp(glm::dot(to, along) / length2, 0.f, 1.f) : 0;
    return {t, glm::length(to - t * along)};
}

// Whether a closed outline holds a point: then a ray from it to one side crosses the outline an odd number of times.
template <class Point>
bool insideOutline(const std::vector<Point>& outline, const glm::vec2& p) {
    if (outline.size() < 3) return false;
    bool inside = false;
    glm::vec2 a = inPlan(outline.back());
    for (const Point& corner : outline) {
        const glm::vec2 b = inPlan(corner);
        if ((b.y > p.y) != (a.y > p.y) && p.x < b.x + (p.y - b.y) * (a.x - b.x) / (a.y - b.y)) inside = !inside;
        a = b;
    }
    return inside;
}

// Of a line through these points, in space.
inline float lengthOf(const std::vector<glm::vec3>& points) {
    float length = 0;
    for (size_t i = 1; i < points.size(); ++i) length += glm::distance(points[i - 1], points[i]);
    return length;
}
