#include "drive/obstacles.h"

#include <algorithm>
#include <cmath>
#include <glm/mat4x4.hpp>
#include <string_view>

#include "geometry/cuttings.h"
#include "geometry/prop_transform.h"
#include "geometry/stations.h"
#include "geometry/tunnel_shape.h"
#include "model/catalog.h"
#include "model/plane.h"
#include "model/text.h"

namespace {

constexpr float kShortest = 0.001f;        // m of wall
constexpr float kBelowFoot = 0.2f;         // m that a barrier reaches into the ground
constexpr float kThinnestBarrier = 0.06f;  // m, half of it
constexpr float kKerbHeight = 0.3f;        // m; what a lane of barriers needs to stop a car
constexpr float kNarrowestLane = 0.05f;    // m
constexpr float kWaist = 1.75f;            // m, where a car meets a model
constexpr float kUnknownHeight = 4;        // m, of a model whose size nobody knows
constexpr float kUnknownReach = 2;         // m
constexpr float kRoadsidePost = 0.3f;      // m, radius of an unknown model beside a road

// Joins points into walls.
struct WallLine {
    std::vector<Wall>& walls;
    float from, to;  // m above each point between which the wall stands
    float halfWidth;
    bool ofTunnel = false;
    bool begun = false;
    glm::vec3 last{0};  // where the wall ends so far

    void lineTo(const glm::vec3& point) {
        if (begun) {
            const glm::vec2 a(last.x, last.z), b(point.x, point.z);
            if (glm::distance(a, b) >= kShortest)
                walls.push_back({a, b, std::min(last.y, point.y) + from, std::max(last.y, point.y) + to, halfWidth, ofTunnel});
        }
        begun = true;
        last = point;
    }
};

std::vector<float> everyMetre(float s0, float s1) {
    std::vector<float> stations = stationsEvery(1, s0, s1);
    stations.push_back(s1);
    return stations;
}

void addBarrier(const Network& map, const GeoCache& geo, const Road& road, const Barrier& barrier, std::vector<Wall>& walls) {
    float s0, s1;
    if (!geo.barrierSpan(map, barrier, s0, s1)) return;
    const BarrierInfo& info = barrierInfo(barrier.kind);
    const Curve& curve = geo.road(road.id)->curve;
    WallLine wall{walls, -kBelowFoot, info.height, std::max(info.width / 2, kThinnestBarrier)};
    for (const float s : everyMetre(s0, s1)) {
        const float t = barrierLateral(barrier, road.profile, s);
        wall.lineTo(curve.pointAt(s, t, road.profile.heightAt(s, t)));
    }
}

// Both edges of a lane that is itself a barrier.
void addBarrierLane(const RoadGeo& geo, const Profile& profile, int lane, std::vector<Wall>& walls) {
    const float s1 = geo.curve.length - geo.trimEnd;
    for (const int boundary : {lane, lane + 1}) {
        WallLine wall{walls, -kBelowFoot, profile.lanes[lane].height, 0.05f};
        for (const float s : everyMetre(geo.trimStart, s1)) {
            if (profile.laneWidthAt(lane, s) > kNarrowestLane) {
                wall.lineTo(geo.curve.pointAt(s, profile.edge(boundary, s), 0));
            } else {
                wall.begun = false;
            }
        }
    }
}

void addPier(const Terrain& terrain, const RoadGeo& geo, const Profile& profile, const Pier& pier, std::vector<Solid>& solids) {
    constexpr float kHalfThickness = 0.7f, kWidest = 3, kLowestDeck = 0.3f;  // m
    constexpr float kPierTop = 1.4f;                                         // m below the road
    const float s = std::clamp(pier.s, 0.f, geo.curve.length);
    const CurveSample at = geo.curve.at(s);
    const glm::vec3 foot = at.pos + pier.lateral * at.side;
    const float ground = terrain.heightAt(foot.x, foot.z);
    if (at.pos.y - kSlabDepth - ground < kLowestDeck) return;
    const float width = profile.edge(laneCount(profile), s) - profile.edge(0, s);
    solids.push_back({{foot.x, foot.z},
                      glm::normalize(glm::vec2(at.dir.x, at.dir.z)),
                      {kHalfThickness, std::min(kWidest, width / 4)},
                      ground - 0.3f,
                      at.pos.y - kPierTop,
                      true});
}

void addPost(const glm::vec3& foot, float radius, float below, float above, std::vector<Solid>& solids) {
    solids.push_back({{foot.x, foot.z}, {1, 0}, {radius, 0}, foot.y - below, foot.y + above});
}

void addSign(const RoadGeo& geo, const Profile& profile, const Sign& sign, std::vector<Solid>& solids) {
    constexpr float kRadius = 0.12f, kBelow = 0.3f, kHeight = 3;  // m
    const float s = std::clamp(sign.s, 0.f, geo.curve.length);
    addPost(geo.curve.pointAt(s, sign.lateral, profile.heightAt(s, sign.lateral)), kRadius, kBelow, kHeight, solids);
    solids.back().roadside = true;
}

bool namesAny(const std::string& name, std::initializer_list<std::string_view> words) {
    return std::ranges::any_of(words, [&](std::string_view word) { return name.find(word) != std::string::npos; });
}

}  // namespace

