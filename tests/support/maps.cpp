#include "support/maps.h"

#include <algorithm>
#include <cmath>

namespace {

Profile street() { return builtinProfiles().front(); }

// A ridge from north to south, `height` at its crest.
void raiseRidge(Terrain& terrain, float crestX, float height, float halfWidth) {
    float* heights = terrain.mutableData();
    for (int z = 0; z < terrain.resZ; ++z)
        for (int x = 0; x < terrain.resX; ++x) {
            const float away = (terrain.originX + x * terrain.cell - crestX) / halfWidth;
            heights[size_t(z) * terrain.resX + x] = height * std::max(0.0f, 1 - away * away);
        }
    terrain.updateBounds();
}

}  // namespace

Profile lanesProfile(const std::vector<int>& dirs) {
    Profile profile;
    for (int dir : dirs) {
        Lane lane;
        lane.dir = dir;
        profile.lanes.push_back(lane);
    }
    profile.fixup();
    return profile;
}

Network crossingMap(int arms) {
    Network map;
    const uint32_t centre = map.addNode({0, 0, 0});
    for (int i = 0; i < arms; ++i) {
        const float angle = 6.2831853f * i / arms;
        const uint32_t outer = map.addNode({-100 * std::cos(angle), 0, -100 * std::sin(angle)});
        map.addRoad(outer, centre, street());
    }
    return map;
}

Network roundaboutMap(int arms) {
    Network map = crossingMap(arms);
    map.nodes.front().control = JunctionControl::Roundabout;
    return map;
}

Network splitMap() {
    Network map;
    const uint32_t fork = map.addNode({0, 0, 0});
    const uint32_t west = map.addNode({-150, 0, 0}), left = map.addNode({150, 0, -30}), right = map.addNode({150, 0, 30});
    const uint32_t trunk = map.addRoad(west, fork, lanesProfile({1, 1}));
    map.road(map.addRoad(fork, left, lanesProfile({1})))->offA = -1.75f;
    map.road(map.addRoad(fork, right, lanesProfile({1})))->offA = 1.75f;
    map.node(fork)->split = true;
    map.node(fork)->trunk = trunk;
    return map;
}

Network bridgeMap() {
    Network map;
    const uint32_t west = map.addNode({0, 0, 0}), east = map.addNode({300, 0, 0});
    const uint32_t north = map.addNode({150, 0, -100}), south = map.addNode({150, 0, 100});
    const uint32_t over = map.addRoad(west, east, street());
    map.road(over)->ctrl = {{110, 8, 0}, {190, 8, 0}};
    map.addRoad(north, south, street());
    return map;
}

Network tunnelMap() {
    Network map;
    raiseRidge(map.terrain, 200, 30, 120);
    const uint32_t west = map.addNode({0, 0, 0}), east = map.addNode({400, 0, 0});
    const uint32_t road = map.addRoad(west, east, street());
    Tunnel tunnel;
    tunnel.id = map.nextId++;
    tunnel.road = road;
    tunnel.s0 = 100;
    tunnel.s1 = 300;
    map.tunnels.push_back(tunnel);
    return map;
}

Network cityMap(int n) {
    Network map;
    const Profile profile = street();
    std::vector<uint32_t> nodes;
    for (int row = 0; row < n; ++row)
        for (int column = 0; column < n; ++column) nodes.push_back(map.addNode({100.0f * column, 0, 100.0f * row}));
    for (int row = 0; row < n; ++row)
        for (int column = 0; column < n; ++column) {
            const uint32_t here = nodes[row * n + column];
            if (column + 1 < n) map.addRoad(here, nodes[row * n + column + 1], profile);
            if (row + 1 < n) map.addRoad(here, nodes[(row + 1) * n + column], profile);
        }
    return map;
}
