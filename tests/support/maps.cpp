#include "support/maps.h"

#include <algorithm>
#include <cmath>

namespace {

Profile street() { return builtinProfiles().front(); }

// A ridge from north to south, `height` at its crest.
void raiseRidge(Terrain& terrain, float crestX, float height, float halfWidth) {
    setGround(terrain, [=](float x, float) {
        const float away = (x - crestX) / halfWidth;
        return height * std::max(0.0f, 1 - away * away);
    });
}

template <class Element>
Element& addElement(Network& map, std::vector<Element>& list, uint32_t road) {
    Element& element = list.emplace_back();
    element.id = map.nextId++;
    element.road = road;
    return element;
}

void nameRoad(Node& node, uint32_t road, int lane) {
    node.banned.push_back({road, road});
    node.links.push_back({road, road, lane, lane});
    node.rules.push_back({road, Node::Rule::GiveWay});
    node.phases.emplace_back().roads = {road};
    node.program.groups.emplace_back().roads = {road};
    node.program.detectors.emplace_back().road = road;
    node.program.detectors.back().lane = lane;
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

void addClosedLane(Profile& profile, int at) {
    const float half = profile.lanes[at].width / 2;
    profile.insertLane(at, profile.lanes[at], Marking::DashedWhite);
    profile.shape.clear();
    for (int i = 0; i <= laneCount(profile); ++i) profile.shape.push_back({{0, i <= at ? half : -half}});
}

Network joinedRoads(const Profile& west, const Profile& east, bool headOn, float length) {
    Network map;
    const uint32_t middle = map.addNode({0, 0, 0}), from = map.addNode({-length, 0, 0}), to = map.addNode({length, 0, 0});
    map.addRoad(from, middle, west);
    if (headOn)
        map.addRoad(to, middle, east);
    else
        map.addRoad(middle, to, east);
    return map;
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

void setGround(Terrain& terrain, const Height& height) {
    float* sample = terrain.mutableData();
    for (int z = 0; z < terrain.resZ; ++z)
        for (int x = 0; x < terrain.resX; ++x)
            *sample++ = height(terrain.originX + terrain.cell * float(x), terrain.originZ + terrain.cell * float(z));
    terrain.updateBounds();
}

void raiseGround(Terrain& terrain, float height) {
    setGround(terrain, [height](float, float) { return height; });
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

Network dividedCrossingMap(float apart) {
    Network map;
    const glm::vec3 corners[] = {{0, 0, 0}, {apart, 0, 0}, {apart, 0, apart}, {0, 0, apart}};
    const glm::vec3 ways[] = {{1, 0, 0}, {0, 0, 1}, {-1, 0, 0}, {0, 0, -1}};
    const Profile carriageway = lanesProfile({1, 1});
    uint32_t nodes[4];
    for (int i = 0; i < 4; ++i) {
        nodes[i] = map.addNode(corners[i]);
        map.node(nodes[i])->control = JunctionControl::Signals;
    }
    // Each carriageway comes in at one corner and leaves at the next.
    for (int i = 0; i < 4; ++i) {
        const int next = (i + 1) % 4;
        map.addRoad(map.addNode(corners[i] - 150.f * ways[i]), nodes[i], carriageway);
        map.addRoad(nodes[i], nodes[next], carriageway);
        map.addRoad(nodes[next], map.addNode(corners[next] + 150.f * ways[i]), carriageway);
    }
    return map;
}

Network mirrored(Network map) {
    map.country = "GB";
    for (Node& node : map.nodes) node.pos.z = -node.pos.z;
    for (Road& road : map.roads) {
        for (glm::vec3& point : road.ctrl) point.z = -point.z;
        road.offA = -road.offA;
        road.offB = -road.offB;
        road.profile.mirror();  // also turns the traffic round
        for (Lane& lane : road.profile.lanes) lane.dir = -lane.dir;
    }
    return map;
}

void furnish(Network& map, uint32_t id) {
    const Road road = *map.road(id);
    const float length = map.roadCurve(road).length;
    const int lane = int(road.profile.lanes.size()) / 3;

    Decal& decal = addElement(map, map.decals, id);
    decal.s = 0.3f * length;
    decal.t = 1;
    Sign& sign = addElement(map, map.signs, id);
    sign.s = 0.6f * length;
    sign.lateral = 4;
    addElement(map, map.piers, id).s = 0.5f * length;
    Tunnel& tunnel = addElement(map, map.tunnels, id);
    tunnel.s0 = 0.4f * length;
    tunnel.s1 = 0.7f * length;
    Barrier& barrier = addElement(map, map.barriers, id);
    barrier.s0 = 0.9f * length;
    barrier.s1 = 0.2f * length;
    Area& area = addElement(map, map.areas, id);
    area.pts = {{0.1f * length, 0}, {0.2f * length, 0}, {0.2f * length, 1}};

    for (uint32_t end : {road.a, road.b})
        if (Node* node = map.node(end)) nameRoad(*node, id, lane);

    if (map.scenarios.empty()) map.scenarios.emplace_back();
    if (map.routes.empty()) map.routes.emplace_back();
    const ScenarioPoint point{id, lane, 0.8f * length, 0.5f};
    map.routes[0].points.push_back(point);
    Scenario& scenario = map.scenarios[0];
    ScenarioActor& actor = scenario.actors.emplace_back();
    actor.road = id;
    actor.lane = lane;
    actor.s = 0.25f * length;
    actor.route = {point};
    ScenarioEvent& event = scenario.events.emplace_back();
    event.actor = int(scenario.actors.size()) - 1;
    event.action = ScenarioEvent::Action::ChangeLane;
    event.lane = lane;
    event.road = id;
    ScenarioCondition& condition = event.when.emplace_back();
    condition.kind = ScenarioCondition::Kind::SignalStep;
    condition.node = road.b;
    condition.road = id;
    condition.at = point;
}
