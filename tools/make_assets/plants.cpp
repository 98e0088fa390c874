/*
 * Builds trees, bushes, rocks, grass and flowers from a few numbers each, as solids that stand on
 * y = 0. Round trees join a trunk() with a crown(), which merges ellipsoids and lets leafy() paint
 * them by the slope of their faces; conifers stack skirts, and palms carry fronds. makePlants()
 * calls the makers and pairs each result with its name. What looks random comes from the fixed
 * seeds passed along with each shape.
 */
#include <algorithm>
#include <cmath>
#include <glm/common.hpp>
#include <glm/geometric.hpp>
#include <glm/gtc/matrix_transform.hpp>
#include <glm/trigonometric.hpp>

#include "chance.h"
#include "models.h"

namespace {

// A full circle in radians.
constexpr float kTurn = 6.2831853f;

// Leaves in the light, at the sides and underneath.
struct Foliage {
    Paint bright, side, shaded;
};
const Foliage kSummer = {
    {"leaf-bright", {0.115f, 0.205f, 0.042f}}, {"leaf", {0.072f, 0.148f, 0.034f}}, {"leaf-shaded", {0.036f, 0.082f, 0.026f}}};
const Foliage kOak = {
    {"oak-bright", {0.092f, 0.158f, 0.036f}}, {"oak", {0.056f, 0.108f, 0.028f}}, {"oak-shaded", {0.028f, 0.06f, 0.02f}}};
const Foliage kLime = {
    {"lime-bright", {0.17f, 0.255f, 0.05f}}, {"lime", {0.112f, 0.19f, 0.04f}}, {"lime-shaded", {0.058f, 0.11f, 0.03f}}};
const Foliage kPine = {{"needles-bright", {0.05f, 0.108f, 0.05f}},
                       {"needles", {0.03f, 0.074f, 0.038f}},
                       {"needles-shaded", {0.016f, 0.042f, 0.026f}}};
const Foliage kPalm = {
    {"frond-bright", {0.13f, 0.2f, 0.045f}}, {"frond", {0.08f, 0.145f, 0.036f}}, {"frond-shaded", {0.045f, 0.09f, 0.028f}}};
const Foliage kGold = {
    {"gold-bright", {0.56f, 0.31f, 0.035f}}, {"gold", {0.43f, 0.2f, 0.025f}}, {"gold-shaded", {0.24f, 0.1f, 0.018f}}};
const Foliage kCopper = {
    {"copper-bright", {0.46f, 0.135f, 0.03f}}, {"copper", {0.33f, 0.082f, 0.022f}}, {"copper-shaded", {0.18f, 0.042f, 0.016f}}};
const Foliage kStone = {
    {"stone-bright", {0.25f, 0.245f, 0.225f}}, {"stone", {0.17f, 0.166f, 0.155f}}, {"stone-shaded", {0.095f, 0.095f, 0.09f}}};

const Paint kBark = {"bark", {0.085f, 0.055f, 0.034f}};
const Paint kPalmBark = {"palm-bark", {0.2f, 0.15f, 0.095f}};
const Paint kStem = {"stem", {0.07f, 0.15f, 0.035f}};

// Gives each face the tone of the light it would get: what makes a few faces look like a crown.
Solid leafy(Solid solid, const Foliage& foliage) {
    for (Facet& facet : solid.facets) {
        // The first corner's normal decides for the whole face, so a face has one tone. A y of 0.5
        // gives bright, 0 gives side and -0.5 gives shaded.
        const float up = facet.normals[0].y;
        facet.paint = up > 0.35f ? foliage.bright : up > -0.3f ? foliage.side : foliage.shaded;
    }
    return solid;
}

// An ellipsoid with its half axes as radii. None may be 0, because crown() divides by them.
struct Puff {
    glm::vec3 centre, radii;
};

// Faces that lie inside another puff are left out.
Solid crown(const std::vector<Puff>& puffs, const Foliage& foliage, uint32_t seed) {
    Solid solid;
    for (const Puff& puff : puffs) {
        const auto hidden = [&](const Facet& facet) {
            return std::any_of(puffs.begin(), puffs.end(), [&](const Puff& other) {
                // A puff is told from the others by its address, so the outer loop must go by
                // reference; with a copy, each puff would also be tested against itself.
                return &other != &puff && std::all_of(facet.corners.begin(), facet.corners.end(), [&](const glm::vec3& corner) {
                    // Divided by the radii, a point on the ellipsoid has length 1. The lowest
                    // point of the second puff in roundTree(), (0.45, 4.55, 0.25), comes to about
                    // 0.28 in the first, well inside. All corners must be below 0.9, so a face
                    // that only partly dips into a neighbour stays and the crown keeps closed
                    // where puffs meet.
                    return glm::length((corner - other.centre) / other.radii) < 0.9f;
                });
            });
        };
        // The seed moves on with each puff, 11, 12 and 13 in roundTree(), so that they need not
        // share one shape. The paint given to lump() is replaced at once by leafy().
        Solid cloud = leafy(lump(puff.centre, puff.radii, 1, 0.09f, seed++, foliage.side), foliage);
        std::erase_if(cloud.facets, hidden);
        solid += cloud;
    }
    return solid;
}

Solid trunk(float height, float radius, float lean = 0) {
    return bar({{{0, -0.2f, 0}, radius * 1.35f}, {{lean * 0.3f, height * 0.35f, 0}, radius}, {{lean, height, 0}, radius * 0.6f}},
               6, kBark);
}

Solid branch(const glm::vec3& from, const glm::vec3& to, float radius) {
    return bar({{from, radius}, {to, radius * 0.5f}}, 4, kBark);
}

Solid roundTree(const Foliage& foliage) {
    Solid tree = trunk(3.6f, 0.17f);
    tree += crown({{{0, 4.7f, 0}, {1.95f, 1.75f, 1.95f}},
                   {{0.45f, 5.9f, 0.25f}, {1.45f, 1.35f, 1.45f}},
                   {{-0.75f, 5.4f, -0.5f}, {1.3f, 1.2f, 1.3f}}},
                  foliage, 11);
    return tree;
}

Solid oak(const Foliage& foliage) {
    Solid tree = trunk(3.5f, 0.25f, 0.1f);
    tree += crown({{{-0.95f, 4.9f, 0.5f}, {1.75f, 1.55f, 1.7f}},
                   {{1.05f, 5.3f, -0.4f}, {1.75f, 1.7f, 1.7f}},
                   {{0.1f, 6.6f, 0.2f}, {1.6f, 1.3f, 1.6f}}},
                  foliage, 21);
    return tree;
}

Solid detailedTree(const Foliage& foliage) {
    Solid tree = trunk(4.4f, 0.2f, -0.1f);
    // Both branches start within the trunk and end inside one of the two lower puffs, so neither
    // end shows. Move a puff and its branch together.
    tree += branch({0, 2.7f, 0}, {1.3f, 3.9f, 0.3f}, 0.09f);
    tree += branch({0, 3, 0}, {-1.1f, 4.3f, -0.5f}, 0.08f);
    tree += crown({{{-0.1f, 6.2f, 0}, {1.9f, 2, 1.9f}},
                   {{1.4f, 4.7f, 0.35f}, {1.1f, 0.95f, 1.1f}},
                   {{-1.2f, 4.95f, -0.5f}, {1.1f, 0.95f, 1.1f}}},
                  foliage, 31);
    return tree;
}

Solid fatTree(const Foliage& foliage) {
    Solid tree = trunk(2.9f, 0.24f);
    tree += crown({{{0, 4.5f, 0}, {2.6f, 2.05f, 2.6f}}}, foliage, 41);
    return tree;
}

Solid tallTree() {  // a poplar
    Solid tree = trunk(2.6f, 0.19f);
    tree += crown({{{0, 6.1f, 0}, {1.35f, 4.4f, 1.35f}}}, kLime, 51);
    return tree;
}

Solid simpleTree() {
    Solid tree = trunk(2.8f, 0.14f);
    tree += crown({{{0, 4.3f, 0}, {1.7f, 1.95f, 1.7f}}}, kLime, 61);
    return tree;
}

// A skirt of branches: its rim alternates between tips and notches.
Solid skirt(float bottom, float top, float radius, int tips, float twist) {
    Solid solid;
    Ring rim;
    for (int i = 0; i < tips * 2; ++i) {
        // Even points are tips at full radius, odd ones notches, pulled in and raised. Twist
        // counts in rim points: with 6 tips a point is 30 degrees, so 0.8 turns the skirt by 24.
        // The minus sign runs the rim from +x towards -z, which makes the upper faces below look
        // outwards.
        const float angle = -kTurn * (i + twist) / (tips * 2), reach = radius * (i % 2 ? 0.72f : 1);
        rim.push_back({reach * std::cos(angle), bottom + (i % 2 ? 0.16f * radius : 0), reach * std::sin(angle)});
    }
    // The underside rises to a point on the axis above the rim, so the skirt is hollow from below.
    const glm::vec3 tip(0, top, 0), inside(0, bottom + 0.35f * radius, 0);
    for (size_t i = 0; i < rim.size(); ++i) {
        const glm::vec3 &a = rim[i], &b = rim[(i + 1) % rim.size()];
        // The two faces beside a tip get different tones, which makes each tip look folded.
        face(solid, {a, b, tip}, i % 2 ? kPine.side : kPine.bright);
        // The corners run the other way round than above, so that this face looks down.
        face(solid, {b, a, inside}, kPine.shaded);
    }
    return solid;
}

struct Conifer {
    const char* name;
    float height, radius;
    float clear;  // m of bare trunk
    int skirts, tips;
};
constexpr Conifer kConifers[] = {
    {"tree_pineTallA", 12.5f, 2.1f, 1.6f, 5, 6},
    {"tree_pineTallB", 10.5f, 2.3f, 1.1f, 4, 7},
    {"tree_pineSmallA", 4.2f, 1.3f, 0.4f, 3, 6},
};

Solid conifer(const Conifer& form) {
    // The trunk stops a quarter of the height above the clear part. For each form in kConifers
    // that is inside the lowest skirt, so its end stays hidden.
    Solid tree =
        bar({{{0, -0.2f, 0}, 0.03f * form.height * 0.55f + 0.06f}, {{0, form.clear + 0.25f * form.height, 0}, 0.07f}}, 5, kBark);
    // For tree_pineTallA this is (12.5 - 1.6) / 5.6, about 1.95 m. The 0.6 leaves the last skirt
    // 1.6 steps up to the tip.
    const float step = (form.height - form.clear) / (form.skirts + 0.6f);
    for (int i = 0; i < form.skirts; ++i) {
        // The 0.4 keeps the share above 0 for the last skirt: with 5 skirts it is 1 - 4 / 5.4,
        // about 0.26.
        const float bottom = form.clear + i * step, share = 1 - float(i) / (form.skirts + 0.4f);
        // Skirts are 2.1 steps high, so each reaches past the bottom of the next and no bare trunk
        // shows between them. The growing twist keeps tips from standing right above each other.
        tree +=
            skirt(bottom, i + 1 == form.skirts ? form.height : bottom + step * 2.1f, form.radius * share, form.tips, i * 0.8f);
    }
    return tree;
}

// Pines that grow round: flat cushions, the largest low or in the middle.
Solid roundPine(float clear, const std::vector<Puff>& puffs) {
    // The extra 1.2 m carries the trunk into the lowest puff: tree_pineRoundA has its trunk end at
    // 2.8 m and its puff begin at about 1.7 m.
    Solid tree = trunk(clear + 1.2f, 0.17f);
    tree += crown(puffs, kPine, 71);
    return tree;
}

Solid coneTree() {  // a clipped cone, as beside avenues
    Solid tree = trunk(2, 0.15f);
    Solid cone = turned({{0.9f, 1.5f, kPine.side},
                         {1.65f, 2.3f, kPine.side},
                         {1.25f, 4.3f, kPine.side},
                         {0.65f, 6.2f, kPine.side},
                         {0, 7.6f, kPine.side}},
                        9);
    Chance chance(81);
    for (Facet& facet : cone.facets) {
        const float up = facet.normals[0].y;
        const Foliage& tone = kSummer;
        // Slope alone would paint this cone in even bands, so faces that do not look down get
        // bright or side by chance, about 45 in 100 bright. This replaces the paint given in the
        // profile.
        facet.paint = up < 0 ? tone.shaded : chance.next() < 0.45f ? tone.bright : tone.side;
    }
    tree += cone;
    return tree;
}

// Leaflets hang from both sides of a rib that bends down under its weight.
Solid frond(float length, float rise, float droop, float width) {
    constexpr int kPieces = 4;
    // Runs from t = 0 at the trunk to 1 at the end. An upper frond of palm() with rise 1.9 and
    // droop 2.3 climbs to about 0.39 m and ends 0.4 m below its start.
    const auto rib = [&](float t) { return glm::vec3(length * t * (1 - 0.15f * t), rise * t - droop * t * t, 0); };
    // One breadth for each joint, hence one more than there are pieces. The final 0 brings the
    // leaf to a point.
    constexpr float kBreadth[kPieces + 1] = {0.25f, 0.95f, 1, 0.7f, 0};
    Solid solid;
    for (int i = 0; i < kPieces; ++i) {
        const float t0 = float(i) / kPieces, t1 = float(i + 1) / kPieces;
        const glm::vec3 a = rib(t0), b = rib(t1);
        for (const float side : {1.f, -1.f}) {
            const glm::vec3 wa = a + glm::vec3(0.05f, -0.45f * width, side * width) * kBreadth[i];
            const glm::vec3 wb = b + glm::vec3(0.05f, -0.45f * width, side * width) * kBreadth[i + 1];
            const Paint& tone = i < 2 ? kPalm.bright : kPalm.side;
            // The order flips with the side, so both halves face up.
            face(solid, side > 0 ? Ring{a, wa, wb, b} : Ring{a, b, wb, wa}, tone);
        }
    }
    return solid;
}

Solid palm(float height, float lean, int fronds, float reach, uint32_t seed) {
    constexpr int kPieces = 4;
    std::vector<Joint> joints;
    for (int i = 0; i <= kPieces; ++i) {
        const float t = float(i) / kPieces;
        // Lean grows with the square of t, so the trunk leaves the ground upright and bends more
        // towards the top. Only the first joint is sunk and thickened: its radius is 0.28, the
        // last one's 0.13.
        joints.push_back({{lean * t * t, height * t - (i ? 0 : 0.2f), 0}, 0.2f - 0.07f * t + (i ? 0 : 0.08f)});
    }
    Solid tree = bar(joints, 6, kPalmBark);
    Chance chance(seed);
    for (int i = 0; i < fronds; ++i) {
        const bool upper = i % 2;
        Solid leaf = frond(reach * chance.between(0.92f, 1.08f), upper ? 1.9f : 1, upper ? 2.3f : 2.5f, 0.42f);
        // Nine fronds stand 40 degrees apart, and chance moves each by at most 8, so neighbours
        // never change places. They start 0.05 m below the trunk's end, which leaves no gap.
        tree += moved(turnedBy(std::move(leaf), 360.f * i / fronds + chance.between(-8, 8)), {lean, height - 0.05f, 0});
    }
    return tree;
}

Solid rock(const glm::vec3& radii, uint32_t seed) {
    // The centre lies at 0.65 of the upright radius, so about a third of that radius is in the
    // ground and the rock does not seem to balance on a point.
    return leafy(lump({0, radii.y * 0.65f, 0}, radii, 1, 0.16f, seed, kStone.side), kStone);
}

Solid blades(int count, float height, float spread, uint32_t seed) {
    Solid solid;
    Chance chance(seed);
    for (int i = 0; i < count; ++i) {
        // Steps of 0.618 turns spread any number of blades without rows: the first four begin near
        // 0, 0.62, 0.24 and 0.85 of a turn.
        const float angle = kTurn * (i * 0.618f + chance.between(0, 0.1f)), tall = height * chance.between(0.65f, 1);
        const glm::vec3 out(std::cos(angle), 0, std::sin(angle)), across(-out.z * 0.035f, 0, out.x * 0.035f);
        // The foot lies up to half the spread from the middle and the tip 0.8 farther out, so
        // blades reach at most 1.3 times the spread, 0.585 m for grass_large.
        const glm::vec3 foot = out * spread * chance.between(0.1f, 0.5f),
                        knee = foot + out * spread * 0.25f + glm::vec3(0, tall * 0.65f, 0);
        const glm::vec3 tip = foot + out * spread * 0.8f + glm::vec3(0, tall, 0);
        face(solid, {foot + across, foot - across, knee - across * 0.7f, knee + across * 0.7f}, kSummer.side);
        face(solid, {knee + across * 0.7f, knee - across * 0.7f, tip}, kSummer.bright);
    }
    return solid;
}

Solid flowers(const Paint& petals, uint32_t seed) {
    const Paint heart = {"flower-heart", {0.55f, 0.33f, 0.03f}};
    Solid solid = blades(7, 0.28f, 0.2f, seed);
    // Another seed than the blades have, so that the stems do not repeat their draws.
    Chance chance(seed + 1);
    for (int i = 0; i < 5; ++i) {
        const float angle = kTurn * i / 5, tall = chance.between(0.32f, 0.46f);
        const glm::vec3 top(std::cos(angle) * 0.14f, tall, std::sin(angle) * 0.14f);
        solid += bar({{{top.x * 0.4f, 0, top.z * 0.4f}, 0.008f}, {top, 0.006f}}, 3, kStem);
        // The profile goes out under the petals, back over them and up to the heart. It begins
        // 0.03 m below top, so the stem ends inside the flower.
        solid +=
            moved(turned({{0, -0.03f, petals}, {0.07f, 0.02f, petals}, {0.025f, 0.015f, heart}, {0, 0.035f, heart}}, 6), top);
    }
    return solid;
}

}  // namespace

