#include <algorithm>
#include <cmath>
#include <glm/common.hpp>
#include <glm/geometric.hpp>

#include "model/network.h"
#include "model/terrain_grid.h"
#include "project/pictures.h"
#include "render/canvas.h"

namespace {

constexpr int kSmallestSide = 8;                                   // px
constexpr float kNarrowestRoad = 1.2f;                             // px
constexpr float kBrownHeight = 40;                                 // m
constexpr float kSeabedDepth = 10;                                 // m below zero
constexpr float kDeepWater = 4;                                    // m
constexpr glm::vec3 kLight{-0.5366563f, 0.7155418f, -0.4472136f};  // from the north-west, of unit length
constexpr glm::vec3 kLow{0.42f, 0.62f, 0.3f}, kHigh{0.62f, 0.56f, 0.44f}, kSeabed{0.45f, 0.4f, 0.3f};
constexpr glm::vec3 kShallow{0.35f, 0.62f, 0.8f}, kDeep{0.12f, 0.32f, 0.55f};
constexpr glm::vec3 kVerge{0.78f, 0.78f, 0.76f}, kCarriageway{0.25f, 0.26f, 0.28f};
constexpr glm::vec3 kTree{0.12f, 0.3f, 0.12f};

// At the edge that of the ground beside it: beyond there is none.
glm::vec3 normalAt(const Terrain& terrain, const glm::vec2& p) {
    const Extent extent = extentOf(terrain);
    const glm::vec2 low = extent.min + terrain.cell, high = glm::max(low, extent.max - terrain.cell);
    const glm::vec2 inside = glm::clamp(p, low, high);
    return terrain.normalAt(inside.x, inside.y);
}

glm::vec3 groundColour(const Terrain& terrain, const glm::vec2& p) {
    const float height = terrain.heightAt(p.x, p.y), water = terrain.waterAt(p.x, p.y);
    if (water > height) return glm::mix(kShallow, kDeep, std::min((water - height) / kDeepWater, 1.f));
    glm::vec3 colour = glm::mix(kLow, kHigh, std::clamp(height / kBrownHeight, 0.f, 1.f));
    if (height < -0.5f) colour = glm::mix(colour, kSeabed, std::min(-height / kSeabedDepth, 1.f));
    const float shade = 0.75f + 0.7f * (glm::dot(normalAt(terrain, p), kLight) - 0.8f);
    return colour * std::clamp(shade, 0.5f, 1.2f);
}

void put(uint8_t* pixel, const glm::vec3& colour) {
    for (int k = 0; k < 3; ++k) pixel[k] = uint8_t(std::clamp(colour[k], 0.f, 1.f) * 255);
    pixel[3] = 255;
}

void drawRoadLines(Image& image, const Network& map, const glm::vec2& corner, float scale) {
    struct Line {
        Outline points;
        float width, carriageway;
    };
    const Network::IndexScope index(map);
    std::vector<Line> lines;
    for (const Road& road : map.roads) {
        float left = 0, right = 0;
        road.profile.carriageway(left, right);
        Line& line = lines.emplace_back(Line{{}, road.profile.width(), right - left});
        for (const CurveSample& sample : map.roadCurve(road).samples) line.points.push_back(inPlan(sample.pos));
    }
    Canvas canvas(image);
    canvas.view(-corner * scale, scale);
    const float narrowest = kNarrowestRoad / scale;
    for (const Line& line : lines) canvas.line(line.points, std::max(line.width, narrowest), {kVerge, 1});
    for (const Line& line : lines) canvas.line(line.points, std::max(line.carriageway, narrowest), {kCarriageway, 1});
}

void drawProps(Image& image, const Network& map, const glm::vec2& corner, float scale) {
    for (const Prop& prop : map.props) {
        const glm::vec2 at = (inPlan(prop.pos) - corner) * scale;
        if (!(at.x >= 0 && at.y >= 0 && at.x < image.width && at.y < image.height)) continue;
        uint8_t* pixel = image.pixel(int(at.x), int(at.y));
        put(pixel, 0.2f * glm::vec3(pixel[0], pixel[1], pixel[2]) / 255.f + 0.8f * kTree);
    }
}

}  // namespace

Image renderMinimap(const Network& map, int size) {
    const Extent extent = extentOf(map.terrain);
    const glm::vec2 metres = extent.max - extent.min;
    const float scale = float(size) / std::max(metres.x, metres.y);
    const auto side = [&](float length) { return std::max(kSmallestSide, int(std::lround(length * scale))); };
    Image image(side(metres.x), side(metres.y));
    for (int y = 0; y < image.height; ++y)
        for (int x = 0; x < image.width; ++x)
            put(image.pixel(x, y), groundColour(map.terrain, extent.min + (glm::vec2(x, y) + 0.5f) / scale));
    drawRoadLines(image, map, extent.min, scale);
    drawProps(image, map, extent.min, scale);
    return image;
}
