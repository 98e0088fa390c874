#include "validate/known_findings.h"

uint64_t KnownFindings::stampOf(const Network& map, const GeoCache& geo, const Node& node) {
    uint64_t stamp = 0;
    const auto mix = [&](uint64_t value) { stamp = (stamp ^ value) * 0x9e3779b97f4a7c15u + (stamp >> 29); };
    const auto mixNode = [&](uint32_t id) {
        const auto entry = geo.nodes.find(id);
        mix(entry == geo.nodes.end() ? 0 : uint64_t(entry->second.version));
    };
    mixNode(node.id);
    for (const uint32_t id : map.roadsAt(node.id)) {
        const RoadGeo* entry = geo.road(id);
        mix(id);
        mix(entry ? uint64_t(entry->version) : 0);
        const Road& road = *map.road(id);
        mixNode(otherEnd(road, node.id));
    }
    return stamp;
}
