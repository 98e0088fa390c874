/*
 * Builds the models of things that stand or lie by the road, from street lights and signals to
 * cones, a barrier and a tyre. The helpers put blocks, turned profiles, bars and lumps together,
 * and `makeRoadside` returns the finished solids with their names. Parts are simply added and run
 * into each other where they join; nothing is cut to fit. Arms and signal lamps are made at their
 * final height, so the measures of a pole and of what hangs on it must agree.
 */
#include <algorithm>
#include <cmath>
#include <glm/gtc/matrix_transform.hpp>

#include "car_body.h"
#include "models.h"

namespace {

const Paint kSteel = {"steel", {0.27f, 0.285f, 0.3f}};
const Paint kHousing = {"housing", {0.02f, 0.022f, 0.024f}};
// The 8 is its glow, which is not written to the saved material.
const Paint kLampGlass = {"lamp-glass", {0.82f, 0.78f, 0.66f}, 8};
const Paint kRedLight = {"light-red", {1, 0.035f, 0.02f}};
const Paint kYellowLight = {"light-yellow", {1, 0.52f, 0.02f}};
const Paint kGreenLight = {"light-green", {0.02f, 0.85f, 0.3f}};
const Paint kButton = {"button-yellow", {0.62f, 0.42f, 0.02f}};
const Paint kOrange = {"cone-orange", {0.66f, 0.11f, 0.012f}};
const Paint kWarningRed = {"warning-red", {0.55f, 0.025f, 0.02f}};
const Paint kFoot = {"foot", {0.045f, 0.045f, 0.048f}};
const Paint kCard = {"cardboard", {0.36f, 0.23f, 0.115f}};
const Paint kTape = {"tape", {0.5f, 0.38f, 0.22f}};

constexpr float kLightHeight = 7.4f;  // m

// The pole starts 10 cm below ground level. Its last radius, 5 cm, is also the first one of
// `curvedArm`, which carries the pole on from 5 cm below the top; change them together.
Solid lightPole() {
    return turned({{0.13f, -0.1f, kSteel}, {0.13f, 0.9f, kSteel}, {0.075f, 1, kSteel}, {0.05f, kLightHeight, kSteel}}, 6);
}

// A flat head on a straight arm towards -z.
Solid squareArm() {
    Solid arm = bar({{{0, kLightHeight - 0.12f, 0.05f}, 0.04f}, {{0, kLightHeight, -1.1f}, 0.035f}}, 4, kSteel);
    arm += block({-0.15f, kLightHeight - 0.02f, -1.9f}, {0.15f, kLightHeight + 0.07f, -1.05f}, kSteel, 0.03f);
    // The corners run along +x and then +z, which turns the pane downwards. It lies 1 cm below the
    // underside of the head (7.37 m against 7.38 m), or the steel would hide it.
    face(arm,
         {{-0.11f, kLightHeight - 0.03f, -1.85f},
          {0.11f, kLightHeight - 0.03f, -1.85f},
          {0.11f, kLightHeight - 0.03f, -1.25f},
          {-0.11f, kLightHeight - 0.03f, -1.25f}},
         kLampGlass);
    return arm;
}

// The pole itself bends over the road.
Solid curvedArm() {
    constexpr float kBend = 0.95f;
    std::vector<Joint> joints;
    for (int i = 0; i <= 4; ++i) {
        // The angle runs from 0 to 1.35 rad, about 77 degrees, round a centre 0.95 m towards -z.
        // The first joint is on the pole's axis at 7.35 m, the fifth near y = 8.28, z = -0.74.
        const float angle = 1.35f * i / 4;
        joints.push_back(
            {{0, kLightHeight - 0.05f + kBend * std::sin(angle), kBend * (std::cos(angle) - 1)}, 0.05f - 0.003f * i});
    }
    const glm::vec3 end = joints.back().at + glm::vec3(0, 0.09f, -0.45f);
    joints.push_back({end, 0.035f});
    Solid arm = bar(joints, 5, kSteel);
    Solid head = lump({0, 0.02f, -0.32f}, {0.15f, 0.075f, 0.42f}, 0, 0, 0, kSteel);
    // The facets are still flat, so one normal speaks for the whole triangle. Those that look more
    // than about 27 degrees below level become glass.
    for (Facet& facet : head.facets)
        if (facet.normals[0].y < -0.45f) facet.paint = kLampGlass;
    arm += moved(head, end);
    return arm;
}

Solid streetLight(const Solid& arm, bool bothSides) {
    Solid light = lightPole();
    light += arm;
    if (bothSides) light += turnedBy(arm, 180);
    return light;
}

// One lens with its hood, looking along -x.
Solid signalLamp(float y, const Paint& lens) {
    // `kFront` is the front of the housing block in `trafficLight`; move both together.
    constexpr float kRadius = 0.125f, kFront = -0.27f;
    constexpr int kSides = 10;
    const auto rim = [&](int i, float radius, float x) {
        const float angle = 6.2831853f * i / kSides;
        return glm::vec3(x, y + radius * std::cos(angle), radius * std::sin(angle));
    };
    Solid solid;
    Ring disc;
    for (int i = 0; i < kSides; ++i) disc.push_back(rim(i, kRadius, kFront - 0.01f));
    // Counted upwards the rim faces +x. Reversed, the lens looks out along -x.
    std::reverse(disc.begin(), disc.end());
    face(solid, disc, lens);
    // The hood covers the upper part and grows towards the top.
    for (int i = -3; i < 3; ++i) {
        // The hood is 15 cm deep at the top (k = 0) and 0.15 * (1 - 0.54) = 6.9 cm at its ends (k
        // = -3 and 3), 108 degrees from the top.
        const auto reach = [&](int k) { return kFront - 0.15f * (1 - 0.06f * k * k); };
        const float outer = kRadius + 0.015f;
        face(solid, {rim(i, outer, kFront), rim(i + 1, outer, kFront), rim(i + 1, outer, reach(i + 1)), rim(i, outer, reach(i))},
             kHousing);
    }
    return solid;
}

// The middle lamp hangs 2.6 m above the pavement, as high as the plate that stands in for a missing model.
Solid trafficLight() {
    constexpr float kMiddle = 2.6f, kSpacing = 0.31f;
    Solid solid = turned({{0.075f, -0.1f, kSteel}, {0.057f, 0.1f, kSteel}, {0.057f, 3.2f, kSteel}, {0, 3.25f, kSteel}}, 8);
    solid += block({-0.27f, kMiddle - 0.48f, -0.17f}, {-0.1f, kMiddle + 0.48f, 0.17f}, kHousing, 0.025f);
    for (const float y : {kMiddle - 0.4f, kMiddle + 0.4f})
        solid += block({-0.12f, y - 0.03f, -0.03f}, {0, y + 0.03f, 0.03f}, kSteel);
    solid += signalLamp(kMiddle + kSpacing, kRedLight);
    solid += signalLamp(kMiddle, kYellowLight);
    solid += signalLamp(kMiddle - kSpacing, kGreenLight);
    solid += block({-0.07f, 0.95f, 0.04f}, {0.07f, 1.15f, 0.14f}, kButton, 0.015f);  // for people who want to cross
    return solid;
}

// Bands of white on orange; `size` is the cone's height in metres.
Solid trafficCone(float size, float foot) {
    // Here y is a share of the height. With size 0.75 and foot 0.2 the radius falls from 0.149 m
    // at y = 0.05 to 0.0225 m at the top.
    const auto radius = [&](float y) { return foot * 0.78f * (1 - y) + 0.03f * size * y; };
    std::vector<Turn> profile;
    // A paint fills the band from its own height to the next entry, so the last one only colours
    // the flat top. The first band starts where the foot plate ends.
    const struct {
        float from;
        Paint paint;
    } bands[] = {{0.05f, kOrange},       {0.34f, paints::white}, {0.52f, kOrange},
                 {0.68f, paints::white}, {0.82f, kOrange},       {1, kOrange}};
    for (const auto& band : bands) profile.push_back({radius(band.from), band.from * size, band.paint});
    Solid cone = turned(profile, 10);
    // Neighbouring sides of the ten meet at about 36 degrees, so 50 makes them look round while
    // the rim of the top stays sharp. The foot comes later and keeps its flat faces.
    soften(cone, 50);
    cone += block({-foot, 0, -foot}, {foot, 0.05f * size, foot}, kFoot, 0.01f);
    return cone;
}

// A striped board between two posts with a warning lamp, its face towards +z and -z.
Solid roadBarrier() {
    constexpr float kHalf = 0.8f, kLow = 0.75f, kHigh = 1, kDepth = 0.025f;
    constexpr int kStripes = 8;
    Solid solid;
    for (int i = 0; i < kStripes; ++i) {
        // Slanted stripes, cut off straight at the ends of the board.
        const auto x = [&](int k, float slant) { return std::clamp(-kHalf + 2 * kHalf * (k + slant) / kStripes, -kHalf, kHalf); };
        const Paint& paint = i % 2 ? paints::white : kWarningRed;
        // A stripe is 0.2 m wide and leans by as much: stripe 1 runs from -0.7 to -0.5 at the
        // bottom and from -0.5 to -0.3 at the top. The first and last stripes end upright at the
        // board's ends.
        const float a = i ? x(i, -0.5f) : -kHalf, b = x(i, i ? 0.5f : 0), c = i + 1 < kStripes ? x(i + 1, -0.5f) : kHalf,
                    d = i + 1 < kStripes ? x(i + 1, 0.5f) : kHalf;
        const glm::vec3 depth(0, 0, kDepth);
        const Ring front = {{a, kLow, 0}, {c, kLow, 0}, {d, kHigh, 0}, {i ? b : -kHalf, kHigh, 0}};
        Ring near, far;
        for (const glm::vec3& corner : front) near.push_back(corner + depth);
        // Inserting at the front reverses the corners, so this side faces -z.
        for (const glm::vec3& corner : front) far.insert(far.begin(), corner - depth);
        face(solid, near, paint);
        face(solid, far, paint);
    }
    const Ring edge = {{-kHalf, kLow, kDepth}, {kHalf, kLow, kDepth}, {kHalf, kLow, -kDepth}, {-kHalf, kLow, -kDepth}};
    Ring upper = edge;
    for (glm::vec3& corner : upper) corner.y = kHigh;
    face(solid, upper, kWarningRed);
    face(solid, {edge.rbegin(), edge.rend()}, kWarningRed);
    Solid half = block({0.58f, 0.08f, -0.03f}, {0.64f, 1.02f, 0.03f}, kSteel);
    half += block({0.48f, 0, -0.35f}, {0.74f, 0.1f, 0.35f}, kFoot, 0.02f);
    half += block({0.57f, 1.02f, -0.05f}, {0.65f, 1.08f, 0.05f}, kFoot);
    half += block({0.53f, 1.08f, -0.035f}, {0.69f, 1.25f, 0.035f}, kButton, 0.025f);
    solid += withMirrorImage(half);
    return solid;
}

Solid lostBox() {
    Solid box = block({-0.4f, 0, -0.4f}, {0.4f, 0.6f, 0.4f}, kCard, 0.012f);
    // The tape stands out 4 mm from the top and from two sides; without that the cardboard would
    // cover it.
    box += block({-0.05f, 0.1f, -0.404f}, {0.05f, 0.604f, 0.404f}, kTape);
    return turnedBy(box, 0);
}

// Lies on its side.
Solid lostTyre() {
    constexpr float kRadius = 0.35f, kWidth = 0.24f;
    // The profile goes round the tyre's cross-section and ends exactly where it began. That tells
    // `turned` to leave out the end caps, which would close the hole.
    Solid tyre = turned({{0.2f, 0.04f, paints::rubber},
                         {0.28f, 0, paints::rubber},
                         {kRadius, 0.05f, paints::rubber},
                         {kRadius, kWidth - 0.05f, paints::rubber},
                         {0.28f, kWidth, paints::rubber},
                         {0.2f, kWidth - 0.04f, paints::rubber},
                         {0.2f, 0.04f, paints::underside}},
                        12);
    return placed(tyre, glm::rotate(glm::mat4(1), 0.06f, glm::vec3(1, 0, 0)));
}

}  // namespace

std::vector<NamedModel> makeRoadside() {
    const Solid square = squareArm(), curved = curvedArm();
    return {
        {"light-square", streetLight(square, false)},
        {"light-square-double", streetLight(square, true)},
        {"light-curved", streetLight(curved, false)},
        {"light-curved-double", streetLight(curved, true)},
        {"traffic-light", trafficLight()},
        {"construction-cone", trafficCone(0.75f, 0.2f)},
        {"construction-barrier", roadBarrier()},
        {"cone", trafficCone(0.7f, 0.175f)},
        {"box", lostBox()},
        {"debris-tire", lostTyre()},
    };
}
