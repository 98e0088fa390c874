#include "editor/drive/drive_lights.h"

#include <cmath>
#include <glm/geometric.hpp>

#include "geometry/light_place.h"
#include "model/catalog.h"

namespace {

// Where the traffic that looks at it waits. Far from there nobody does.
uint32_t nodeOf(const RoadGeo& road, const glm::mat4& light) {
    const float s = road.curve.closest(light[3]);
    const bool atEnd = glm::dot(glm::vec3(light[0]), road.curve.at(s).dir) > 0;
    const float away = atEnd ? road.curve.length - s - road.trimEnd : s - road.trimStart;
    if (std::abs(away) > kSameApproach) return 0;
    return atEnd ? road.to : road.from;
}

}  // namespace

std::vector<TrafficLight> trafficLights(const GeoCache& geo) {
    std::vector<TrafficLight> lights;
    const int model = catalogIndex("traffic-light");
    if (model < 0) return lights;
    for (const auto& [id, node] : geo.nodes)
        for (size_t i = 0; i < node.mesh.instances.size(); ++i)
            lights.push_back({node.mesh.instances[i].transform, id, node.lit[i]});
    for (const auto& [id, road] : geo.roads)
        for (const Instance& own : road.mesh.instances)
            if (own.model == model) lights.push_back({own.transform, nodeOf(road, own.transform), id});
    return lights;
}
