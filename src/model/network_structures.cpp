// Barriers, piers and tunnels: where they run along a road, and how they follow from the ground below and above it.

#include <algorithm>
#include <cmath>
#include <map>
#include <unordered_map>

#include "model/network.h"

namespace {

constexpr float kDeckDepth = 0.8f;        // m, from a road's surface to the underside of its bridge
constexpr float kBridgeClearance = 1;     // m below the deck, from where on a road stands high
constexpr float kBridgeStep = 2;          // m between the places looked at
constexpr float kShortestBarrier = 4;     // m
constexpr float kMinPierSpacing = 4;      // m
constexpr float kTunnelReach = 1.5f;      // m, a tunnel this near to a node goes on beyond it
constexpr float kTunnelCover = 2.5f;      // m of ground above the road, less is a cutting
constexpr float kShortestTunnelRoad = 4;  // m
constexpr float kRefitTolerance = 0.5f;   // m
constexpr int kMaxPlaces = 200'000;       // along one road: damaged coordinates must not keep us for ever

bool standsHigh(const glm::vec3& road, float ground) { return road.y - kDeckDepth - ground >= kBridgeClearance; }

bool highAt(const Terrain& terrain, const CurveSample& frame, float halfWidth) {
    const glm::vec3 right = frame.pos + frame.side * halfWidth, left = frame.pos - frame.side * halfWidth;
    return standsHigh(frame.pos, std::max(terrain.heightAt(right.x, right.z), terrain.heightAt(left.x, left.z)));
}

bool coveredAt(const Terrain& terrain, const glm::vec3& pos) { return terrain.heightAt(pos.x, pos.z) > pos.y + kTunnelCover; }

struct Stretch {
    float from, to;
};

std::vector<Stretch> highStretches(const Terrain& terrain, const Curve& curve, float halfWidth) {
    std::vector<Stretch> stretches;
    bool open = false;
    for (int i = 0;; ++i) {
        const bool last = i >= kMaxPlaces || !(i * kBridgeStep < curve.length);
        const float s = last ? curve.length : i * kBridgeStep;
        const bool high = highAt(terrain, curve.at(s), halfWidth);
        if (high && !open) stretches.push_back({std::max(s - 1, 0.0f), 0});
        if (open && !high) stretches.back().to = std::max(s - 1, stretches.back().from);
        if (last && high) stretches.back().to = s;
        open = high;
        if (last) return stretches;
    }
}

// One run of the tunnel continuation. Roads and their ends do not change meanwhile.
class TunnelPass {
public:
    explicit TunnelPass(Network& map) : map_(map), scope_(map) {}

    std::vector<uint32_t> run() {
        size_t before;
        do {
            before = changed_.size();
            findReached();
            continueTunnels();
            findReached();
            refitTunnels();
        } while (changed_.size() > before);
        return changed_;
    }

private:
    struct Reach {
        size_t tunnel;
        uint32_t road;
        float radius;
    };
    struct Reached {
        bool through = false;  // tunnels go on through the node
        std::vector<Reach> tunnels;
    };

    const Curve& curveOf(const Road& road) {
        const auto [it, isNew] = curves_.try_emplace(road.id);
        if (isNew) it->second = map_.roadCurve(road);
        return it->second;
    }

    bool reachesA(const Tunnel& t) const { return std::min(t.s0, t.s1) < kTunnelReach; }
    bool reachesB(const Tunnel& t, const Road& road) { return std::max(t.s0, t.s1) > curveOf(road).length - kTunnelReach; }

    void findReached() {
        reached_.clear();
        for (size_t i = 0; i < map_.tunnels.size(); ++i) {
            const Tunnel& tunnel = map_.tunnels[i];
            const Road* road = map_.road(tunnel.road);
            if (!road) continue;
            if (reachesA(tunnel)) reach(road->a, i);
            if (reachesB(tunnel, *road) && !(road->a == road->b && reachesA(tunnel))) reach(road->b, i);
        }
    }

