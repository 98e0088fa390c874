#include "render/map_plan.h"

#include <algorithm>
#include <cmath>
#include <glm/common.hpp>
#include <glm/geometric.hpp>

#include "model/network.h"
#include "model/stop.h"
#include "render/canvas.h"

namespace {

const Ink kPaper = ink(0xfafcff), kLand = ink(0xeef3ea), kHigh = ink(0xe9dfcf), kWater = ink(0xbcd9ee), kDeep = ink(0x9cc3df);
const Ink kContour = ink(0x8fa1ad), kShore = ink(0x5d8fb0), kCasing = ink(0x2b466f), kRoad = ink(0xffffff),
          kVerge = ink(0xd5dee8), kMiddleLine = ink(0x9fb0c4);
constexpr int kContourCount = 14;     // lines from the lowest to the highest ground
constexpr float kNarrowestRoad = 2;   // px
constexpr float kFineDrawing = 0.9f;  // px per metre from which verges and lane lines can be told apart

// A round contour interval for a range of heights; 0 for flat ground.
float contourStep(float range) {
    if (range < 0.5f) return 0;
    const float raw = range / kContourCount, power = std::pow(10.f, std::floor(std::log10(raw)));
    for (const float factor : {1.f, 2.f, 5.f})
        if (raw <= factor * power) return factor * power;
    return 10 * power;
}

struct RoadLine {
    Outline points;
    float outer, carriageway;  // m
    float height;
};

std::vector<RoadLine> roadLines(const Network& map) {
    const Network::IndexScope index(map);
    std::vector<RoadLine> lines;
    for (const Road& road : map.roads) {
        if (stopWanted()) return {};
        RoadLine line;
        float left = 0, right = 0, height = 0;
        road.profile.carriageway(left, right);
        const float middle = (left + right) / 2;
        for (const CurveSample& sample : map.roadCurve(road).samples) {
            const glm::vec3 p = sample.pos + sample.side * middle;
            line.points.push_back({p.x, p.z});
            height = std::max(height, p.y);
        }
        line.outer = road.profile.width();
        line.carriageway = right - left;
        line.height = height;
        if (line.points.size() > 1) lines.push_back(std::move(line));
    }
    // Bridges are drawn over what they cross.
    std::stable_sort(lines.begin(), lines.end(), [](const RoadLine& a, const RoadLine& b) { return a.height < b.height; });
    return lines;
}

void drawRoundabouts(Canvas& canvas, const Network& map, float pixel) {
    for (const Node& node : map.nodes) {
        if (node.control != JunctionControl::Roundabout || map.degree(node.id) < 2) continue;
        const glm::vec2 centre(node.pos.x, node.pos.z);
        canvas.disc(centre, node.roundaboutRadius + 1.2f * pixel, kCasing);
        canvas.disc(centre, node.roundaboutRadius, kRoad);
        canvas.disc(centre, node.islandRadius, kCasing);
        canvas.disc(centre, std::max(0.f, node.islandRadius - pixel), kLand);
    }
}

}  // namespace

void drawGround(Image& image, const Terrain& terrain, const PlanView& view, const glm::ivec2& topLeft,
                const glm::ivec2& bottomRight) {
    const float range = terrain.maxH - terrain.minH, step = contourStep(range);
    const auto height = [&](int x, int y) {
        const glm::vec2 p = view.corner + glm::vec2(x, y) / view.scale;
        return terrain.heightAt(p.x, p.y);
    };
    for (int y = std::max(0, topLeft.y); y < std::min(image.height, bottomRight.y); ++y)
        for (int x = std::max(0, topLeft.x); x < std::min(image.width, bottomRight.x); ++x) {
            const glm::vec2 p = view.corner + (glm::vec2(x, y) + 0.5f) / view.scale;
            const float h = height(x, y), right = height(x + 1, y), below = height(x, y + 1), level = terrain.waterAt(p.x, p.y);
            const bool wet = level > h;
            glm::vec3 colour;
            if (wet) {
                colour = glm::mix(kWater.colour, kDeep.colour, std::clamp((level - h) / 12, 0.f, 1.f));
            } else {
                const float high =
                    range > 0 ? std::clamp((h - std::max(0.f, terrain.minH)) / std::max(range, 40.f), 0.f, 1.f) : 0;
                // Light from the north-west, as on every map.
                const float slope = (right - h + below - h) * view.scale;
                colour = glm::mix(kLand.colour, kHigh.colour, high) * std::clamp(1 + slope * 0.35f, 0.78f, 1.05f);
                if (step > 0 &&
                    (std::floor(h / step) != std::floor(right / step) || std::floor(h / step) != std::floor(below / step)))
                    colour = glm::mix(colour, kContour.colour, 0.4f);
            }
            const glm::vec2 next = view.corner + (glm::vec2(x + 1, y + 1) + 0.5f) / view.scale;
            if (wet != (terrain.waterAt(next.x, next.y) > height(x + 1, y + 1))) colour = glm::mix(colour, kShore.colour, 0.6f);
            uint8_t* pixel = image.pixel(x, y);
            for (int k = 0; k < 3; ++k) pixel[k] = uint8_t(std::clamp(colour[k], 0.f, 1.f) * 255 + 0.5f);
            pixel[3] = 255;
        }
}

void drawRoads(Image& image, const Network& map, const PlanView& view) {
    Canvas canvas(image);
    canvas.view(-view.corner * view.scale, view.scale);
    const float pixel = 1 / view.scale;
    const bool fine = view.scale > kFineDrawing;
    const std::vector<RoadLine> lines = roadLines(map);
    const auto width = [&](const RoadLine& line) {
        return std::max(fine ? line.outer : line.carriageway, kNarrowestRoad * pixel);
    };

    // All casings first: where roads meet, their surfaces run together.
    const auto drawAll = [&](float wider, const auto& colour) {
        for (const RoadLine& line : lines)
            if (!stopWanted()) canvas.line(line.points, width(line) + wider, colour);
    };
    drawAll(2 * pixel, kCasing);
    drawAll(0, fine ? kVerge : kRoad);
    if (fine) {
        for (const RoadLine& line : lines) {
            canvas.line(line.points, line.carriageway, kRoad);
            canvas.line(line.points, pixel, kMiddleLine);
        }
    }
    const Network::IndexScope index(map);
    drawRoundabouts(canvas, map, pixel);
}
