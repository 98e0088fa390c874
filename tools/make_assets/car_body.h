#pragma once
// Car bodies from a few measures: a hull with wheel arches, a cabin of glass, lights and wheels. They face +z, +x is their left.

#include <vector>

#include "solid.h"

struct Wheel {
    float radius, width;
};

// The hull at one place along the car.
struct Station {
    float z, half, deck;  // m; `deck` is the height of bonnet, waist or boot
};

struct Cabin {
    float front, frontTop, pillar, backTop,
        back;           // z of the foot and head of the windscreen, the B-pillar, the roof's end, the rear window
    float waist, roof;  // m above ground
};

struct CarForm {
    std::vector<Station> hull;  // from the tail to the nose
    Cabin cabin;
    float frontAxle, rearAxle;
    Wheel wheel;
    float track;  // m, from the middle of the left wheel to that of the right one
    Paint paint;
    bool rearWindows = true;  // vans have sheet metal behind the front doors
    Paint roof;
};

Solid carBody(const CarForm& form);
Solid carWheels(const CarForm& form);

// Stands at the origin of its axle, its outer side towards +x.
Solid carWheel(const Wheel& wheel, int sides);

namespace paints {
inline const Paint glass = {"glass", {0.022f, 0.034f, 0.045f}};
inline const Paint rubber = {"rubber", {0.016f, 0.016f, 0.018f}};
inline const Paint underside = {"underside", {0.02f, 0.021f, 0.023f}};
inline const Paint rim = {"rim", {0.38f, 0.39f, 0.41f}};
inline const Paint trim = {"trim", {0.035f, 0.036f, 0.04f}};
inline const Paint headlight = {"headlight", {0.72f, 0.74f, 0.76f}, 6};
inline const Paint taillight = {"taillight", {0.42f, 0.014f, 0.012f}, 9};
inline const Paint plate = {"plate", {0.62f, 0.62f, 0.6f}};
inline const Paint white = {"white", {0.62f, 0.63f, 0.63f}};
}  // namespace paints
