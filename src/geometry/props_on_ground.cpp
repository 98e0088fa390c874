#include "geometry/props_on_ground.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <unordered_map>

#include "model/plane.h"
#include "model/terrain_grid.h"

namespace {

constexpr float kOnSurface = 0.5f;     // m that something on a road may lie above or below its middle's height: kerbs, islands
constexpr float kBeside = 30;          // m, more than half of any road
constexpr float kSameHeight = 0.001f;  // m

// Roads carry what stands on them to another height only when they are moved themselves.
class Roads {
public:
    Roads(const Network& map, const Network& before, const GeoCache& built) : map_(map), before_(before), built_(built) {
        for (const Node& node : before.nodes)
            if (node.control == JunctionControl::Roundabout) rings_.push_back(&node);
    }

    // How far the road that carries this place rose; nothing when none does.
    std::optional<float> rise(const glm::vec3& place) {
        std::optional<float> rise;
        float nearest = kOnSurface;
        for (const uint32_t id : built_.roadBoxes.touching(place - kBeside, place + kBeside)) {
            const Road* road = before_.road(id);  // a road that is just being drawn carries nothing yet
            const RoadGeo* geo = built_.road(id);
            float height = 0;
            if (!road || !geo || !surfaceAt(geo->curve, road->profile, place, height)) continue;
            if (std::abs(place.y - height) >= nearest) continue;
            nearest = std::abs(place.y - height);
            rise = riseOf(*road, place, height);
        }
        if (rise) return rise;
        for (const Node* ring : rings_)
            if (glm::distance(ring->pos, place) < ring->roundaboutRadius && std::abs(place.y - ring->pos.y) < kOnSurface)
                if (const Node* now = map_.node(ring->id)) return now->pos.y - ring->pos.y;
        return {};
    }

private:
    static bool surfaceAt(const Curve& curve, const Profile& profile, const glm::vec3& place, float& height) {
        float away = 0, lateral = 0;
        const float s = curve.closest(place, &away, &lateral);
        if (away > std::abs(lateral) + kOnSurface) return false;  // past its end
        if (lateral < profile.edge(0, s) || lateral > profile.edge(laneCount(profile), s)) return false;
        height = curve.pointAt(s, lateral, 0).y;
        return true;
    }

    float riseOf(const Road& road, const glm::vec3& place, float height) {
        const Road* now = map_.road(road.id);
        if (!now || map_.roadPoints(*now) == before_.roadPoints(road)) return 0;
        if (!index_) index_.emplace(map_);
        const auto [curve, isNew] = moved_.try_emplace(road.id);
        if (isNew) curve->second = map_.roadCurve(*now);
        float after = height;
        surfaceAt(curve->second, now->profile, place, after);
        return after - height;
    }

    const Network &map_, &before_;
    const GeoCache& built_;
    std::vector<const Node*> rings_;
    std::unordered_map<uint32_t, Curve> moved_;  // as they are now
    std::optional<Network::IndexScope> index_;
};

bool holds(const Terrain& terrain, const glm::vec3& p) {
    const Extent extent = extentOf(terrain);
    return p.x >= extent.min.x && p.z >= extent.min.y && p.x <= extent.max.x && p.z <= extent.max.y;
}

// The ground runs on from the last changed sample to the next one.
bool reaches(const TerrainRegion& changed, float cell, const glm::vec3& p) {
    return p.x > changed.minX - cell && p.x < changed.maxX + cell && p.z > changed.minZ - cell && p.z < changed.maxZ + cell;
}

bool standsFree(const Prop&) { return true; }
bool standsFree(const Decal& decal) { return decal.road == 0; }

template <class Thing>
bool follow(std::vector<Thing>& things, const std::vector<Thing>& were, const Terrain& ground, const Terrain& old, Roads& roads,
            const TerrainRegion* within) {
    bool moved = false;
    for (size_t i = 0; i < std::min(things.size(), were.size()); ++i) {
        Thing& thing = things[i];
        const glm::vec3& place = were[i].pos;
        if (were[i].id != thing.id || !standsFree(thing) || inPlan(thing.pos) != inPlan(place)) continue;
        if (within && !reaches(*within, ground.cell, place)) continue;
        if (!holds(ground, place) || !holds(old, place)) continue;  // the map was made smaller or larger
        const float rose = ground.heightAt(place.x, place.z) - old.heightAt(place.x, place.z);
        if (std::abs(rose) < kSameHeight && thing.pos.y == place.y) continue;
        const float height = place.y + roads.rise(place).value_or(rose);
        moved |= height != thing.pos.y;
        thing.pos.y = height;
    }
    return moved;
}

}  // namespace

bool keepPropsOnGround(Network& map, const Network& before, const GeoCache& built, const TerrainRegion* within) {
    if (map.terrain.heights == before.terrain.heights) return false;
    Roads roads(map, before, built);
    const bool props = follow(map.props, before.props, map.terrain, before.terrain, roads, within);
    return follow(map.decals, before.decals, map.terrain, before.terrain, roads, within) || props;
}

bool keepPropsOnGround(Network& map, const Network& before) {
    if (before.props.empty() && before.decals.empty()) return false;
    GeoCache built;
    built.gpu = false;
    built.detail = GeoDetail::Curves;
    built.update(before);
    return keepPropsOnGround(map, before, built);
}