    void reach(uint32_t id, size_t index) {
        const Tunnel& tunnel = map_.tunnels[index];
        Reached& at = reached_[id];
        at.tunnels.push_back({index, tunnel.road, map_.tunnelDiameter(tunnel) / 2});
        // One that was made here goes on only under ground, or tunnels would spread over the map.
        const Node* node = map_.node(id);
        if (!tunnel.automatic || (node && coveredAt(map_.terrain, node->pos))) at.through = true;
    }

    // How far a tunnel runs into a road from the node at one of its ends, while the ground lies above.
    Stretch fit(const Road& road, uint32_t node, float radius) {
        const Curve& curve = curveOf(road);
        const float length = curve.length, start = std::min(radius + 3, length - 1);
        const bool fromA = road.a == node;
        float run = start;
        for (int i = 1; i < kMaxPlaces && run < length - 2; ++i) {
            if (!coveredAt(map_.terrain, curve.at(fromA ? run : length - run).pos)) break;
            run = start + i * 2.0f;
            if (run >= length - 2) run = length;  // covered to the far end: leave no gap before it
        }
        run = std::max(std::min(run, length - 0.5f), 1.0f);
        return fromA ? Stretch{0, run} : Stretch{length - run, length};
    }

    void continueTunnels() {
        for (const auto& [node, at] : reached_) {
            if (!at.through) continue;
            float radius = 0;
            for (const Reach& reach : at.tunnels) radius = std::max(radius, reach.radius);
            for (uint32_t id : map_.roadsAt(node)) {
                const auto onRoad = [id](const Reach& reach) { return reach.road == id; };
                if (std::any_of(at.tunnels.begin(), at.tunnels.end(), onRoad)) continue;
                const Road& road = *map_.road(id);
                if (!(curveOf(road).length >= kShortestTunnelRoad)) continue;
                const Stretch stretch = fit(road, node, radius);
                map_.tunnels.push_back({map_.nextId++, id, stretch.from, stretch.to, 0, true});
                changed_.push_back(id);
            }
        }
    }

    void refitTunnels() {
        for (const auto& [node, at] : reached_) {
            if (!at.through) continue;
            for (const Reach& reach : at.tunnels) {
                Tunnel& tunnel = map_.tunnels[reach.tunnel];
                const Road& road = *map_.road(tunnel.road);
                if (!tunnel.automatic || (reachesA(tunnel) && reachesB(tunnel, road))) continue;
                float radius = 0;
                for (const Reach& other : at.tunnels)
                    if (other.tunnel != reach.tunnel) radius = std::max(radius, other.radius);
                if (radius <= 0) continue;
                const Stretch wanted = fit(road, node, radius);
                const auto near = [](float a, float b) { return std::abs(a - b) <= kRefitTolerance; };
                if (near(std::min(tunnel.s0, tunnel.s1), wanted.from) && near(std::max(tunnel.s0, tunnel.s1), wanted.to))
                    continue;
                tunnel.s0 = wanted.from;
                tunnel.s1 = wanted.to;
                changed_.push_back(road.id);
            }
        }
    }

    Network& map_;
    Network::IndexScope scope_;
    std::unordered_map<uint32_t, Curve> curves_;
    std::map<uint32_t, Reached> reached_;  // by node, in order, so that new ids do not depend on a hash
    std::vector<uint32_t> changed_;
};

// Between the first lanes of opposite directions, on a median where there is one.
float medianLateral(const Profile& profile, const std::vector<float>& edges, int firstAtGrade, int lastAtGrade) {
    const std::vector<Lane>& lanes = profile.lanes;
    for (size_t i = 0; i < lanes.size(); ++i)
        if (lanes[i].type == LaneType::Median || lanes[i].type == LaneType::Barrier) return (edges[i] + edges[i + 1]) / 2;
    for (size_t i = lanes.size(); i-- > 1;)
        if (lanes[i - 1].dir * lanes[i].dir < 0) return edges[i];
    return firstAtGrade < 0 ? 0 : (edges[firstAtGrade] + edges[lastAtGrade + 1]) / 2;
}

}  // namespace

