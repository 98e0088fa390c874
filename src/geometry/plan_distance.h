#pragma once
// Stations of a road against the way in plan, which stays the same on every hill.

#include <vector>

#include "model/curve.h"

class PlanDistance {
public:
    PlanDistance() = default;
    explicit PlanDistance(const Curve& curve);

    float length() const { return marks_.back().along; }
    float at(float s) const;           // m in plan from the road's start to a station...
    float station(float along) const;  // ...and back

private:
    struct Mark {
        float s, along;
    };
    std::vector<Mark> marks_{{0, 0}, {1, 1}};  // in order, at least two
};
