#include "render/drawings.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <glm/common.hpp>

#include "model/network.h"
#include "model/terrain_templates.h"
#include "render/canvas.h"
#include "render/map_plan.h"
#include "services/files.h"

namespace {

struct Rect {
    glm::vec2 low{0}, high{0};
    glm::vec2 size() const { return high - low; }
};

// What the picture shows: the roads with some room around them, or all of the ground when there are none.
Rect contentOf(const Network& map) {
    const Terrain& t = map.terrain;
    Rect ground{{t.originX, t.originZ}, {t.originX + (t.resX - 1) * t.cell, t.originZ + (t.resZ - 1) * t.cell}};
    if (map.roads.empty()) return ground;
    Rect roads{glm::vec2(1e9f), glm::vec2(-1e9f)};
    const auto include = [&](const glm::vec3& p) {
        roads.low = glm::min(roads.low, glm::vec2(p.x, p.z));
        roads.high = glm::max(roads.high, glm::vec2(p.x, p.z));
    };
    for (const Node& node : map.nodes) include(node.pos);
    for (const Road& road : map.roads)
        for (const glm::vec3& point : road.ctrl) include(point);
    const glm::vec2 room = glm::max(roads.size() * 0.06f, glm::vec2(25));
    return {roads.low - room, roads.high + room};
}

struct Street {
    int a, b;
    const char* profile;
    std::vector<glm::vec2> bends;
};

void build(Network& map, const std::vector<glm::vec2>& places, const std::vector<Street>& streets) {
    std::vector<uint32_t> ids;
    for (const glm::vec2& p : places) ids.push_back(map.addNode({p.x, 0, p.y}));
    for (const Street& street : streets) {
        const uint32_t id = map.addRoad(ids[street.a], ids[street.b], builtinProfile(street.profile));
        for (const glm::vec2& bend : street.bends) map.road(id)->ctrl.push_back({bend.x, 0, bend.y});
    }
}

// A small town on a river with a motorway above it.
Network illustratedTown() {
    Network map;
    map.terrain.setSize(1000, 540);
    map.terrain.originX = -500;
    map.terrain.originZ = -270;
    applyTemplate(map.terrain, MapTemplate::RiverValley, 11);
    build(map,
          {{-540, -60},
           {-210, -40},
           {60, -20},
           {540, 40},
           {-180, 250},
           {-210, -300},
           {80, 250},
           {60, -300},
           {-540, -190},
           {540, -150}},
          {{0, 1, "Avenue 4-lane divided", {{-380, -30}}},
           {1, 2, "Avenue 4-lane divided", {}},
           {2, 3, "Avenue 4-lane divided", {{260, -30}}},
           {1, 4, "2-lane street", {{-230, 100}}},
           {5, 1, "2-lane street", {}},
           {2, 6, "2-lane street", {{100, 110}}},
           {7, 2, "2-lane street", {}},
           {4, 6, "Residential + parking", {{-60, 190}}},
           {8, 9, "Highway 3+3", {{-250, -150}, {150, -190}}}});
    map.nodes[2].control = JunctionControl::Roundabout;
    map.nodes[2].roundaboutRadius = 26;
    map.nodes[2].islandRadius = 13;
    return map;
}

constexpr int kIconSizes[] = {16, 24, 32, 48, 64, 128, 256};

void put(std::string& out, uint32_t value, int bytes) {
    for (int i = 0; i < bytes; ++i) out.push_back(char(value >> (8 * i)));
}

}  // namespace

Image renderBlueprintMap(const Network& map, int size) {
    const Rect content = contentOf(map);
    const glm::vec2 extent = glm::max(content.size(), glm::vec2(1));
    const float scale = size / std::max(extent.x, extent.y);
    Image image(std::max(1, int(std::lround(extent.x * scale))), std::max(1, int(std::lround(extent.y * scale))));
    const PlanView view{content.low, scale};
    drawGround(image, map.terrain, view, {0, 0}, {image.width, image.height});
    drawRoads(image, map, view);
    return image;
}

Image renderMapIllustration(int width, int height) {
    const Network town = illustratedTown();
    Image image(width, height);
    const float scale = std::max(width / 960.f, height / 500.f);
    const PlanView view{glm::vec2(width, height) / (-2 * scale), scale};
    drawGround(image, town.terrain, view, {0, 0}, {width, height});
    drawRoads(image, town, view);
    return image;
}

