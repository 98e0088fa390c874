// A small map that shows the usual roads, a signalled junction and a highway on a rise.

#include <algorithm>

#include "editor/demo_map.h"
#include "editor/editor.h"
#include "model/country.h"

namespace {

struct Furniture {
    bool lightsLeft = false, lightsRight = true, treesLeft = false, treesRight = false;
};

uint32_t addRoad(Network& map, uint32_t a, uint32_t b, const char* profile, Furniture furniture = {}) {
    const uint32_t id = map.addRoad(a, b, adaptProfile(builtinProfile(profile), countryProfile(map.country)));
    Road& road = *map.road(id);
    road.lightsLeft = furniture.lightsLeft;
    road.lightsRight = furniture.lightsRight;
    road.treesLeft = furniture.treesLeft;
    road.treesRight = furniture.treesRight;
    return id;
}

void addProp(Network& map, const char* model, const glm::vec3& pos, float yaw) {
    Prop prop;
    prop.id = map.nextId++;
    prop.model = model;
    prop.pos = pos;
    prop.yaw = yaw;
    map.props.push_back(prop);
}

uint32_t addTown(Network& map) {
    const glm::vec3 places[] = {{-150, 0, 0}, {0, 0, 0},    {150, 0, 0},    {260, 0, 40},
                                {0, 0, -130}, {10, 0, 120}, {150, 0, -120}, {150, 0, 110}};
    uint32_t n[8];
    std::transform(std::begin(places), std::end(places), n, [&](const glm::vec3& p) { return map.addNode(p); });

    const Furniture dark{false, false, false, false};
    addRoad(map, n[0], n[1], "Avenue 4-lane divided", {true, true, false, false});
    addRoad(map, n[1], n[2], "Avenue 4-lane divided", {true, true, true, false});
    map.road(addRoad(map, n[2], n[3], "Country road", dark))->ctrl = {{215, 0, 5}};
    addRoad(map, n[1], n[4], "2-lane street", {false, true, false, true});
    const uint32_t boulevard = addRoad(map, n[1], n[5], "Bike boulevard");
    map.road(boulevard)->ctrl = {{25, 0, 60}};
    addRoad(map, n[2], n[6], "Residential + parking", {false, false, true, true});
    addRoad(map, n[7], n[2], "Bus corridor");
    map.node(n[1])->control = JunctionControl::Signals;
    map.node(n[2])->cornerRadius = 6;
    return boulevard;
}

void addHighway(Network& map) {
    const uint32_t a = map.addNode({-260, 0, -70}), b = map.addNode({-110, 9, -70});
    const uint32_t c = map.addNode({110, 9, -70}), d = map.addNode({300, 0, -200});
    const Furniture dark{false, false, false, false};
    map.road(addRoad(map, a, b, "Highway 3+3", dark))->lightModel = 2;
    map.road(addRoad(map, b, c, "Highway 3+3", dark))->lightModel = 2;
    map.road(addRoad(map, c, d, "Highway 3+3", dark))->ctrl = {{230, 6, -95}};
}

}  // namespace

void buildDemo(Editor& editor) {
    const uint32_t boulevard = addTown(editor.network);
    addHighway(editor.network);

    Decal slow;
    slow.id = editor.network.nextId++;
    slow.kind = DecalKind::Slow;
    slow.road = boulevard;
    slow.s = 40;
    slow.t = 1.6f;
    slow.length = 2.2f;
    editor.network.decals.push_back(slow);

    addProp(editor.network, "construction-cone", {-70, 0, 2.5f}, 90);
    addProp(editor.network, "construction-cone", {-67.5f, 0, 2.5f}, 90);
    addProp(editor.network, "construction-barrier", {-65, 0, 2.5f}, 90);
    for (int i = 0; i < 6; ++i)
        addProp(editor.network, i % 2 ? "tree_oak" : "tree_default", {14.f * i - 60, 0, 6.f * (i % 3) - 40}, 47.f * i);

    editor.camera.target = {20, 0, -10};
    editor.camera.distance = 230;
}
