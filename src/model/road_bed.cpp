#include "model/road_bed.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <unordered_set>

#include "model/plane.h"
#include "model/terrain_grid.h"

namespace {

constexpr float kDeepestCut = 3, kHighestFill = 1.5f;  // m between the road and the ground as it was
constexpr float kVerge = 0.5f;                         // m of ground beside the lanes that goes along
constexpr float kStep = 2;                             // m between the places that are looked at

float halfWidth(const Road& road) { return road.profile.width() / 2 + kVerge; }

// In even steps: a straight road's own samples may lie far apart.
Curve inSteps(const Curve& curve) {
    Curve even;
    even.length = curve.length;
    const int steps = std::max(1, int(std::ceil(curve.length / kStep)));
    for (int i = 0; i <= steps; ++i) even.samples.push_back(curve.at(curve.length * float(i) / float(steps)));
    return even;
}

bool inTunnel(const Network& map, const Road& road, float s) {
    return std::any_of(map.tunnels.begin(), map.tunnels.end(), [&](const Tunnel& tunnel) {
        return tunnel.road == road.id && s > std::min(tunnel.s0, tunnel.s1) && s < std::max(tunnel.s0, tunnel.s1);
    });
}

// Whether the ground is level with the lanes as it is, as on a flat map.
bool fits(const Terrain& terrain, const Curve& curve, float halfWidth) {
    constexpr float kLevel = 0.05f;  // m
    return std::all_of(curve.samples.begin(), curve.samples.end(), [&](const CurveSample& at) {
        const auto level = [&](float side) {
            const glm::vec3 place = at.pos + at.side * side;
            return std::abs(terrain.heightAt(place.x, place.z) - place.y) < kLevel;
        };
        return level(-halfWidth) && level(0) && level(halfWidth);
    });
}

// The samples of the ground that the road lies on; a bridge or a tunnel takes none.
void findCarried(const Network& map, const Road& road, std::unordered_set<size_t>& carried) {
    const Curve curve = inSteps(map.roadCurve(road));
    std::vector<glm::vec2> line;
    for (const CurveSample& sample : curve.samples) line.push_back(inPlan(sample.pos));
    // The ground runs straight from sample to sample: those around the road carry it, too.
    forSamplesAlong(map.terrain, line, halfWidth(road) + 1.5f * map.terrain.cell,
                    [&](size_t index, const glm::vec2&, float, float place) {
                        if (place <= 0 || place >= float(line.size() - 1)) return;  // beyond its ends
                        const float ground = map.terrain.heights ? (*map.terrain.heights)[index] : 0;
                        const float above = curve.samples[size_t(place)].pos.y - ground;
                        if (above < kHighestFill && above > -kDeepestCut) carried.insert(index);
                    });
}

// A road, and the stations between which the ground is shaped to it.
struct Stretch {
    const Road& road;
    float from = 0, to = INFINITY;
};

// What the new road does to the one that it continues at a node.
std::optional<Stretch> continued(const Network& map, const Road& road, uint32_t node) {
    const std::vector<uint32_t> roads = map.roadsAt(node);
    if (roads.size() != 2 || roads[0] == roads[1]) return {};
    const Road& before = *map.road(roads[0] == road.id ? roads[1] : roads[0]);
    if (before.ctrl.empty()) return Stretch{before};
    const Curve curve = map.roadCurve(before);
    if (before.a == node) return Stretch{before, 0, curve.closest(before.ctrl.front())};
    return Stretch{before, curve.closest(before.ctrl.back())};
}

void lay(Network& map, const Stretch& stretch, const std::unordered_set<size_t>& carried, float falloff, RoadBed& bed) {
    const Road& road = stretch.road;
    const Curve curve = inSteps(map.roadCurve(road));
    if (fits(map.terrain, curve, halfWidth(road))) return;
    std::vector<bool> lies;  // on the ground, or so near that it is made to
    for (const CurveSample& sample : curve.samples) {
        const float under = map.terrain.heightAt(sample.pos.x, sample.pos.z) - sample.pos.y;
        const bool meant = sample.s >= stretch.from && sample.s <= stretch.to && !inTunnel(map, road, sample.s);
        lies.push_back(meant && under <= kDeepestCut && under >= -kHighestFill);
        if (meant && under > kDeepestCut) bed.buried += kStep;
    }
    // What lies beyond an end is the next road's, which may rise or fall there.
    const bool startsFree = map.degree(road.a) < 2, endsFree = map.degree(road.b) < 2;
    const auto takes = [&](size_t sample, float s) {
        if ((s < 0.01f && !startsFree) || (s > curve.length - 0.01f && !endsFree) || carried.contains(sample)) return false;
        return bool(lies[std::min(size_t(std::max(s, 0.f) / curve.length * float(lies.size() - 1)), lies.size() - 1)]);
    };
    const TerrainRegion changed = sculptRoad(map.terrain, curve, road.profile, kVerge, falloff, RoadTerrainOp::Conform, 0, takes);
    if (changed.changed) bed.changed.push_back(changed);
}

}  // namespace

RoadBed layRoadBed(Network& map, const Road& road, const std::vector<uint32_t>& others, float falloff) {
    std::vector<Stretch> stretches{{road}};
    for (const uint32_t node : {road.a, road.b})
        if (const auto stretch = continued(map, road, node)) stretches.push_back(*stretch);
    std::unordered_set<size_t> carried;
    for (const uint32_t id : others) {
        const Road* other = map.road(id);
        const auto isShaped = [&](const Stretch& stretch) { return stretch.road.id == id; };
        if (other && std::none_of(stretches.begin(), stretches.end(), isShaped)) findCarried(map, *other, carried);
    }
    RoadBed bed;
    for (const Stretch& stretch : stretches) lay(map, stretch, carried, falloff, bed);
    return bed;
}
