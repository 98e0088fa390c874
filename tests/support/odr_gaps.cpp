#include "support/odr_gaps.h"

#include <algorithm>
#include <cmath>
#include <numbers>

OdrPose laneCentre(const OdrRoad& road, int lane, double s) {
    const OdrLaneSection& section = *road.section(s);
    const auto offsetAt = [&](double at) { return road.laneMiddle(section, lane, at); };
    const double step = std::min(0.01, road.length), before = std::min(s, road.length - step);
    const double slope = (offsetAt(before + step) - offsetAt(before)) / step;
    const glm::dvec3 p = road.point(s, offsetAt(s), 0);
    return {p.x, p.y, p.z, road.line(s).hdg + std::atan(slope)};
}

OdrGap worstGap(const OdrMap& map) {
    OdrGap worst;
    const auto check = [&](const OdrRoad& road, int lane, bool atEnd, const OdrLink& link, int nextLane) {
        if (link.type != "road" || !nextLane) return;
        const OdrRoad& next = map.roads.at(link.id);
        const bool nextAtEnd = link.contact == "end";
        const OdrPose a = laneCentre(road, lane, atEnd ? road.length : 0);
        const OdrPose b = laneCentre(next, nextLane, nextAtEnd ? next.length : 0);
        const double turn = b.hdg - a.hdg + (atEnd == nextAtEnd ? std::numbers::pi : 0);
        const double plan = std::hypot(a.x - b.x, a.y - b.y),
                     angle = std::abs(std::remainder(turn, 2 * std::numbers::pi)) * 180 / std::numbers::pi;
        if (plan > worst.plan) worst.road = road.id, worst.next = next.id;
        if (angle > worst.angle) worst.turned = road.id;
        worst.plan = std::max(worst.plan, plan);
        worst.angle = std::max(worst.angle, angle);
        worst.height = std::max(worst.height, std::abs(a.z - b.z));
    };
    for (const auto& [id, road] : map.roads) {
        for (const OdrLane& lane : road.sections.front().lanes) check(road, lane.id, false, road.pred, lane.pred);
        for (const OdrLane& lane : road.sections.back().lanes) check(road, lane.id, true, road.succ, lane.succ);
    }
    return worst;
}
