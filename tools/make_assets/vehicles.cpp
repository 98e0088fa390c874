/*
 * Builds the road vehicles as named solids, in metres, with z pointing forward, y up from the road
 * and x = 0 as the mirror plane. Cars start as a CarForm, which whole() turns into body and
 * wheels; police and ambulance stretch that form first, then add stripes and lamps to the finished
 * solid. Lorries are put together from blocks around lorryCab, with wheelPairs under them. Parts
 * for the flanks are mostly made on the +x side and mirrored. makeVehicles gathers the results.
 */
#include <glm/common.hpp>

#include "car_body.h"
#include "models.h"

namespace {

using paints::glass, paints::headlight, paints::plate, paints::rubber, paints::taillight, paints::trim, paints::underside,
    paints::white;

const Paint kBlue = {"paint-blue", {0.035f, 0.12f, 0.27f}};
const Paint kRed = {"paint-red", {0.33f, 0.03f, 0.022f}};
const Paint kTeal = {"paint-teal", {0.04f, 0.17f, 0.17f}};
const Paint kSilver = {"paint-silver", {0.33f, 0.35f, 0.37f}};
const Paint kCream = {"paint-cream", {0.62f, 0.53f, 0.33f}};  // of German taxis
const Paint kFire = {"paint-fire-red", {0.42f, 0.022f, 0.014f}};
const Paint kGreen = {"paint-green", {0.05f, 0.16f, 0.085f}};
const Paint kOrange = {"paint-orange", {0.55f, 0.17f, 0.02f}};
const Paint kBlueLight = {"blue-light", {0.03f, 0.16f, 0.75f}, 5};
const Paint kAmberLight = {"amber-light", {0.75f, 0.32f, 0.02f}, 5};
const Paint kTaxiSign = {"taxi-sign", {0.75f, 0.55f, 0.05f}, 3};
const Paint kBox = {"box-body", {0.52f, 0.54f, 0.55f}};
const Paint kYellow = {"signal-yellow", {0.62f, 0.42f, 0.02f}};

// The hull stations run from tail to nose, z = -2.3 to 2.3, which makes 4.6 m. police() has that
// length written into its stretch ratio, so change both together.
CarForm sedan(const Paint& paint) {
    return {{{-2.3f, 0.78f, 0.88f},
             {-2.16f, 0.9f, 1},
             {-1.5f, 0.94f, 1.03f},
             {0, 0.95f, 0.97f},
             {1.05f, 0.94f, 0.93f},
             {1.9f, 0.9f, 0.8f},
             {2.2f, 0.86f, 0.76f},
             {2.3f, 0.76f, 0.72f}},
            {1, 0.18f, -0.28f, -1.02f, -1.78f, 0.96f, 1.46f},
            1.42f,
            -1.36f,
            {0.33f, 0.22f},
            1.6f,
            paint,
            true,
            paint};
}

CarForm suv(const Paint& paint) {
    return {{{-2.4f, 0.84f, 1.04f},
             {-2.28f, 0.96f, 1.1f},
             {0, 1, 1.09f},
             {1.15f, 0.99f, 1.06f},
             {2, 0.96f, 0.97f},
             {2.3f, 0.9f, 0.9f},
             {2.4f, 0.78f, 0.84f}},
            {1.12f, 0.42f, -0.2f, -1.95f, -2.26f, 1.09f, 1.78f},
            1.48f,
            -1.42f,
            {0.38f, 0.25f},
            1.68f,
            paint,
            true,
            paint};
}

// The hull is 5.2 m long, from -2.6 to 2.6; ambulance() divides by this length when it stretches
// the form.
CarForm van(const Paint& paint) {
    return {{{-2.6f, 0.94f, 1.1f},
             {-2.52f, 0.99f, 1.12f},
             {0.9f, 1, 1.12f},
             {1.75f, 0.98f, 1.08f},
             {2.3f, 0.94f, 0.96f},
             {2.52f, 0.86f, 0.86f},
             {2.6f, 0.76f, 0.8f}},
            {1.88f, 1.2f, 0.35f, -2.48f, -2.56f, 1.1f, 2.28f},
            1.72f,
            -1.48f,
            {0.35f, 0.24f},
            1.68f,
            paint,
            false,
            paint};
}

Solid whole(const CarForm& form) {
    Solid car = carBody(form);
    car += carWheels(form);
    return car;
}

Solid taxi() {
    Solid car = whole(sedan(kCream));
    car += block({-0.22f, 1.45f, -0.38f}, {0.22f, 1.58f, -0.22f}, kTaxiSign, 0.02f);
    return car;
}

// A lamp bar across the roof.
Solid beacon(float roof, float z, float half) {
    // The lamp starts at x = 0.1 because the trim block below fills the middle from -0.1 to 0.1.
    // The bar is thus 2 * half wide, and half must be more than 0.1.
    Solid left = block({0.1f, roof, z - 0.13f}, {half, roof + 0.13f, z + 0.13f}, kBlueLight, 0.03f);
    Solid solid = withMirrorImage(left);
    solid += block({-0.1f, roof, z - 0.1f}, {0.1f, roof + 0.1f, z + 0.1f}, trim);
    return solid;
}

// A band of another colour on both flanks, a finger's breadth in front of them.
Solid flankStripe(float half, float low, float high, float back, float front, const Paint& paint) {
    Solid left;
    // The gap keeps the stripe from lying in the same plane as the flank, where the two would
    // flicker through each other. A half of 0.95 puts it at x = 0.958.
    const float x = half + 0.008f;
    // The corners run counterclockwise as seen from outside, like the faces of lorryCab.
    face(left, {{x, low, front}, {x, low, back}, {x, high, back}, {x, high, front}}, paint);
    return withMirrorImage(left);
}

Solid police() {
    CarForm form = sedan(kSilver);
    // Stretches only the hull, from 4.6 to 4.8 m: the nose goes from 2.3 to 2.4, while cabin and
    // wheels stay put. It has to happen before whole(), which builds the solid from the form.
    for (Station& station : form.hull) station.z *= 4.8f / 4.6f;
    Solid car = whole(form);
    car += flankStripe(0.95f, 0.62f, 0.76f, -0.9f, 0.9f, kBlue);
    car += beacon(1.45f, -0.42f, 0.56f);
    return car;
}

Solid ambulance() {
    CarForm form = van(white);
    for (Station& station : form.hull) station.z *= 5.4f / 5.2f;
    // The stretch moves the tail from -2.6 to -2.7, so the back of the cabin has to follow or it
    // would stand in from the tail.
    form.cabin.back -= 0.08f;
    form.cabin.backTop -= 0.08f;
    Solid car = whole(form);
    car += flankStripe(1, 0.66f, 0.92f, -0.95f, 1.15f, kOrange);
    car += beacon(2.26f, 0.85f, 0.68f);
    return car;
}

// Takes the z of each axle. The centre is half a wheel's width inside `half`, so the outer side
// ends flush with it, and one radius up, so the wheel stands on y = 0. With {0.5, 0.34} and half
// 1.22 the centres are at x = 1.05, y = 0.5.
Solid wheelPairs(const std::vector<float>& axles, const Wheel& wheel, float half) {
    Solid left;
    for (const float axle : axles) left += moved(carWheel(wheel, 10), {half - wheel.width / 2, wheel.radius, axle});
    return withMirrorImage(left);
}

// back and front are z positions with back below front, half is half the width, and floor and roof
// are heights above the road.
struct Cab {
    float back, front, half, floor, roof;  // m
    Paint paint;
};

// Stacks four rings, foot, belt, eave and roof, and spans faces between them. All rings list their
// corners in the same order: front -x, front +x, back +x, back -x. The indices below rely on that
// order, and so does the outward winding of the faces.
Solid lorryCab(const Cab& cab) {
    // The waist is where painted panels give way to windows, 48 % of the way up: a floor of 0.72
    // and a roof of 2.85 put it at about 1.74.
    const float waist = cab.floor + (cab.roof - cab.floor) * 0.48f, lean = 0.22f, inset = 0.07f;
    const Ring foot = {{-cab.half, cab.floor, cab.front},
                       {cab.half, cab.floor, cab.front},
                       {cab.half, cab.floor, cab.back},
                       {-cab.half, cab.floor, cab.back}};
    const Ring belt = {
        {-cab.half, waist, cab.front}, {cab.half, waist, cab.front}, {cab.half, waist, cab.back}, {-cab.half, waist, cab.back}};
    const float top = cab.half - inset;
    // Only the front edge moves back by `lean`, which slopes the windscreen; the rear stays
    // upright, and both sides come in by `inset`.
    const Ring eave = {{-top, cab.roof, cab.front - lean},
                       {top, cab.roof, cab.front - lean},
                       {top, cab.roof, cab.back},
                       {-top, cab.roof, cab.back}};
    // Smaller than the eave and 0.09 higher, so the wall between the two rings bevels the roof
    // edge. The highest point is therefore cab.roof + 0.09, which matters for anything put on top.
    const Ring roof = {{0.12f - top, cab.roof + 0.09f, cab.front - lean - 0.25f},
                       {top - 0.12f, cab.roof + 0.09f, cab.front - lean - 0.25f},
                       {top - 0.12f, cab.roof + 0.09f, cab.back + 0.05f},
                       {0.12f - top, cab.roof + 0.09f, cab.back + 0.05f}};
    Solid solid;
    pane(solid, {foot[0], foot[1], belt[1], belt[0]}, {0.35f, 0.35f, 0.28f, 0.2f}, cab.paint, trim);
    pane(solid, {belt[0], belt[1], eave[1], eave[0]}, {0.1f, 0.1f, 0.05f, 0.14f}, cab.paint, glass);
    // Sides 1 and 3 are the flanks. For side 3 the modulo wraps `next` to corner 0, so this flank
    // runs from back to front while side 1 runs from front to back.
    for (const int side : {1, 3}) {
        const int next = (side + 1) % 4, front = side == 1 ? side : next;
        face(solid, {foot[side], foot[next], belt[next], belt[side]}, cab.paint);
        // As the flanks run in opposite directions, the first two margins swap, which keeps the
        // narrow 0.16 at the front corner and the wide 0.4 at the back on both.
        const Margins margins = front == side ? Margins{0.16f, 0.4f, 0.04f, 0.14f} : Margins{0.4f, 0.16f, 0.04f, 0.14f};
        pane(solid, {belt[side], belt[next], eave[next], eave[side]}, margins, cab.paint, glass);
    }
    face(solid, {foot[2], foot[3], eave[3], eave[2]}, cab.paint);
    wall(solid, eave, roof, cab.paint);
    face(solid, roof, cab.paint);

    const float bumper = cab.floor - 0.02f;
    solid += block({-cab.half, bumper - 0.3f, cab.front - 0.5f}, {cab.half, bumper, cab.front + 0.04f}, trim);
    // The headlights reach 0.06 past the cab front and the bumper only 0.04, so they stand 2 cm
    // proud of it.
    Solid left =
        block({cab.half - 0.42f, bumper - 0.2f, cab.front}, {cab.half - 0.08f, bumper - 0.05f, cab.front + 0.06f}, headlight);
    left += block({cab.half, waist + 0.05f, cab.front - 0.2f}, {cab.half + 0.14f, waist + 0.55f, cab.front - 0.08f}, trim);
    solid += withMirrorImage(left);
    return solid;
}

// z is about where the rear surface lies: the lamps stick out 3 cm behind it and reach 5 cm into
// the vehicle.
Solid tailLights(float half, float y, float z) {
    return withMirrorImage(block({half - 0.3f, y, z - 0.03f}, {half - 0.06f, y + 0.14f, z + 0.05f}, taillight));
}

// Ten metres long, from the back of the box at -5 to the bumper at 4.96 + 0.04. The box ends at
// 2.7, which leaves a gap of 0.25 to the cab.
Solid truck() {
    Solid solid = block({-0.45f, 0.5f, -4.85f}, {0.45f, 0.95f, 4.3f}, underside);
    solid += lorryCab({2.95f, 4.96f, 1.23f, 0.72f, 2.85f, kRed});
    solid += block({-1.25f, 1.05f, -5}, {1.25f, 3.5f, 2.7f}, kBox, 0.05f);
    solid += withMirrorImage(block({1, 0.45f, -1.9f}, {1.2f, 0.98f, 1.9f}, trim));  // side guards
    solid += block({-1.2f, 0.55f, -4.98f}, {1.2f, 0.7f, -4.88f}, trim);
    solid += tailLights(1.22f, 0.74f, -4.9f);
    solid += wheelPairs({3.75f, -2.6f, -3.9f}, {0.5f, 0.34f}, 1.22f);
    return solid;
}

Solid delivery() {
    Solid solid = block({-0.4f, 0.42f, -3.4f}, {0.4f, 0.8f, 3}, underside);
    solid += lorryCab({1.75f, 3.46f, 1.08f, 0.6f, 2.3f, kTeal});
    solid += block({-1.15f, 0.85f, -3.5f}, {1.15f, 3, 1.6f}, white, 0.05f);
    // Uses the half width of the box, 1.15, and stops 0.1 short of both its ends.
    solid += flankStripe(1.15f, 1.15f, 1.45f, -3.4f, 1.5f, kTeal);
    solid += tailLights(1.1f, 0.6f, -3.42f);
    solid += wheelPairs({2.45f, -1.85f}, {0.4f, 0.28f}, 1.1f);
    return solid;
}

Solid fireEngine() {
    Solid solid = block({-0.45f, 0.5f, -4.35f}, {0.45f, 0.95f, 3.8f}, underside);
    solid += lorryCab({1.9f, 4.46f, 1.23f, 0.72f, 2.8f, kFire});
    Solid left;
    // Roller shutters between red posts.
    for (int i = 0; i < 3; ++i) {
        // Each shutter starts where the last one ended: 1.75, -0.3, -2.35, and the third ends at
        // -4.4, the same span as the body block below.
        const float front = 1.75f - 2.05f * i, back = front - 2.05f;
        pane(left, {glm::vec3(1.25f, 0.85f, front), {1.25f, 0.85f, back}, {1.25f, 2.75f, back}, {1.25f, 2.75f, front}},
             {0.1f, 0.1f, 0.35f, 0.2f}, kFire, kSilver);
    }
    solid += withMirrorImage(left);
    // At x = 1.24 the body stays 1 cm behind the shutter panes at 1.25, or it would cover them.
    solid += block({-1.24f, 0.85f, -4.4f}, {1.24f, 2.76f, 1.75f}, kFire);
    solid += withMirrorImage(block({0.25f, 2.95f, -4.5f}, {0.33f, 3.08f, 2.2f}, kSilver));  // the ladder
    // The rungs go from z = -4.2 to 1.86, within the rails, and run 2 cm into them at each side,
    // so no gap shows. The ladder reaches over the cab, whose roof tops out at 2.89, below the
    // rails at 2.95.
    for (int i = 0; i < 9; ++i) solid += block({-0.27f, 2.99f, -4.2f + 0.75f * i}, {0.27f, 3.04f, -4.14f + 0.75f * i}, kSilver);
    solid += block({-0.4f, 2.74f, -4}, {0.4f, 2.95f, -3.6f}, trim);
    solid += flankStripe(1.25f, 0.92f, 1.1f, -4.35f, 1.7f, white);
    // The cab roof is 2.8 + 0.09 = 2.89 high, so a bar that starts at 2.87 sits 2 cm deep in it
    // instead of floating.
    solid += beacon(2.87f, 3.55f, 0.85f);
    solid += tailLights(1.22f, 0.86f, -4.42f);
    solid += wheelPairs({3.15f, -2.1f}, {0.5f, 0.34f}, 1.22f);
    return solid;
}

// The car that the user drives: seen from close by, so finer than the others. Its wheels turn and are a model of their own.
CarForm ownCar() {
    return {{{-2.36f, 0.82f, 0.96f},
             {-2.24f, 0.94f, 1.06f},
             {-1.5f, 0.99f, 1.09f},
             {0, 0.99f, 1.02f},
             {1.1f, 0.98f, 0.99f},
             {1.95f, 0.95f, 0.87f},
             {2.26f, 0.9f, 0.82f},
             {2.36f, 0.8f, 0.78f}},
            {1.12f, 0.28f, -0.28f, -1.25f, -2.02f, 1.02f, 1.6f},
            1.436f,
            -1.436f,
            {0.402f, 0.25f},
            1.744f,
            kBlue,
            true,
            trim};
}

}  // namespace

std::vector<NamedModel> makeVehicles() {
    // Both forms are kept because body and wheel are also exported separately, and taking the two
    // from one form keeps their sizes matched.
    const CarForm own = ownCar(), plain = sedan(kBlue);
    return {
        {"sedan", whole(plain)},
        {"suv", whole(suv(kGreen))},
        {"van", whole(van(white))},
        {"taxi", taxi()},
        {"police", police()},
        {"ambulance", ambulance()},
        {"truck", truck()},
        {"delivery", delivery()},
        {"firetruck", fireEngine()},
        {"sedan-body", carBody(plain)},
        {"wheel-default", carWheel(plain.wheel, 12)},
        {"car-body", carBody(own)},
        {"car-wheel", turnedBy(carWheel(own.wheel, 20), 180)},
    };
}
