#include "topology/road_flow.h"

#include "model/country.h"

namespace {

int directionOf(int lane, int lanes, bool drivesLeft, RoadFlow flow) {
    if (flow == RoadFlow::Forward) return 1;
    if (flow == RoadFlow::Backward) return -1;
    const bool leftHalf = float(lanes / 2) > float(lane) + 0.5f;
    return leftHalf == drivesLeft ? 1 : -1;
}

}  // namespace

void directRoads(Network& map, const std::vector<uint32_t>& roads, RoadFlow flow) {
    const bool drivesLeft = countryProfile(map.country).drivesLeft;
    for (const uint32_t id : roads) {
        Road* road = map.road(id);
        if (!road) continue;
        std::vector<Lane>& lanes = road->profile.lanes;
        for (int i = 0; i < int(lanes.size()); ++i) {
            if (flow == RoadFlow::Reversed)
                lanes[i].dir = -lanes[i].dir;
            else if (laneInfo(lanes[i].type).traffic)
                lanes[i].dir = directionOf(i, int(lanes.size()), drivesLeft, flow);
        }
    }
}
