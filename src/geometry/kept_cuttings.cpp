#include "geometry/kept_cuttings.h"

#include <algorithm>
#include <glm/geometric.hpp>
#include <unordered_map>
#include <utility>

#include "geometry/cuttings.h"
#include "geometry/parallel.h"
#include "geometry/stations.h"
#include "model/plane.h"

namespace {

constexpr float kReach = 60;  // m beside a road up to which a slope can lead

class WallJudge {
public:
    WallJudge(const Network& map, const GeoCache& built) : map_(map), built_(built) {
        for (const Tunnel& tunnel : map.tunnels) tunnels_[tunnel.road].push_back(std::minmax(tunnel.s0, tunnel.s1));
    }

    // The parts of a cutting beside a road that need their walls.
    std::vector<Cutting> keep(const Cutting& cutting) const {
        constexpr float kShortest = 20;  // m of open slope between two walls
        const std::vector<Cutting::Row>& rows = cutting.rows;
        std::vector<Cutting> kept;
        for (const Cutting::Row& row : rows) {
            if (!needsWalls(cutting.road, row)) continue;
            if (kept.empty() || row.s - kept.back().rows.back().s > kShortest) kept.emplace_back().road = cutting.road;
            kept.back().rows.push_back(row);
        }
        return kept;
    }

private:
    bool needsWalls(uint32_t id, const Cutting::Row& row) const {
        const CurveSample at = built_.road(id)->curve.at(row.s);
        const glm::vec3 p = at.pos + (row.left + row.right) / 2 * at.side;
        const std::vector<uint32_t> near =
            built_.roadBoxes.touching({p.x - kReach, 0, p.z - kReach}, {p.x + kReach, 0, p.z + kReach});
        return std::ranges::any_of(near, [&](uint32_t other) {
            const Road* road = map_.road(other);
            const RoadGeo* geo = built_.road(other);
            if (!road || !geo) return false;
            const float room = (row.right - row.left + road->profile.width()) / 2;
            return isBelowHill(p, other, *geo, room) || (other != id && isBelowStreet(p, geo->curve, room));
        });
    }

    // Whether a slope that leads up from here would cut into the ground over a tunnel.
    bool isBelowHill(const glm::vec3& p, uint32_t road, const RoadGeo& geo, float room) const {
        constexpr float kRun = 2.5f, kStep = 4;  // m per m, as banks; m
        const auto tunnels = tunnels_.find(road);
        return tunnels != tunnels_.end() && std::ranges::any_of(tunnels->second, [&](const auto& tunnel) {
                   return std::ranges::any_of(stationsEvery(kStep, tunnel.first, tunnel.second), [&](float s) {
                       const glm::vec3 over = geo.curve.at(s).pos;
                       const float away = glm::distance(inPlan(over), inPlan(p)) - room;
                       return away < std::min(kReach, kRun * (map_.terrain.heightAt(over.x, over.z) - p.y));
                   });
               });
    }

    // Whether the ground that carries a street is too near for a slope.
    bool isBelowStreet(const glm::vec3& p, const Curve& street, float room) const {
        constexpr float kRun = 1.5f, kStep = 0.5f;  // m per m; m, which need no wall
        for (size_t i = 1; i < street.samples.size(); ++i) {
            const glm::vec3 &a = street.samples[i - 1].pos, &b = street.samples[i].pos;
            const SegmentPoint nearest = nearestOnSegment(inPlan(a), inPlan(b), inPlan(p));
            const glm::vec3 at = glm::mix(a, b, nearest.t);
            if (at.y - p.y < kStep || nearest.distance - room > kRun * (at.y - p.y)) continue;
            if (at.y - map_.terrain.heightAt(at.x, at.z) < kSlabDepth) return true;
        }
        return false;
    }

    const Network& map_;
    const GeoCache& built_;
    std::unordered_map<uint32_t, std::vector<std::pair<float, float>>> tunnels_;  // by road, from station to station
};

}  // namespace

std::vector<Cutting> keptCuttings(const Network& map, const GeoCache& built, const std::vector<Cutting>& cuttings) {
    const WallJudge judge(map, built);
    std::vector<std::vector<Cutting>> parts(cuttings.size());
    inParallel(cuttings.size(), [&](size_t i) { parts[i] = judge.keep(cuttings[i]); });

    std::vector<glm::vec2> ends;  // of the walls, in plan
    std::vector<Cutting> kept;
    for (const std::vector<Cutting>& part : parts)
        for (const Cutting& cutting : part)
            for (const Cutting::Row& row : {cutting.rows.front(), cutting.rows.back()})
                ends.push_back(inPlan(built.road(cutting.road)->curve.at(row.s).pos));
    for (size_t i = 0; i < cuttings.size(); ++i) {
        const Cutting& cutting = cuttings[i];
        // An open junction lies as its roads do.
        const auto isAtJunction = [&](const glm::vec2& end) { return insideCutting(cutting, end); };
        if (cutting.rows.empty() && std::ranges::any_of(ends, isAtJunction)) kept.push_back(cutting);
        kept.insert(kept.end(), std::move_iterator(parts[i].begin()), std::move_iterator(parts[i].end()));
    }
    return kept;
}
