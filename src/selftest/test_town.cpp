#include "selftest/test_town.h"

#include <algorithm>
#include <cmath>

#include "model/catalog.h"
#include "model/terrain_sculpt.h"

namespace {

constexpr int kGrid = 6;        // nodes along a side
constexpr float kBlock = 110;   // m between them
constexpr float kFirst = -330;  // m, place of the first row and column
constexpr size_t kMostProps = 16;
constexpr char kBuildingPack[] = "quarro_city-kit-commercial";

void shapeGround(Terrain& terrain) {
    terrain.originX = terrain.originZ = -600;
    terrain.setSize(1200, 1200);
    sculptBrush(terrain, {380, -380}, 140, SculptMode::Raise, 30, 0);

    float* heights = terrain.mutableData();
    float* water = terrain.mutableWater();
    for (int row = 0; row < terrain.resZ; ++row)
        for (int column = 0; column < terrain.resX; ++column) {
            const float x = terrain.originX + column * terrain.cell, z = terrain.originZ + row * terrain.cell;
            if (std::hypot(x + 420, z - 420) >= 110) continue;
            water[row * terrain.resX + column] = 0.6f;
            heights[row * terrain.resX + column] = -2;
        }
    terrain.updateBounds();
}

void layStreets(Network& town) {
    uint32_t nodes[kGrid][kGrid];
    for (int r = 0; r < kGrid; ++r)
        for (int c = 0; c < kGrid; ++c) nodes[r][c] = town.addNode({kFirst + c * kBlock, 0, kFirst + r * kBlock});
    const Profile avenue = builtinProfile("Avenue 4-lane divided"), street = builtinProfile("2-lane street");
    const auto lay = [&](uint32_t a, uint32_t b, bool wide, bool trees) {
        Road& road = *town.road(town.addRoad(a, b, wide ? avenue : street));
        road.treesLeft = road.treesRight = trees;
    };
    for (int r = 0; r < kGrid; ++r)
        for (int c = 0; c < kGrid; ++c) {
            const bool trees = r % 3 == 0 || c % 3 == 0;
            if (c + 1 < kGrid) lay(nodes[r][c], nodes[r][c + 1], r % 3 == 0, trees);
            if (r + 1 < kGrid) lay(nodes[r][c], nodes[r + 1][c], c % 3 == 0, trees);
        }
    for (size_t i = 0; i < town.nodes.size(); i += 2) town.nodes[i].control = JunctionControl::Signals;
}

void placeBuildings(Network& town) {
    for (const CatalogEntry& entry : catalog()) {
        if (town.props.size() == kMostProps) return;
        if (entry.key.find(kBuildingPack) == std::string::npos) continue;
        const int k = int(town.props.size());
        Prop prop;
        prop.id = town.nextId++;
        prop.model = entry.key;
        prop.pos = {(k % 4) * kBlock - 235, 0, (k / 4) * kBlock - 235};
        town.props.push_back(prop);
    }
}

void digTunnel(Network& town) {
    const uint32_t a = town.addNode({250, 0, -380}), b = town.addNode({520, 0, -380});
    Tunnel tunnel;
    tunnel.road = town.addRoad(a, b, builtinProfile("2-lane street"));
    tunnel.id = town.nextId++;
    tunnel.s0 = 70;
    tunnel.s1 = 200;
    town.tunnels.push_back(tunnel);
}

}  // namespace

void buildTestTown(Network& town) {
    shapeGround(town.terrain);
    layStreets(town);
    placeBuildings(town);
    digTunnel(town);
}

RenderSettings lookSettings(const TownLook& look) {
    RenderSettings settings;
    settings.linework = look.linework;
    settings.view2D = look.view2D;
    settings.semantic = look.semantic;
    return settings;
}

Camera lookCamera(const TownLook& look) {
    Camera camera;
    camera.yaw = look.view2D ? 0 : 0.5236f;
    camera.pitch = 0.610865f;
    camera.distance = 380;
    camera.topDown = look.view2D;
    if (look.view2D) camera.halfHeight = 280;
    return camera;
}