ObstacleMaker::ObstacleMaker(const Network& map, const GeoCache& geo, ModelSizes sizes)
    : map_(map), geo_(geo), sizes_(std::move(sizes)), items_(map) {}

Obstacles ObstacleMaker::ofRoad(const Road& road) {
    Obstacles made;
    const RoadGeo* geo = geo_.road(road.id);
    if (!geo) return made;
    for (const Instance& model : geo->mesh.instances) {
        const size_t before = made.solids.size();
        addModel(model.model, model.transform, kRoadsidePost, made.solids);
        if (made.solids.size() > before) made.solids.back().roadside = true;
    }
    if (road.profile.lanes.empty()) return made;

    const RoadItems& items = items_.on(road.id);
    for (const Barrier* barrier : items.barriers) addBarrier(map_, geo_, road, *barrier, made.walls);
    for (int i = 0; i < laneCount(road.profile); ++i)
        if (const Lane& lane = road.profile.lanes[i]; lane.type == LaneType::Barrier && lane.height >= kKerbHeight)
            addBarrierLane(*geo, road.profile, i, made.walls);
    for (const Pier* pier : items.piers) addPier(map_.terrain, *geo, road.profile, *pier, made.solids);
    for (const Sign* sign : items.signs) addSign(*geo, road.profile, *sign, made.solids);
    return made;
}

Obstacles ObstacleMaker::ofTunnel(const TunnelShape& tunnel) const {
    constexpr float kProbe = 2.1f;                   // m above the axis, where a car's side meets the tube
    constexpr float kFrom = 0.5f, kTo = 3;           // m above the axis
    constexpr float kJamb = 0.8f, kHalfJamb = 0.3f;  // m, the portal beside the opening
    Obstacles made;
    if (tunnel.radius <= kProbe || tunnel.axis.size() < 2) return made;

    const auto roadOf = [&](const TunnelShape& shape) {
        const Tunnel* found = map_.tunnel(shape.tunnel);
        return found ? found->road : 0;
    };
    const uint32_t road = roadOf(tunnel);
    constexpr float kBeside = 3;  // m; near enough to open into each other
    std::vector<const TunnelShape*> others;
    for (const TunnelShape& other : geo_.tunnels)
        if (touch(other, tunnel.boxMin - kBeside, tunnel.boxMax + kBeside) && roadOf(other) != road) others.push_back(&other);
    const auto inAnotherTube = [&](const glm::vec3& p) {
        return std::ranges::any_of(others, [&](const TunnelShape* other) { return insideTube(*other, p, 0); });
    };

    const float half = std::sqrt(tunnel.radius * tunnel.radius - kProbe * kProbe);
    const size_t last = tunnel.axis.size() - 1;
    for (const float hand : {-1.f, 1.f}) {
        WallLine wall{made.walls, kFrom, kTo, 0.1f, true};
        for (size_t i = 0; i <= last; ++i) {
            const glm::vec3 point = tunnel.axis[i] + hand * half * tunnel.side[i];
            const glm::vec3 middle = wall.begun ? (wall.last + point) / 2.f : point;
            if (inAnotherTube(middle + 0.6f * hand * tunnel.side[i] + kProbe * kUp)) wall.begun = false;
            wall.lineTo(point);
        }
    }
    for (const size_t end : {size_t{0}, last}) {
        const glm::vec3 out = tunnel.axis[end] - tunnel.axis[end == 0 ? 1 : end - 1];
        const glm::vec3 outwards = glm::normalize(glm::vec3(out.x + 1e-6f, 0, out.z));
        if (inAnotherTube(tunnel.axis[end] + 0.5f * outwards + kProbe * kUp)) continue;
        for (const float hand : {-1.f, 1.f}) {
            WallLine jamb{made.walls, kFrom, kTo, kHalfJamb, true};
            jamb.lineTo(tunnel.axis[end] + hand * (half - 0.05f) * tunnel.side[end]);
            jamb.lineTo(tunnel.axis[end] + hand * (tunnel.radius + kJamb) * tunnel.side[end]);
        }
    }
    return made;
}

