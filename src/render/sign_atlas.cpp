#include "render/sign_atlas.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <map>

#include "model/sign_catalogue.h"
#include "render/canvas.h"

// Faces after the German road traffic signs. Every face is drawn in a square of 100 x 100, y down.
namespace {

const Ink kWhite = ink(0xf7f7f5), kBlack = ink(0x16181a), kRed = ink(0xc1121c), kBlue = ink(0x0b56a4), kYellow = ink(0xf7ba0b),
          kGreen = ink(0x14894e), kGrey = ink(0x8c9094);
constexpr glm::vec2 kMiddle(50, 50);
constexpr float kPi = 3.14159265f;

struct Painter {
    Canvas& canvas;
    const Lettering& letters;

    void fill(const Outline& shape, const Ink& colour) const { canvas.fill(shape, colour); }
    void line(const Outline& points, float width, const Ink& colour) const { canvas.line(points, width, colour); }
    void text(const std::string& words, const glm::vec2& at, float height, const Ink& colour) const {
        canvas.fill(letters.outlines(words, at, height), colour);
    }
};

// A shape with rounded corners around its middle.
Outline rounded(const Outline& shape, float radius) {
    Outline out;
    const size_t n = shape.size();
    for (size_t i = 0; i < n; ++i) {
        const glm::vec2 corner = shape[i];
        const auto towards = [&](const glm::vec2& other) {
            const glm::vec2 d = other - corner;
            return corner + d * (radius / std::hypot(d.x, d.y));
        };
        const glm::vec2 from = towards(shape[(i + n - 1) % n]), to = towards(shape[(i + 1) % n]);
        for (int step = 0; step <= 6; ++step) {
            const float t = step / 6.f;
            out.push_back(from * ((1 - t) * (1 - t)) + corner * (2 * t * (1 - t)) + to * (t * t));
        }
    }
    return out;
}

Outline regular(int corners, float radius, float first) {
    Outline out;
    for (int i = 0; i < corners; ++i) {
        const float angle = first + 2 * kPi * i / corners;
        out.push_back(kMiddle + radius * glm::vec2(std::cos(angle), std::sin(angle)));
    }
    return out;
}

// An arrow of a given shaft width; the head takes the last part of the way.
void arrow(const Painter& p, const Outline& way, float width, const Ink& colour) {
    const glm::vec2 tip = way.back(), before = way[way.size() - 2];
    const glm::vec2 along = (tip - before) / std::hypot(tip.x - before.x, tip.y - before.y), across(-along.y, along.x);
    Outline shaft = way;
    shaft.back() = tip - along * (width * 1.4f);
    for (size_t i = 0; i + 1 < shaft.size(); ++i) {
        const glm::vec2 a = shaft[i], b = shaft[i + 1];
        const glm::vec2 d = (b - a) / std::hypot(b.x - a.x, b.y - a.y), side = glm::vec2(-d.y, d.x) * (width / 2);
        p.fill({a + side, b + side, b - side, a - side}, colour);
        if (i > 0) p.canvas.disc(a, width / 2, colour);
    }
    const glm::vec2 foot = tip - along * (width * 1.5f);
    p.fill({tip, foot + across * (width * 1.25f), foot - across * (width * 1.25f)}, colour);
}

void redRing(const Painter& p, const Ink& field) {
    p.canvas.disc(kMiddle, 48, kWhite);
    p.canvas.disc(kMiddle, 46.5f, kRed);
    p.canvas.disc(kMiddle, 36, field);
}

void blueDisc(const Painter& p) {
    p.canvas.disc(kMiddle, 48, kWhite);
    p.canvas.disc(kMiddle, 46, kBlue);
}

void blueSquare(const Painter& p) {
    p.fill(rounded({{3, 3}, {97, 3}, {97, 97}, {3, 97}}, 8), kWhite);
    p.fill(rounded({{6, 6}, {94, 6}, {94, 94}, {6, 94}}, 6), kBlue);
}

void warning(const Painter& p) {
    p.fill(rounded({{50, 4}, {99, 91}, {1, 91}}, 9), kWhite);
    p.fill(rounded({{50, 7}, {96, 89}, {4, 89}}, 8), kRed);
    p.fill(rounded({{50, 24}, {81.5f, 80}, {18.5f, 80}}, 3), kWhite);
}

// Five thin strokes from bottom left to top right, as on every sign that ends something.
void endStrokes(const Painter& p, float reach, const Ink& colour) {
    for (int i = -2; i <= 2; ++i) {
        const glm::vec2 shift = glm::vec2(1, 1) * (i * 3.6f);
        p.line({kMiddle + shift + glm::vec2(-reach, reach), kMiddle + shift + glm::vec2(reach, -reach)}, 2.1f, colour);
    }
}

// A walking person, `size` high, with the feet at a point.
void person(const Painter& p, const glm::vec2& feet, float size, const Ink& colour, bool leftwards = false) {
    const auto at = [&](float x, float y) { return feet + glm::vec2(leftwards ? -x : x, y) * size; };
    p.canvas.disc(at(0.06f, -0.9f), size * 0.1f, colour);
    p.line({at(0.03f, -0.72f), at(0, -0.45f)}, size * 0.17f, colour);
    p.line({at(0, -0.42f), at(0.13f, -0.22f), at(0.17f, -0.01f)}, size * 0.1f, colour);
    p.line({at(0, -0.42f), at(-0.08f, -0.2f), at(-0.24f, -0.03f)}, size * 0.1f, colour);
    p.line({at(0.04f, -0.71f), at(0.17f, -0.55f), at(0.27f, -0.46f)}, size * 0.07f, colour);
    p.line({at(0.02f, -0.71f), at(-0.14f, -0.56f), at(-0.18f, -0.42f)}, size * 0.07f, colour);
}

void car(const Painter& p, float x, float y, float size, const Ink& colour) {
    const auto at = [&](float dx, float dy) { return glm::vec2(x, y) + glm::vec2(dx, dy) * size; };
    p.fill(rounded({at(-0.3f, -0.5f), at(0.3f, -0.5f), at(0.42f, -0.1f), at(-0.42f, -0.1f)}, size * 0.07f), colour);
    p.fill(rounded({at(-0.5f, -0.12f), at(0.5f, -0.12f), at(0.5f, 0.3f), at(-0.5f, 0.3f)}, size * 0.07f), colour);
    p.fill({at(-0.46f, 0.25f), at(-0.26f, 0.25f), at(-0.26f, 0.48f), at(-0.46f, 0.48f)}, colour);
    p.fill({at(0.26f, 0.25f), at(0.46f, 0.25f), at(0.46f, 0.48f), at(0.26f, 0.48f)}, colour);
    p.fill({at(-0.23f, -0.4f), at(0.23f, -0.4f), at(0.3f, -0.14f), at(-0.3f, -0.14f)}, kWhite);
}

void bicycle(const Painter& p) {
    const glm::vec2 rear(37, 68), front(63, 68), saddle(44, 52), bars(59, 50), pedals(48.5f, 67);
    p.canvas.ring(rear, 9, 2.4f, kBlack);
    p.canvas.ring(front, 9, 2.4f, kBlack);
    p.line({rear, saddle, pedals, rear}, 2.4f, kBlack);
    p.line({saddle + glm::vec2(1, 3), bars + glm::vec2(0.5f, 3), pedals}, 2.4f, kBlack);
    p.line({front, bars, bars + glm::vec2(-3, -2.5f)}, 2.4f, kBlack);
    p.line({saddle + glm::vec2(-3.5f, -1.5f), saddle + glm::vec2(3, -1.5f)}, 3, kBlack);
}

void lamps(const Painter& p, const glm::vec2& top, float gap, float radius) {
    const Ink colours[] = {kRed, kYellow, kGreen};
    for (int i = 0; i < 3; ++i) p.canvas.disc(top + glm::vec2(0, i * gap), radius, colours[i]);
}

void stop(const Painter& p) {
    p.fill(regular(8, 51, kPi / 8), kWhite);
    p.fill(regular(8, 48.5f, kPi / 8), kRed);
    p.text("STOP", kMiddle, 22, kWhite);
}

void giveWay(const Painter& p) {
    p.fill(rounded({{50, 96}, {1, 9}, {99, 9}}, 9), kWhite);
    p.fill(rounded({{50, 93}, {4, 11}, {96, 11}}, 8), kRed);
    p.fill(rounded({{50, 75}, {19, 20}, {81, 20}}, 3), kWhite);
}

void priorityRoad(const Painter& p) {
    p.fill(rounded({{50, 1}, {99, 50}, {50, 99}, {1, 50}}, 7), kBlack);
    p.fill(rounded({{50, 2.5f}, {97.5f, 50}, {50, 97.5f}, {2.5f, 50}}, 7), kWhite);
    p.fill(rounded({{50, 19}, {81, 50}, {50, 81}, {19, 50}}, 3), kBlack);
    p.fill(rounded({{50, 20.5f}, {79.5f, 50}, {50, 79.5f}, {20.5f, 50}}, 3), kYellow);
}

void roundabout(const Painter& p) {
    blueDisc(p);
    for (int i = 0; i < 3; ++i) {
        const float from = 2 * kPi * i / 3 - 0.35f;
        Outline way = circleOutline(kMiddle, 25, from, from - 1.55f);  // against the clock, as traffic keeps right
        p.canvas.line(way, 8, kWhite);
        const glm::vec2 end = way.back(), radial = (end - kMiddle) / 25.f, ahead(radial.y, -radial.x);
        p.fill({end + ahead * 13.f, end + radial * 10.f, end - radial * 10.f}, kWhite);
    }
}

void oneWay(const Painter& p) {
    p.fill(rounded({{1, 30}, {99, 30}, {99, 70}, {1, 70}}, 4), kWhite);
    p.fill(rounded({{2.5f, 31.5f}, {97.5f, 31.5f}, {97.5f, 68.5f}, {2.5f, 68.5f}}, 3), kBlue);
    p.fill({{7, 43}, {72, 43}, {72, 35}, {94, 50}, {72, 65}, {72, 57}, {7, 57}}, kWhite);
    p.text(
        "Einbahnstra\xdf"
        "e",
        {40, 50}, 6.5f, kBlue);
}

void crossing(const Painter& p) {
    blueSquare(p);
    p.fill({{50, 13}, {90, 84}, {10, 84}}, kWhite);
    for (int i = 0; i < 5; ++i) {
        const float x = 22 + i * 12.f;
        p.fill({{x + (50 - x) * 0.12f, 74}, {x + 6 + (50 - x) * 0.12f, 74}, {x + 6, 82}, {x, 82}}, kBlack);
    }
    person(p, {50, 76}, 42, kBlack, true);
}

void roadWorks(const Painter& p) {
    warning(p);
    p.canvas.disc({47, 43}, 4.2f, kBlack);
    p.line({{45, 50}, {41, 62}}, 7, kBlack);
    p.line({{41, 62}, {47, 69}, {46, 78}}, 4.5f, kBlack);
    p.line({{41, 62}, {36, 70}, {33, 78}}, 4.5f, kBlack);
    p.line({{46, 50}, {53, 57}, {57, 56}}, 3.5f, kBlack);
    p.line({{47, 52}, {62, 70}}, 2.2f, kBlack);
    p.fill({{56, 78}, {73, 78}, {68, 70}, {62, 69}}, kBlack);
}

void trafficLight(const Painter& p) {
    p.fill(rounded({{30, 3}, {70, 3}, {70, 97}, {30, 97}}, 9), kBlack);
    lamps(p, {50, 20}, 30, 12.5f);
}

void speedLimit(const Painter& p, int value) {
    redRing(p, kWhite);
    p.text(std::to_string(value), kMiddle, value < 100 ? 33 : 26, kBlack);
}

void endSpeedLimit(const Painter& p, int value) {
    p.canvas.disc(kMiddle, 48, kBlack);
    p.canvas.disc(kMiddle, 46.5f, kWhite);
    p.text(std::to_string(value), kMiddle, value < 100 ? 33 : 26, kGrey);
    endStrokes(p, 30, kBlack);
}

const std::map<std::string, std::function<void(const Painter&)>> kFaces = {
    {"stop", stop},
    {"give_way", giveWay},
    {"priority_road", priorityRoad},
    {"end_priority_road", [](const Painter& p) { priorityRoad(p), endStrokes(p, 22, kBlack); }},
    {"priority_next",
     [](const Painter& p) {
         warning(p);
         p.fill({{50, 33}, {57, 45}, {53.5f, 45}, {53.5f, 77}, {46.5f, 77}, {46.5f, 45}, {43, 45}}, kBlack);
         p.fill({{33, 58}, {67, 58}, {67, 62}, {33, 62}}, kBlack);
     }},
    {"speed_limit", [](const Painter& p) { speedLimit(p, 50); }},
    {"end_speed_limit", [](const Painter& p) { endSpeedLimit(p, 50); }},
    {"no_entry",
     [](const Painter& p) {
         p.canvas.disc(kMiddle, 48, kWhite);
         p.canvas.disc(kMiddle, 46.5f, kRed);
         p.fill({{15, 41}, {85, 41}, {85, 59}, {15, 59}}, kWhite);
     }},
    {"no_vehicles", [](const Painter& p) { redRing(p, kWhite); }},
    {"no_overtaking", [](const Painter& p) { redRing(p, kWhite), car(p, 34, 51, 28, kRed), car(p, 66, 51, 28, kBlack); }},
    {"no_stopping",
     [](const Painter& p) {
         redRing(p, kBlue);
         p.line({{26, 26}, {74, 74}}, 9, kRed);
         p.line({{74, 26}, {26, 74}}, 9, kRed);
     }},
    {"no_parking",
     [](const Painter& p) {
         redRing(p, kBlue), p.line({{26, 26}, {74, 74}}, 9, kRed);
     }},
    {"ahead_only",
     [](const Painter& p) {
         blueDisc(p), arrow(p, {{50, 82}, {50, 16}}, 13, kWhite);
     }},
    {"turn_left",
     [](const Painter& p) {
         blueDisc(p), arrow(p, {{84, 50}, {14, 50}}, 13, kWhite);
     }},
    {"turn_right",
     [](const Painter& p) {
         blueDisc(p), arrow(p, {{16, 50}, {86, 50}}, 13, kWhite);
     }},
    {"keep_right",
     [](const Painter& p) {
         blueDisc(p), arrow(p, {{27, 27}, {75, 75}}, 13, kWhite);
     }},
    {"roundabout", roundabout},
    {"one_way", oneWay},
    {"pedestrian_crossing", crossing},
    {"parking", [](const Painter& p) { blueSquare(p), p.text("P", kMiddle, 58, kWhite); }},
    {"danger",
     [](const Painter& p) {
         warning(p);
         p.fill({{45, 35}, {55, 35}, {52.5f, 63}, {47.5f, 63}}, kBlack);
         p.canvas.disc({50, 71}, 4.6f, kBlack);
     }},
    {"pedestrians",
     [](const Painter& p) {
         warning(p), person(p, {50, 78}, 44, kBlack, true);
     }},
    {"children",
     [](const Painter& p) {
         warning(p), person(p, {42, 78}, 38, kBlack, true), person(p, {62, 78}, 28, kBlack, true);
     }},
    {"cyclists", [](const Painter& p) { warning(p), bicycle(p); }},
    {"road_works", roadWorks},
    {"signals_ahead",
     [](const Painter& p) {
         warning(p), lamps(p, {50, 43}, 14, 5.6f);
     }},
    {"traffic_light", trafficLight},
};

}  // namespace