float barrierLateral(const Barrier& barrier, const Profile& profile, float s, float* side) {
    const int lanes = laneCount(profile);
    int first = -1, last = -1;  // lanes at grade
    for (int i = 0; i < lanes; ++i) {
        if (profile.lanes[i].height >= kRaisedLaneHeight) continue;
        if (first < 0) first = i;
        last = i;
    }
    const std::vector<float> edges = edgesAt(profile, s);
    const float half = barrierInfo(barrier.kind).width / 2;

    const bool left = barrier.line == BarrierLine::LeftEdge || barrier.line == BarrierLine::LeftCurb;
    const bool right = barrier.line == BarrierLine::RightEdge || barrier.line == BarrierLine::RightCurb;
    if (side) *side = left ? 1 : right ? -1 : 0;
    if (lanes == 0) return barrier.shift;

    // An edge barrier stands inside the road, a kerb barrier outside the carriageway.
    float lateral = 0;
    if (barrier.line == BarrierLine::LeftCurb && first >= 0)
        lateral = edges[first] - half;
    else if (barrier.line == BarrierLine::RightCurb && last >= 0)
        lateral = edges[last + 1] + half;
    else if (left)
        lateral = edges.front() + half;
    else if (right)
        lateral = edges.back() - half;
    else if (barrier.line == BarrierLine::Median)
        lateral = medianLateral(profile, edges, first, last);
    return lateral + barrier.shift;
}

int Network::fillBarriers(uint32_t id, BarrierKind kind) {
    const Road* target = road(id);
    if (!target) return 0;
    std::erase_if(barriers, [&](const Barrier& b) { return b.road == id && b.kind == kind && b.line <= BarrierLine::RightEdge; });
    int added = 0;
    for (const Stretch& stretch : highStretches(terrain, roadCurve(*target), target->profile.width() / 2)) {
        if (stretch.to - stretch.from < kShortestBarrier) continue;
        for (BarrierLine line : {BarrierLine::LeftEdge, BarrierLine::RightEdge}) {
            barriers.push_back({nextId++, id, kind, stretch.from, stretch.to, line, 0});
            ++added;
        }
    }
    return added;
}

int Network::fillPiers(uint32_t id, float spacing) {
    const Road* target = road(id);
    if (!target) return 0;
    std::erase_if(piers, [id](const Pier& pier) { return pier.road == id; });

    const Curve curve = roadCurve(*target);
    const float margin = std::min(0.2f * curve.length, 4.0f), usable = curve.length - 2 * margin;
    if (!(usable > 0.5f)) return 0;
    const float step = std::max(spacing, kMinPierSpacing);
    const float start = margin + 0.5f * std::fmod(usable, step) + 0.5f * std::min(step, usable);  // the row is centred
    const auto inTunnel = [&](float s) {
        return std::any_of(tunnels.begin(), tunnels.end(), [&](const Tunnel& t) {
            return t.road == id && std::min(t.s0, t.s1) - 2 <= s && s <= std::max(t.s0, t.s1) + 2;
        });
    };
    int added = 0;
    for (int i = 0; i < kMaxPlaces && start + i * step < curve.length - margin - 1; ++i) {
        const float s = start + i * step;
        const glm::vec3 pos = curve.at(s).pos;
        if (!standsHigh(pos, terrain.heightAt(pos.x, pos.z)) || inTunnel(s)) continue;
        piers.push_back({nextId++, id, s, 0, 0});
        ++added;
    }
    return added;
}

float Network::tunnelDiameter(const Tunnel& tunnel) const {
    if (tunnel.diameter > 0) return tunnel.diameter;
    const Road* through = road(tunnel.road);
    return through ? through->profile.width() + 2 : 10;
}

std::vector<uint32_t> Network::normalizeTunnels() {
    if (tunnels.empty() || roads.empty()) return {};
    return TunnelPass(*this).run();
}

int Network::openTunnelJunctions(uint32_t) {
    const size_t before = tunnels.size();
    normalizeTunnels();
    return int(tunnels.size() - before);
}
