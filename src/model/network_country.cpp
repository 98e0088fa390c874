// What changes on a map when it moves to another country.

#include <utility>

#include "model/country.h"
#include "model/network.h"
#include "model/references.h"
#include "model/sign_catalogue.h"

namespace {

DecalKind swapped(DecalKind kind) {
    switch (kind) {
        case DecalKind::ArrowLeft:
            return DecalKind::ArrowRight;
        case DecalKind::ArrowRight:
            return DecalKind::ArrowLeft;
        case DecalKind::ArrowStraightLeft:
            return DecalKind::ArrowStraightRight;
        case DecalKind::ArrowStraightRight:
            return DecalKind::ArrowStraightLeft;
        default:
            return kind;
    }
}

}  // namespace

void Network::setCountry(const std::string& key) {
    const bool wasMph = countryProfile(country).mph, mph = countryProfile(key).mph;
    country = key;
    for (Sign& sign : signs) sign.value = valueInUnit(sign.kind, sign.value, wasMph, mph);
}

void Network::swapDrivingSide() {
    const IndexScope scope(*this);  // no road's ends change
    const auto swapLane = [&](uint32_t id, int& lane) {
        const Road* on = road(id);
        const int lanes = on ? laneCount(on->profile) : 0;
        if (lane >= 0 && lane < lanes) lane = lanes - 1 - lane;
    };
    for (Road& road : roads) {
        swapSides(road.profile);
        std::swap(road.lightsLeft, road.lightsRight);
        std::swap(road.treesLeft, road.treesRight);
    }
    for (Node& node : nodes) {
        // Connections that were set by hand would cross now.
        node.manualLinks = false;
        node.links.clear();
        for (SignalGroup& group : node.program.groups) group.turns = swappedTurns(group.turns);
        for (SignalDetector& detector : node.program.detectors) swapLane(detector.road, detector.lane);
    }

    for (Decal& decal : decals) {
        if (decal.road == 0) continue;
        decal.t = -decal.t;
        decal.kind = swapped(decal.kind);
    }
    for (Sign& sign : signs) sign.lateral = -sign.lateral;
    for (Pier& pier : piers) pier.lateral = -pier.lateral;
    for (Area& area : areas)
        for (glm::vec2& p : area.pts) p.y = -p.y;
    eachLaneChange(*this, swapLane);
    eachPosition(*this, [&](const PositionRef& position) {
        swapLane(position.road, position.lane);
        position.lateral = -position.lateral;
    });
}
