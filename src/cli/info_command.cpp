#include "cli/info_command.h"

#include <nlohmann/json.hpp>

#include "cli/cli.h"
#include "geometry/geo_cache.h"
#include "model/network.h"
#include "model/terrain_grid.h"

using nlohmann::json;

namespace {

json roadJson(const Road& road, const GeoCache& cache) {
    const auto built = cache.roads.find(road.id);
    return {{"id", road.id},
            {"a", road.a},
            {"b", road.b},
            {"length", built == cache.roads.end() ? 0.f : built->second.curve.length},
            {"lanes", road.profile.lanes.size()},
            {"preset", road.profile.name}};
}

json junctionJson(const Node& node, const Network& map) {
    return {{"id", node.id},
            {"pos", {node.pos.x, node.pos.y, node.pos.z}},
            {"control", junctionControlName(node.control)},
            {"roads", map.roadsAt(node.id)}};
}

json scenarioJson(const Scenario& scenario) {
    return {{"name", scenario.name},
            {"actors", scenario.actors.size()},
            {"events", scenario.events.size()},
            {"criteria", scenario.criteria.size()}};
}

}  // namespace

int infoCommand(const MapCall& call) {
    const Network& map = call.map;
    const Network::IndexScope index(map);
    json info = {{"roads", json::array()}, {"junctions", json::array()}, {"scenarios", json::array()}};
    for (const Road& road : map.roads) info["roads"].push_back(roadJson(road, call.cache));
    for (const Node& node : map.nodes)
        if (node.isIntersection(map)) info["junctions"].push_back(junctionJson(node, map));
    for (const Scenario& scenario : map.scenarios) info["scenarios"].push_back(scenarioJson(scenario));
    info["georeferenced"] = map.geoOrigin.set;
    if (map.geoOrigin.set) info["origin"] = {{"lat", map.geoOrigin.lat}, {"lon", map.geoOrigin.lon}};
    const glm::vec2 size = sizeOf(map.terrain);
    info["size"] = {size.x, size.y};
    return printJson(info);
}
