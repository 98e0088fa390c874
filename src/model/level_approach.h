#pragma once
// How a road runs into a junction: nearly level for a distance, then back to its own grade. `Network::roadCurve` levels
// a road's last metres so. Who makes control points from such a surface asks here first, or they are levelled twice.

#include "model/curve.h"
#include "model/network.h"

inline constexpr float kApproachGrade = 0.025f;  // steepest grade of a road inside a junction

struct LevelApproach {
    bool level = false;  // whether the road's own heights change
    float distance = 0, blend = 0;
    float ring = 0;               // m from the node that a roundabout is quite level
    float height = 0, grade = 0;  // of the junction's surface beyond that

    float reach() const { return distance + blend; }
    // m along the road from the node, and the road's own height there.
    float heightAt(float x, float own) const;
};

// `plain` is the smooth line through the road's points.
LevelApproach levelApproachOf(const Network& map, const Road& road, const Curve& plain, bool endB);
