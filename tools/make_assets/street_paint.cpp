/*
 * Paints the picture that road markings are cut from: lines, crossing stripes, arrows, words and a
 * bicycle. `Symbol` lets the drawing code work upright in pixels and maps each point to the
 * symbol's rectangle, which may lie on its side. Once all shapes are on the canvas, `wear` thins
 * their alpha and `colourClearPixels` sets the colours, so both must come after the drawing.
 */
#include <algorithm>
#include <cmath>
#include <glm/common.hpp>
#include <glm/geometric.hpp>
#include <glm/vec4.hpp>

#include "geometry/mesh.h"
#include "model/vocabulary.h"
#include "pictures.h"
#include "render/canvas.h"
#include "tiled_noise.h"

namespace {

constexpr int kSize = 1024;  // px
constexpr int kBleed = 7;    // px that the paint of a line reaches beyond its rectangle, so that it stays whole in smaller copies
constexpr float kPi = 3.1415927f;

const Ink kWhite = ink(0xe9e8e3), kYellow = ink(0xf0b428);

// One symbol as its reader sees it: x to the right, y from the far end to the near one, in pixels.
class Symbol {
public:
    Symbol(Canvas& canvas, DecalKind kind) : canvas_(canvas), info_(decalInfo(kind)) {}

    glm::vec2 size() const {
        return info_.rotated ? glm::vec2(info_.rect.w, info_.rect.z) : glm::vec2(info_.rect.z, info_.rect.w);
    }

    // Takes a copy, since the points are changed to atlas positions in place.
    void fill(std::vector<Outline> shapes) const {
        for (Outline& shape : shapes)
            for (glm::vec2& p : shape) p = inAtlas(p);
        canvas_.fill(shapes, kWhite);
    }
    void line(Outline points, float width, bool closed = false) const {
        for (glm::vec2& p : points) p = inAtlas(p);
        canvas_.line(points, width, kWhite, closed);
    }

    // A bar of paint along a way, its ends cut straight.
    void band(const Outline& way, float width) const {
        Outline shape;
        // The edge point beside way point i, square to the line between its neighbours. The way
        // needs two different points at least. At a sharp bend the bar gets thinner, so turns are
        // given as arcs of many points.
        const auto side = [&](size_t i, float offset) {
            const glm::vec2 along = glm::normalize(way[std::min(i + 1, way.size() - 1)] - way[i ? i - 1 : 0]);
            return way[i] + glm::vec2(-along.y, along.x) * offset;
        };
        for (size_t i = 0; i < way.size(); ++i) shape.push_back(side(i, width / 2));
        // Back along the other side, to make one closed outline. The test before the decrement
        // lets an unsigned `i` reach 0 and stop.
        for (size_t i = way.size(); i-- > 0;) shape.push_back(side(i, -width / 2));
        fill({shape});
    }
    void head(const glm::vec2& tip, const glm::vec2& along, float length, float width) const {
        const glm::vec2 foot = tip - along * length, across = glm::vec2(-along.y, along.x) * (width / 2);
        fill({{tip, foot + across, foot - across}});
    }

private:
    // A symbol that lies on its side has its far end at the right.
    glm::vec2 inAtlas(const glm::vec2& p) const {
        // In a rectangle 200 wide and 80 high, a rotated symbol is 80 by 200 to its reader, and
        // its point (10, 0) at the far end lands at (200, 10) from the corner. This is a pure
        // quarter turn, so words aren't mirrored.
        const glm::vec2 corner(info_.rect.x, info_.rect.y);
        return corner + (info_.rotated ? glm::vec2(info_.rect.z - p.y, p.x) : p);
    }