Image renderSignAtlas(const std::string& fontPath, int cellPx) {
    const std::vector<SignDef>& kinds = signCatalogue();
    const float cell = signAtlasRect(0, 0).z;  // as a part of the atlas
    const int size = int(std::lround(1 / cell)) * cellPx;
    Image atlas(size, size);
    Canvas canvas(atlas);
    const Lettering letters(fontPath);
    const Painter painter{canvas, letters};

    const auto aim = [&](const glm::vec4& rect) {
        // A little smaller than its cell: neighbours must not shine in when the atlas is shrunk.
        const float margin = cellPx * 0.02f;
        canvas.view(glm::vec2(rect.x, rect.y) * float(size) + margin, (cellPx - 2 * margin) / 100);
    };
    const float side = std::round(1 / cell);
    for (int kind = 0; kind < int(kinds.size()); ++kind) {
        const auto face = kFaces.find(kinds[kind].id);
        if (face == kFaces.end()) continue;
        aim({std::fmod(float(kind), side) * cell, std::floor(kind / side) * cell, cell, cell});
        face->second(painter);
    }
    const struct {
        const char* id;
        void (*paint)(const Painter&, int);
    } speedSigns[] = {{"speed_limit", speedLimit}, {"end_speed_limit", endSpeedLimit}};
    for (const auto& sign : speedSigns)
        for (const int value : signSpeedValues(signIndex(sign.id))) {
            aim(signAtlasRect(signIndex(sign.id), float(value)));
            sign.paint(painter, value);
        }
    return atlas;
}