std::vector<NamedModel> makePlants() {
    // A tree ending in _fall comes from the same maker as its summer twin and differs only in its
    // paints, so a change of shape reaches both.
    std::vector<NamedModel> models = {
        {"tree_default", roundTree(kSummer)},
        {"tree_default_fall", roundTree(kGold)},
        {"tree_oak", oak(kOak)},
        {"tree_oak_fall", oak(kCopper)},
        {"tree_detailed", detailedTree(kSummer)},
        {"tree_detailed_fall", detailedTree(kCopper)},
        {"tree_fat", fatTree(kOak)},
        {"tree_fat_fall", fatTree(kGold)},
        {"tree_tall", tallTree()},
        {"tree_simple", simpleTree()},
        {"tree_cone", coneTree()},
        {"tree_pineRoundA", roundPine(1.6f, {{{0, 3.3f, 0}, {1.7f, 1.6f, 1.7f}}, {{0, 5.1f, 0}, {1.1f, 1.3f, 1.1f}}})},
        {"tree_pineRoundC",
         roundPine(2.6f, {{{0.1f, 4.5f, 0}, {1.9f, 1.2f, 1.9f}}, {{-0.1f, 6.2f, 0.1f}, {1.45f, 1.1f, 1.45f}}})},
        {"tree_palmTall", palm(7.6f, 0.5f, 9, 2.7f, 91)},
        {"tree_palmDetailedTall", palm(8.8f, -0.7f, 11, 2.9f, 92)},
        {"tree_palmBend", palm(6.2f, 2.3f, 9, 2.6f, 93)},
        {"tree_palmShort", palm(2.6f, 0.15f, 9, 2.2f, 94)},
        {"plant_bush", crown({{{0, 0.42f, 0}, {0.62f, 0.55f, 0.6f}}}, kSummer, 101)},
        {"plant_bushLarge",
         crown({{{-0.3f, 0.65f, 0.1f}, {0.95f, 0.85f, 0.9f}}, {{0.6f, 0.5f, -0.2f}, {0.7f, 0.62f, 0.7f}}}, kOak, 102)},
        {"plant_bushDetailed",
         crown({{{-0.35f, 0.45f, 0}, {0.6f, 0.55f, 0.55f}}, {{0.35f, 0.38f, 0.2f}, {0.5f, 0.45f, 0.5f}}}, kLime, 104)},
        {"rock_largeA", rock({1.35f, 0.95f, 1.1f}, 111)},
        {"rock_smallA", rock({0.42f, 0.28f, 0.36f}, 112)},
        {"grass_large", blades(22, 0.75f, 0.45f, 121)},
        {"flower_redA", flowers({"petal-red", {0.52f, 0.035f, 0.03f}}, 131)},
        {"flower_yellowA", flowers({"petal-yellow", {0.75f, 0.46f, 0.03f}}, 132)},
    };
    for (const Conifer& form : kConifers) models.push_back({form.name, conifer(form)});
    return models;
}
