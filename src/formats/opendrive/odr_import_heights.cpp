#include "formats/opendrive/odr_import_heights.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <glm/common.hpp>
#include <glm/geometric.hpp>

#include "model/level_approach.h"

namespace {

constexpr float kStep = 1;  // m

// A road as the file has it, to be met by the surface of the map's.
struct Wanted {
    const Network& map;
    const Road& road;
    Curve plain = buildCurve(map.roadPoints(road), nullptr, nullptr);
    std::vector<float> stations = plain.stationsOf(map.roadPoints(road));
    LevelApproach approaches[2] = {levelApproachOf(map, road, plain, false), levelApproachOf(map, road, plain, true)};

    // Counted from either node.
    float station(float x, bool atEnd) const { return atEnd ? plain.length - x : x; }
    float heightAt(float x, bool atEnd) const { return plain.at(station(x, atEnd)).pos.y; }

    // How far the surface of a road with other heights lies from this one at most, on the half beside a node. The file doesn't
    // tell of the ways inside junctions.
    float distanceTo(const Road& other, bool atEnd) const {
        const float mouth = station(atEnd ? stations[stations.size() - 2] : stations[1], atEnd);
        const Curve surface = map.roadCurve(other);
        float most = 0;
        for (float x = mouth; x < plain.length / 2 + kStep; x += kStep) {
            const float s = station(x, atEnd);
            most = std::max(most, std::abs(surface.at(s / plain.length * surface.length).pos.y - plain.at(s).pos.y));
        }
        return most;
    }

    // The road with other heights where a junction changes them. `height` takes metres from the node.
    Road withHeights(const Road& from, bool atEnd, const std::function<float(float)>& height) const {
        Road changed = from;
        for (size_t i = 0; i < changed.ctrl.size(); ++i)
            if (const float x = station(stations[i + 1], atEnd); x < approaches[atEnd].reach()) changed.ctrl[i].y = height(x);
        return changed;
    }
};

void addPoint(const Network& map, Road& road, OdrMadeRoad& made, const Curve& line, float station) {
    constexpr float kNear = 0.2f;  // m
    const std::vector<float> known = line.stationsOf(map.roadPoints(road));
    const size_t next = std::lower_bound(known.begin(), known.end(), station) - known.begin();
    if (next == 0 || next == known.size() || station - known[next - 1] < kNear || known[next] - station < kNear) return;
    road.ctrl.insert(road.ctrl.begin() + next - 1, line.at(station).pos);
    const double share = (station - known[next - 1]) / (known[next] - known[next - 1]);
    made.stations.insert(made.stations.begin() + next, glm::mix(made.stations[next - 1], made.stations[next], share));
}

// Most streets were drawn from junction to junction, and these took from their slope.
Road drawnEvenly(const Wanted& wanted, const Road& road) {
    Road even = road;
    const float from = wanted.heightAt(0, false), to = wanted.heightAt(0, true);
    for (size_t i = 0; i < even.ctrl.size(); ++i)
        even.ctrl[i].y = glm::mix(from, to, wanted.stations[i + 1] / wanted.plain.length);
    return even;
}

// Others have one slope at least up to the end of the approach.
Road drawnStraight(const Wanted& wanted, const Road& road, bool atEnd) {
    const LevelApproach& approach = wanted.approaches[atEnd];
    const float rise = wanted.heightAt(approach.reach(), atEnd) - approach.height;
    return wanted.withHeights(road, atEnd, [&](float x) { return approach.height + rise * x / approach.reach(); });
}

// Or with a bend, as on a hill.
Road drawnBent(const Wanted& wanted, const Road& road, bool atEnd) {
    const LevelApproach& approach = wanted.approaches[atEnd];
    const float reach = approach.reach(), rise = wanted.heightAt(reach, atEnd) - approach.height;
    const float slope = wanted.heightAt(reach + 0.5f, atEnd) - wanted.heightAt(reach - 0.5f, atEnd);
    const float bend = (slope * reach - rise) / (reach * reach);
    return wanted.withHeights(road, atEnd,
                              [&](float x) { return approach.height + (slope - 2 * bend * reach) * x + bend * x * x; });
}

// The rest was level by itself, or gets so here.
Road madeLevel(const Wanted& wanted, const Road& road, bool atEnd) {
    const LevelApproach& approach = wanted.approaches[atEnd];
    const float grade = (wanted.heightAt(approach.distance, atEnd) - approach.height) / approach.distance;
    const float excess = grade - std::clamp(grade, -kApproachGrade, kApproachGrade);
    return wanted.withHeights(road, atEnd, [&](float x) {
        const float t = std::max(0.f, x - approach.distance) / approach.blend;
        return wanted.heightAt(x, atEnd) - excess * std::min(x, approach.distance) * (1 - t * t * (3 - 2 * t));
    });
}

Road unchanged(const Wanted&, const Road& road, bool) { return road; }

}  // namespace

double heightBetween(const std::vector<const OdrRoad*>& connecting, const glm::dvec2& place) {
    constexpr double kMostSteps = 200;
    double nearest = INFINITY, height = 0;
    for (const OdrRoad* road : connecting) {
        const int steps = int(std::clamp(road->length / kStep, 1.0, kMostSteps));
        for (int i = 0; i <= steps; ++i) {
            const OdrPose pose = road->line(i * road->length / steps);
            const double away = glm::distance(place, glm::dvec2(pose.x, pose.y));
            if (away >= nearest) continue;
            nearest = away;
            height = pose.z;
        }
    }
    return height;
}

void keepClimbs(const Network& map, Road& road, OdrMadeRoad& made) {
    constexpr float kClose = 0.05f;  // m
    const Wanted first{map, road};
    for (const bool atEnd : {false, true})
        if (const LevelApproach& approach = first.approaches[atEnd]; approach.level)
            for (const float x : {approach.distance, approach.distance + approach.blend / 2, approach.reach()})
                addPoint(map, road, made, first.plain, first.station(x, atEnd));
    if (!first.approaches[0].level && !first.approaches[1].level) return;

    const Road file = road;
    const Wanted wanted{map, file};
    Road even = drawnEvenly(wanted, road);
    if (std::max(wanted.distanceTo(even, false), wanted.distanceTo(even, true)) < kClose) {
        road = std::move(even);
        return;
    }
    for (const bool atEnd : {false, true}) {
        if (!wanted.approaches[atEnd].level) continue;
        const Road before = road;
        float distance = INFINITY;
        for (const auto guess : {drawnStraight, drawnBent, madeLevel, unchanged}) {
            Road other = guess(wanted, before, atEnd);
            const float now = wanted.distanceTo(other, atEnd);
            if (now >= distance) continue;
            distance = now;
            road = std::move(other);
            if (distance < kClose) break;
        }
    }
}