Obstacles ObstacleMaker::ofCutting(const Cutting& cutting) const {
    Obstacles made;
    constexpr float kLowest = 0.5f;  // m; lower ones are climbed, as kerbs are
    for (const Cutting::Wall& wall : cutting.walls) {
        if (wall.deadEnd || std::max(wall.topA - wall.a.y, wall.topB - wall.b.y) < kLowest) continue;
        const glm::vec2 a = inPlan(wall.a), b = inPlan(wall.b), along = glm::normalize(b - a);
        const glm::vec2 middle = kWallThickness / 2 * glm::vec2(along.y, -along.x);
        made.walls.push_back(
            {a + middle, b + middle, std::min(wall.a.y, wall.b.y), std::max(wall.topA, wall.topB), kWallThickness / 2, true});
    }
    return made;
}

Obstacles ObstacleMaker::ofProp(const Prop& prop) {
    Obstacles made;
    addModel(catalogIndex(prop.model), propTransform(prop), std::clamp(0.7f * prop.scale, 0.3f, 2.f), made.solids);
    return made;
}

float ObstacleMaker::reachOf(const Prop& prop) {
    const Shape& shape = shapeOf(catalogIndex(prop.model));
    const glm::vec3 corner = glm::max(glm::abs(shape.low), glm::abs(shape.high));
    return std::max(kUnknownReach, glm::length(corner) * std::abs(prop.scale) * catalogScale(prop.model));
}

const ObstacleMaker::Shape& ObstacleMaker::shapeOf(int model) {
    const auto [entry, isNew] = shapes_.try_emplace(model);
    Shape& shape = entry->second;
    if (!isNew || model < 0 || model >= static_cast<int>(catalog().size())) return shape;
    const std::string name = lowerCase(catalog()[model].name);
    if (namesAny(name, {"grass", "flower", "bush", "plant", "mushroom", "crop", "lily", "fern", "clover", "leaf", "leaves",
                        "decal", "path"})) {
        shape.kind = Shape::Kind::None;
    } else if (sizes_.bounds && sizes_.bounds(model, shape.low, shape.high)) {
        const bool tree = namesAny(name, {"tree", "palm", "pine", "birch", "oak", "fir", "trunk"});
        shape.kind = tree ? Shape::Kind::Tree : Shape::Kind::Box;
    }
    return shape;
}

// `radius`: of the post that stands for a model of unknown size.
void ObstacleMaker::addModel(int model, const glm::mat4& transform, float radius, std::vector<Solid>& solids) {
    constexpr float kThinnest = 0.05f, kFlattest = 0.25f;  // m; smaller things are driven over
    const Shape& shape = shapeOf(model);
    if (shape.kind == Shape::Kind::None) return;
    const glm::vec3 x(transform[0]), y(transform[1]), z(transform[2]), foot(transform[3]);
    glm::vec3 low = shape.low, high = shape.high;
    if (shape.kind != Shape::Kind::Box) {
        float height = kUnknownHeight;
        if (shape.kind == Shape::Kind::Tree) {
            radius = std::clamp(0.06f * glm::length(x) * std::min(high.x - low.x, high.z - low.z), 0.15f, 0.45f);
            height = glm::length(y) * (high.y - low.y);
        }
        return addPost(foot, radius, 0.5f, std::max(1.f, height), solids);
    }

    const auto heightOf = [&](const glm::vec3& p) { return (transform * glm::vec4(p, 1)).y; };
    const float yLow = heightOf(low), yHigh = heightOf(high);
    glm::vec3 waistLow, waistHigh;
    if (const float scale = glm::length(y);
        sizes_.footprint && scale > 1e-6f && sizes_.footprint(model, kWaist / scale, waistLow, waistHigh)) {
        low = {waistLow.x, low.y, waistLow.z};
        high = {waistHigh.x, high.y, waistHigh.z};
    }
    const float alongX = glm::length(glm::vec2(x.x, x.z)), alongZ = glm::length(glm::vec2(z.x, z.z));
    if (alongX < 1e-5f || alongZ < 1e-5f) return;
    const glm::vec2 half(0.5f * (high.x - low.x) * alongX, 0.5f * (high.z - low.z) * alongZ);
    if (std::max(half.x, half.y) < kThinnest || std::abs(yHigh - yLow) < kFlattest) return;
    const glm::vec4 middle = transform * glm::vec4((low + high) / 2.f, 1);
    solids.push_back(
        {{middle.x, middle.z}, glm::vec2(x.x, x.z) / alongX, half, std::min(yLow, yHigh), std::max(yLow, yHigh), true});
}