    Canvas& canvas_;
    const DecalInfo& info_;
};

void rectangle(Canvas& canvas, const glm::vec4& rect, const glm::vec2& bleed, const Ink& colour) {
    const glm::vec2 low = glm::vec2(rect.x, rect.y) - bleed, high = glm::vec2(rect.x + rect.z, rect.y + rect.w) + bleed;
    canvas.fill(Outline{low, {high.x, low.y}, high, {low.x, high.y}}, colour);
}

void drawLines(Canvas& canvas) {
    const float size = kSize;
    // These rectangles are shares of the picture, while those from `decalInfo` are already in
    // pixels. The two lines spread only up and down; the stop bar spreads on all sides.
    rectangle(canvas, kRectWhite * size, {0, kBleed}, kWhite);
    rectangle(canvas, kRectYellow * size, {0, kBleed}, kYellow);
    rectangle(canvas, decalInfo(DecalKind::StopBar).rect, {kBleed, kBleed}, kWhite);
}

// The first stripe is also the one that crossings are laid with.
void drawCrosswalk(Canvas& canvas) {
    constexpr int kStripes = 9;
    const glm::vec4 whole = decalInfo(DecalKind::Crosswalk).rect, stripe = kRectStripe * float(kSize);
    // Leaves the same margin at the right as at the left. For instance, with a whole of 340, a
    // margin of 10 and stripes of 20, the step is 300 / 8 = 37.5 and the last stripe ends at 330.
    const float margin = stripe.x - whole.x, step = (whole.z - 2 * margin - stripe.z) / (kStripes - 1);
    for (int i = 0; i < kStripes; ++i) rectangle(canvas, stripe + glm::vec4(i * step, 0, 0, 0), {0, 3}, kWhite);
}

Outline quarterTurn(const glm::vec2& centre, float radius, float from, float to) {
    return circleOutline(centre, radius, from, to);
}

void drawArrows(Canvas& canvas) {
    const glm::vec2 ahead(0, -1);

    const Symbol straight(canvas, DecalKind::ArrowStraight);
    const float middle = straight.size().x / 2;
    // The bar ends at 70, inside the head, whose foot is at 4 + 82 = 86. The overlap leaves no
    // gap; the other arrows do the same.
    straight.band({{middle, straight.size().y - 4}, {middle, 70}}, 15);
    straight.head({middle, 4}, ahead, 82, 58);

    const Symbol right(canvas, DecalKind::ArrowRight);
    Outline way = {{42, right.size().y - 4}};
    // The arc starts at (42, 122), right above the way's first point, and ends at (102, 62), level
    // with the next one, so the bar runs on without a kink.
    for (const glm::vec2& p : quarterTurn({102, 122}, 60, kPi, 1.5f * kPi)) way.push_back(p);
    way.push_back({118, 62});
    right.band(way, 27);
    right.head({194, 62}, {1, 0}, 84, 100);

    const Symbol both(canvas, DecalKind::ArrowStraightLeft);
    both.band({{142, both.size().y - 4}, {142, 70}}, 26);
    both.head({142, 4}, ahead, 88, 84);
    // The branch starts on the stem, at the same x of 142, and leaves it along the arc from (142,
    // 218) to (92, 168).
    way = {{142, 268}};
    for (const glm::vec2& p : quarterTurn({92, 218}, 50, 0, -0.5f * kPi)) way.push_back(p);
    way.push_back({72, 168});
    both.band(way, 26);
    both.head({8, 168}, {-1, 0}, 72, 86);
}

// Road lettering is as high as its rectangle, however wide the word.
void drawWord(Canvas& canvas, const Lettering& letters, DecalKind kind, const char* word) {
    const Symbol symbol(canvas, kind);
    const glm::vec2 size = symbol.size() - 16.f;
    std::vector<Outline> shapes = letters.outlines(word, {0, 0}, 100);
    glm::vec2 low(1e9f), high(-1e9f);
    for (const Outline& shape : shapes)
        for (const glm::vec2& p : shape) {
            low = glm::min(low, p);
            high = glm::max(high, p);
        }
    // Stretches the word's bounds to fill the symbol, each axis by itself, with 8 px left free all
    // round. The 100 above therefore has no effect on the final size. The word must have some
    // width and height, or this divides by zero.
    for (Outline& shape : shapes)
        for (glm::vec2& p : shape) p = 8.f + (p - low) / (high - low) * size;
    symbol.fill(shapes);
}

void drawBicycle(Canvas& canvas) {
    const Symbol bike(canvas, DecalKind::Bike);
    constexpr float kTyre = 13, kFrame = 11;
    const glm::vec2 rear(58, 160), front(178, 160), pedals(108, 160), saddle(86, 78), steering(154, 86);
    for (const glm::vec2& hub : {rear, front}) bike.line(circleOutline(hub, 44), kTyre, true);
    bike.line({rear, pedals, steering, {94, 98}, rear}, kFrame);
    bike.line({pedals, saddle}, kFrame);
    bike.line({{68, 76}, {104, 76}}, kFrame);
    // Fork and handlebar in one stroke. At the height of `steering` it passes x = 154.8, so it
    // meets the frame at 154.
    bike.line({front, {146, 58}, {170, 52}}, kFrame);
}

// Traffic rubs the paint off the stones that stand out.
void wear(Image& image) {
    for (int y = 0; y < kSize; ++y)
        for (int x = 0; x < kSize; ++x) {
            uint8_t* pixel = image.pixel(x, y);
            if (pixel[3] == 0) continue;
            const glm::vec2 at = glm::vec2(x, y) / float(kSize);
            // The scale equals the period in both calls, so the pattern joins up at the picture's
            // edges. One cell of `stones` is 4 px wide, one of `patches` about 43.
            const float stones = tiledNoise(at * 256.f, 256, 61), patches = tiledClouds(at * 24.f, 24, 3, 65);
            const float rubbed = glm::smoothstep(0.6f, 0.85f, stones * 0.5f + patches * 0.5f);
            // Rounded to twelfths: unworn paint keeps 12/12, and fully rubbed paint 0.4 * 12 =
            // 4.8, so 5/12. A full alpha of 255 then becomes 106.
            const float left = std::round((1 - 0.6f * rubbed) * 12) / 12;
            pixel[3] = uint8_t(pixel[3] * left);
        }
}

// Clear pixels take the colour of the paint near them: it shows at the rims when the picture is scaled.
void colourClearPixels(Image& image) {
    const glm::vec4 yellow = kRectYellow * float(kSize);
    for (int y = 0; y < kSize; ++y) {
        // Whole rows turn yellow, up to 21 px above and below the line, well past its bleed of 7.
        // White markings must stay out of these rows.
        const bool nearYellow = y > yellow.y - 3 * kBleed && y < yellow.y + yellow.w + 3 * kBleed;
        const glm::vec3 colour = (nearYellow ? kYellow : kWhite).colour * 255.f;
        // Sets the painted pixels too, but leaves alpha alone, so the shapes and their wear
        // remain.
        for (int x = 0; x < kSize; ++x)
            for (int k = 0; k < 3; ++k) image.pixel(x, y)[k] = uint8_t(colour[k] + 0.5f);
    }
}

}  // namespace

Image drawStreetPaint(const std::string& fontPath) {
    Image image(kSize, kSize);
    Canvas canvas(image);
    canvas.view({0, 0}, 1);
    const Lettering letters(fontPath);
    drawLines(canvas);
    drawCrosswalk(canvas);
    drawArrows(canvas);
    drawWord(canvas, letters, DecalKind::Stop, "STOP");
    drawWord(canvas, letters, DecalKind::Slow, "SLOW");
    drawWord(canvas, letters, DecalKind::Only, "ONLY");
    drawBicycle(canvas);
    wear(image);
    colourClearPixels(image);
    return image;
}
