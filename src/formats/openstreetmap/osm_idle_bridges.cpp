#include "formats/openstreetmap/osm_idle_bridges.h"

#include <algorithm>
#include <cmath>
#include <unordered_map>

#include "formats/openstreetmap/osm_levels.h"
#include "model/plane.h"
#include "model/road_grid.h"

namespace {

constexpr float kShortest = 20;  // m; less spans no valley
constexpr float kFromEnd = 2;    // m

// From one abutment to the other.
std::vector<glm::vec3> pierPlaces(const std::vector<glm::vec3>& line) {
    const float length = lengthOf(line);
    std::vector<glm::vec3> places;
    if (length < kShortest) return places;
    const int spans = int(std::ceil((length - 2 * kFromEnd) / kUsualPierSpacing));
    float passed = 0;
    size_t next = 1;
    for (int i = 0; i <= spans; ++i) {
        const float s = kFromEnd + (length - 2 * kFromEnd) * float(i) / float(spans);
        while (next + 1 < line.size() && passed + glm::distance(line[next - 1], line[next]) < s) {
            passed += glm::distance(line[next - 1], line[next]);
            ++next;
        }
        const float step = std::max(glm::distance(line[next - 1], line[next]), 0.001f);
        places.push_back(glm::mix(line[next - 1], line[next], std::clamp((s - passed) / step, 0.f, 1.f)));
    }
    return places;
}

}  // namespace

void addIdlePiers(Network& map, const OsmFile& file, const std::vector<OsmPlace>& places) {
    constexpr float kReach = 6, kOnGround = 0.3f;  // m
    const RoadGrid& grid = *sharedRoadGrid(map);
    std::unordered_map<uint32_t, Curve> curves;
    const auto curveOf = [&](const Road& road) -> const Curve& {
        const auto [known, missing] = curves.try_emplace(road.id);
        if (missing) known->second = map.roadCurve(road);
        return known->second;
    };
    for (const OsmWay& way : file.ways) {
        if (levelOf(way).structure <= 0) continue;
        std::vector<glm::vec3> line;
        for (const int node : way.nodes) line.push_back(places[node].pos);
        for (const glm::vec3& at : pierPlaces(line)) {
            const Road* nearest = nullptr;
            float least = kReach, station = 0;
            for (const uint32_t i : grid.near({inPlan(at), inPlan(at)})) {
                float away;
                const float s = curveOf(map.roads[i]).closest(at, &away);
                if (away < least) least = away, station = s, nearest = &map.roads[i];
            }
            if (!nearest || std::abs(curveOf(*nearest).at(station).pos.y) > kOnGround) continue;
            map.piers.push_back({.id = map.nextId++, .road = nearest->id, .s = station});
        }
    }
}
