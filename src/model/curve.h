#pragma once
// A road's centreline, sampled where it bends: where is the road at station s, and which station is nearest to a point?

#include <glm/vec3.hpp>
#include <vector>

struct CurveSample {
    glm::vec3 pos{0};
    glm::vec3 dir{1, 0, 0};   // unit tangent, with the grade
    glm::vec3 side{0, 0, 1};  // unit vector to the right of travel, tilted by the roll
    float s = 0;              // station, m
    float roll = 0;           // rad, positive raises the right-hand side
};

struct Curve {
    std::vector<CurveSample> samples;  // by ascending station, the first at 0
    float length = 0;

    CurveSample at(float s) const;                            // goes on straight past the ends
    glm::vec3 pointAt(float s, float t, float height) const;  // `t` to the right of the line, `height` above it
    // The station nearest to a point in plan. `dist` gets the distance, `lateral` how far right of the line the point lies.
    float closest(const glm::vec3& p, float* dist = nullptr, float* lateral = nullptr) const;
    // The stations of points that the curve passes in this order, also where it crosses itself or spirals.
    std::vector<float> stationsOf(const std::vector<glm::vec3>& points, float past = 0) const;
    void setRoll(const std::vector<float>& rolls);
};

// The smooth line through the points. `before` and `after` are points beyond the ends that shape the end tangents.
Curve buildCurve(const std::vector<glm::vec3>& points, const glm::vec3* before, const glm::vec3* after);

// The point between p1 (t = 0) and p2 (t = 1) on the smooth line through all four.
glm::vec3 catmullRom(const glm::vec3& p0, const glm::vec3& p1, const glm::vec3& p2, const glm::vec3& p3, float t);

// Right of travel along `dir`, level for a roll of 0.
glm::vec3 sideVector(const glm::vec3& dir, float roll);