// The same land cut into maps that lie side by side, one place still free.
Image renderProjectIllustration(int width, int height) {
    const Network town = illustratedTown();
    Image image(width, height);
    Canvas canvas(image);
    canvas.clear(ink(0xf4f7fb));
    const float grid = height / 12.f;
    for (float x = grid; x < width; x += grid) canvas.line({{x, 0}, {x, float(height)}}, 1, ink(0xdde5ee));
    for (float y = grid; y < height; y += grid) canvas.line({{0, y}, {float(width), y}}, 1, ink(0xdde5ee));

    const float scale = height / 540.f, gap = height * 0.018f;
    const PlanView view{glm::vec2(width, height) / (-2 * scale), scale};
    Image plan(width, height);
    drawGround(plan, town.terrain, view, {0, 0}, {width, height});
    drawRoads(plan, town, view);
    const glm::vec2 corner(width * 0.1f, height * 0.12f), cell(width * 0.8f / 3, height * 0.76f / 2);
    for (int i = 0; i < 6; ++i) {
        const glm::vec2 low = corner + cell * glm::vec2(i % 3, i / 3) + gap, high = low + cell - gap;
        const Outline frame = {low, {high.x, low.y}, high, {low.x, high.y}};
        if (i == 5) {
            canvas.fill(frame, ink(0x1c66c7, 0.08f));
            canvas.line(frame, 2, ink(0x1c66c7, 0.7f), true);
            const glm::vec2 middle = (low + high) * 0.5f;
            const float arm = cell.y * 0.12f;
            canvas.line({middle - glm::vec2(arm, 0), middle + glm::vec2(arm, 0)}, 4, ink(0x1c66c7));
            canvas.line({middle - glm::vec2(0, arm), middle + glm::vec2(0, arm)}, 4, ink(0x1c66c7));
            continue;
        }
        for (int y = int(low.y); y < int(high.y); ++y)
            std::copy(plan.pixel(int(low.x), y), plan.pixel(int(high.x), y), image.pixel(int(low.x), y));
        canvas.line(frame, 2, ink(0x2b466f), true);
    }
    return image;
}

// A K made of three roads that meet.
std::vector<std::vector<glm::vec2>> logoMarkFallback() {
    return {{{19, 8}, {19, 56}}, {{19, 39}, {46, 8}}, {{27.5f, 29.5f}, {47, 56}}};
}

Image renderIcon(int size) {
    Image image(size, size);
    Canvas canvas(image);
    canvas.view({0, 0}, size / 64.f);
    Outline plate;
    const glm::vec2 corners[] = {{50, 50}, {14, 50}, {14, 14}, {50, 14}};
    for (int i = 0; i < 4; ++i)
        for (const glm::vec2& p : circleOutline(corners[i], 13, i * 1.5707963f, (i + 1) * 1.5707963f)) plate.push_back(p);
    canvas.fill(plate, ink(0x17324f));
    for (const auto& stroke : logoMarkFallback()) canvas.line(stroke, 11, ink(0xf3f6f9));
    // The lane line is lost in the smallest icons, so it is left out there. It ends before the road that it meets.
    if (size >= 48)
        for (const auto& stroke : logoMarkFallback()) {
            const glm::vec2 a = stroke.front(), d = stroke.back() - a;
            const float length = std::hypot(d.x, d.y);
            for (float at = length - 5.5f; at > (d.x == 0 ? 0 : 6); at -= 7.5f)
                canvas.line({a + d * (at / length), a + d * ((at + 3.5f) / length)}, 1.3f, ink(0xf2a516));
        }
    return image;
}

bool saveIco(const std::string& path) {
    constexpr int kHeader = 6, kEntry = 16;
    constexpr int count = std::size(kIconSizes);
    std::string head, pictures;
    put(head, 0, 2);
    put(head, 1, 2);
    put(head, count, 2);
    for (const int size : kIconSizes) {
        const std::string png = encodePng(renderIcon(size));
        put(head, uint32_t(size % 256), 1);  // 0 stands for 256
        put(head, uint32_t(size % 256), 1);
        put(head, 0, 2);
        put(head, 1, 2);
        put(head, 32, 2);
        put(head, uint32_t(png.size()), 4);
        put(head, uint32_t(kHeader + count * kEntry + pictures.size()), 4);
        pictures += png;
    }
    return replaceFile(path, head + pictures);
}
