#include <algorithm>
#include <cmath>
#include <glm/common.hpp>

#include "model/network.h"
#include "project/pictures.h"
#include "render/canvas.h"
#include "render/map_plan.h"

namespace {

constexpr float kMargin = 0.09f;        // of the longer side, around the maps
constexpr int kFiner = 3;               // plan pixels per picture pixel, along a side
constexpr float kGridCells = 16;        // along the longer side
const glm::vec2 kEmptySheet(800, 500);  // m

const Ink kPaper = ink(0xf4f7fb), kGrid = ink(0xdde5ee), kFrame = ink(0x2b466f);

void drawSheet(Image& image) {
    Canvas canvas(image);
    canvas.clear(kPaper);
    const float width = float(image.width), height = float(image.height), step = std::max(width, height) / kGridCells;
    for (float x = step; x < width; x += step) canvas.line({{x, 0}, {x, height}}, 1, kGrid);
    for (float y = step; y < height; y += step) canvas.line({{0, y}, {width, y}}, 1, kGrid);
}

// The map's own plan, turned as it lies in the project. It is drawn larger and then averaged: contour lines would crowd.
void drawWorld(Image& image, const ProjectWorld& world, const PlanView& view) {
    const Rect2 local = world.localRect(), rect = world.rect();
    const PlanView fine{local.min, view.scale * kFiner};
    const glm::ivec2 size = glm::max(glm::ivec2(glm::round(local.size() * fine.scale)), 1);
    Image plan(size.x, size.y);
    drawGround(plan, world.network->terrain, fine, {0, 0}, size);
    drawRoads(plan, *world.network, fine);

    const glm::vec2 from = (rect.min - view.corner) * view.scale, to = (rect.max - view.corner) * view.scale;
    for (int y = std::max(0, int(from.y)); y < std::min(image.height, int(to.y)); ++y)
        for (int x = std::max(0, int(from.x)); x < std::min(image.width, int(to.x)); ++x) {
            int sum[3] = {};
            for (int i = 0; i < kFiner * kFiner; ++i) {
                const glm::vec2 inPixel = (glm::vec2(i % kFiner, i / kFiner) + 0.5f) / float(kFiner);
                const glm::vec2 place = view.corner + (glm::vec2(x, y) + inPixel) / view.scale;
                const glm::vec2 there = (quarterTurns(-world.rotation, place - world.offset) - local.min) * fine.scale;
                const glm::ivec2 at = glm::clamp(glm::ivec2(there), glm::ivec2(0), size - 1);
                for (int k = 0; k < 3; ++k) sum[k] += plan.pixel(at.x, at.y)[k];
            }
            for (int k = 0; k < 3; ++k) image.pixel(x, y)[k] = uint8_t(sum[k] / (kFiner * kFiner));
        }
    Canvas(image).line({from, {to.x, from.y}, to, {from.x, to.y}}, 2, kFrame, true);
}

}  // namespace

Image renderBlueprintProject(const Project& project, int size) {
    Rect2 all{glm::vec2(0), kEmptySheet};
    if (!project.worlds.empty()) all = project.worlds.front().rect();
    for (const ProjectWorld& world : project.worlds) {
        const Rect2 rect = world.rect();
        all = {glm::min(all.min, rect.min), glm::max(all.max, rect.max)};
    }
    const float longer = std::max({all.size().x, all.size().y, 1.f}), margin = longer * kMargin;
    const PlanView view{all.min - margin, float(size) / (longer + 2 * margin)};
    const glm::ivec2 pixels = glm::max(glm::ivec2(glm::round((all.size() + 2 * margin) * view.scale)), 1);
    Image image(pixels.x, pixels.y);
    drawSheet(image);
    for (const ProjectWorld& world : project.worlds) drawWorld(image, world, view);
    return image;
}
