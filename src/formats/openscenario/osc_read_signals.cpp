#include <cmath>
#include <glm/geometric.hpp>

#include "formats/opendrive/odr_export.h"
#include "formats/openscenario/osc_reader.h"

namespace osc {

namespace {

glm::vec2 stoppedTraffic(const OdrRoad& road, const OdrSignal& signal) {
    const double heading = road.line(signal.s).hdg;
    return (signal.orientation == "-" ? -1.f : 1.f) * glm::vec2(std::cos(heading), -std::sin(heading));
}

}  // namespace

// One light stands for each approach. Our own export knows them, and where they stand.
const std::vector<Reader::Light>& Reader::lights() {
    if (lights_) return *lights_;
    lights_.emplace();
    OdrStats stats;
    std::string file, why;
    for (const std::string& part : openDriveText(map, geo, stats)) file += part;
    OdrMap ours;
    if (!parseOpenDrive(file, ours, why)) return *lights_;

    std::map<std::string, std::pair<uint32_t, uint32_t>> approaches;  // node and road
    for (const OdrSignalPlan& plan : stats.plans)
        for (const auto& [road, signal] : plan.roadSignals) approaches[std::to_string(signal)] = {plan.node, road};
    for (const auto& [id, road] : ours.roads)
        for (const OdrSignal& signal : road.signals) {
            const auto found = approaches.find(signal.id);
            if (found == approaches.end()) continue;
            const glm::vec3 place = onMap(road.point(signal.s, signal.t, 0));
            lights_->push_back({signal.id, found->second.first, found->second.second, place, stoppedTraffic(road, signal)});
        }
    return *lights_;
}

// Ids are counters of one export. Where the light stands holds longer, and for other people's files, too.
const Reader::Light* Reader::lightNamed(const std::string& id) {
    constexpr float kNear = 30, kSameWay = 0.5f;  // m; the cosine of 60 degrees
    const Light* best = nullptr;
    float least = kNear;
    bool known = false;
    if (roads_)
        for (const auto& [roadId, road] : roads_->roads)
            for (const OdrSignal& signal : road.signals) {
                if (signal.id != id) continue;
                known = true;
                const glm::vec3 place = onMap(road.point(signal.s, signal.t, 0), origin_);
                for (const Light& light : lights()) {
                    const float away = glm::distance(place, light.point);
                    if (away >= least || glm::dot(light.ahead, stoppedTraffic(road, signal)) < kSameWay) continue;
                    least = away;
                    best = &light;
                }
            }
    if (!known)
        for (const Light& light : lights())
            if (light.id == id) best = &light;
    return best;
}

}  // namespace osc
