// From the pointer to places on the map, and from places to pixels.

#include <algorithm>
#include <cmath>
#include <glm/geometric.hpp>
#include <glm/mat4x4.hpp>
#include <glm/vec4.hpp>

#include "editor/editor.h"

namespace {

constexpr float kFarthestGround = 8000;  // m along a ray
constexpr int kMarchSteps = 4000;
constexpr float kCeilingSlack = 0.05f;  // m

bool belowGround(const Terrain& terrain, const glm::vec3& p) { return p.y < terrain.heightAt(p.x, p.z); }

// Whether the ray enters the box, a metre wider on every side, nearer than `farthest`.
bool entersBox(const Ray& ray, const glm::vec3& low, const glm::vec3& high, float farthest) {
    float from = 0, to = farthest;
    for (int i = 0; i < 3; ++i) {
        const float a = low[i] - 1 - ray.origin[i], b = high[i] + 1 - ray.origin[i];
        if (a > b) return false;  // an empty box
        if (std::abs(ray.dir[i]) < 1e-9f) {
            if (a > 0 || b < 0) return false;
            continue;
        }
        const float t0 = a / ray.dir[i], t1 = b / ray.dir[i];
        from = std::max(from, std::min(t0, t1));
        to = std::min(to, std::max(t0, t1));
        if (from > to) return false;
    }
    return true;
}

// The farthest that the road's surface ever reaches from its line.
float halfWidth(const Profile& profile) {
    const int n = int(profile.lanes.size());
    float width = std::max(std::abs(profile.laneLeft(0)), std::abs(profile.laneLeft(n)));
    if (profile.shaped())
        for (const float s : profile.shapeStations())
            width = std::max({width, std::abs(profile.edge(0, s)), std::abs(profile.edge(n, s))});
    return width;
}

struct RoadHit : Hit {
    float gap = 0;  // m between the point and the piece of the line it was measured on
};

// Tries the piece of road between two samples; a nearer hit replaces `best`.
void pickPiece(const Ray& ray, const Road& road, const CurveSample& a, const CurveSample& b, float width, RoadHit& best) {
    if (std::abs(ray.dir.y) < 1e-6f) return;
    const float height = (a.pos.y + b.pos.y) / 2;
    const float distance = (height - ray.origin.y) / ray.dir.y;
    if (distance < 0 || distance > best.dist + 0.001f) return;

    const glm::vec3 point = ray.origin + ray.dir * distance;
    const glm::vec2 along(b.pos.x - a.pos.x, b.pos.z - a.pos.z);
    const float squared = glm::dot(along, along);
    if (squared < 1e-9f) return;
    const float raw = glm::dot(glm::vec2(point.x - a.pos.x, point.z - a.pos.z), along) / squared;
    const float gap = std::max({raw - 1, -raw, 0.f}) * std::sqrt(squared);
    if (gap > 2) return;
    if (std::abs(distance - best.dist) < 0.001f && best.id == road.id && gap >= best.gap) return;

    const float u = std::clamp(raw, 0.f, 1.f);
    const glm::vec3 blend = a.side + (b.side - a.side) * u;
    glm::vec2 side(blend.x, blend.z);
    side = glm::length(side) < 1e-6f ? glm::normalize(glm::vec2(-along.y, along.x)) : glm::normalize(side);
    const glm::vec3 foot = a.pos + (b.pos - a.pos) * u;
    const float t = glm::dot(glm::vec2(point.x - foot.x, point.z - foot.z), side);
    if (std::abs(t) > width) return;
    const float s = a.s + (b.s - a.s) * u;
    const int n = int(road.profile.lanes.size());
    if (t < road.profile.edge(0, s) || t > road.profile.edge(n, s)) return;

    const glm::vec3 surface(point.x, height + road.profile.heightAt(s, t), point.z);
    best = {{SelKind::Road, road.id, -1, surface, s, t, distance}, gap};
}

}  // namespace

Ray Editor::rayAt(const glm::vec2& px) const {
    const glm::mat4 back = glm::inverse(camera.proj(viewportSize.x / viewportSize.y) * camera.view());
    const float x = 2 * px.x / viewportSize.x - 1, y = 1 - 2 * px.y / viewportSize.y;
    const glm::vec4 near = back * glm::vec4(x, y, -1, 1), far = back * glm::vec4(x, y, 1, 1);
    const glm::vec3 origin = glm::vec3(near) / near.w;
    return {origin, glm::normalize(glm::vec3(far) / far.w - origin)};
}

bool Editor::project(const glm::vec3& p, glm::vec2& px) const {
    const glm::vec4 c = camera.proj(viewportSize.x / viewportSize.y) * camera.view() * glm::vec4(p, 1);
    if (c.w < 0.05f) return false;
    px = {viewportSize.x * (c.x / c.w * 0.5f + 0.5f), viewportSize.y * (0.5f - c.y / c.w * 0.5f)};
    return c.z / c.w < 1;
}

bool Editor::rayPlane(const Ray& ray, float y, glm::vec3& out) {
    if (std::abs(ray.dir.y) < 1e-6f) return false;
    const float t = (y - ray.origin.y) / ray.dir.y;
    if (t < 0) return false;
    out = ray.origin + ray.dir * t;
    return true;
}

// Marches over the height grid, in longer steps farther away, then closes in on the crossing.
bool Editor::rayTerrain(const Ray& ray, glm::vec3& out) const {
    const Terrain& terrain = network.terrain;
    if (!terrain.heights) return rayPlane(ray, 0, out);
    const auto at = [&](float t) { return ray.origin + ray.dir * t; };
    const float top = terrain.maxH + 0.5f, bottom = terrain.minH - 0.5f;
    float t = ray.dir.y < 0 && ray.origin.y > top ? (ray.origin.y - top) / -ray.dir.y : 0;
    if (belowGround(terrain, at(t))) return false;

    for (int i = 0; i < kMarchSteps; ++i) {
        const float next = t + std::max(0.4f * terrain.cell, std::min(0.004f * t, 6.f));
        const glm::vec3 p = at(next);
        if (next > kFarthestGround || (p.y < bottom && ray.dir.y <= 0)) break;
        if (p.y > top && ray.dir.y >= 0) return false;
        if (belowGround(terrain, p)) {
            float above = t, below = next;
            for (int step = 0; step < 24; ++step) {
                const float middle = (above + below) / 2;
                (belowGround(terrain, at(middle)) ? below : above) = middle;
            }
            out = at(below);
            out.y = terrain.heightAt(out.x, out.z);
            return true;
        }
        t = next;
    }
    return rayPlane(ray, 0, out);
}

float Editor::pixelsToMeters(const glm::vec3& p) const {
    if (camera.topDown) return 2 * camera.halfHeight / viewportSize.y;
    return 2 * std::tan(camera.fov / 2) * glm::distance(camera.eye(), p) / viewportSize.y;
}

Hit Editor::pickRoad(const Ray& ray, uint32_t skipRoad) const {
    RoadHit best;
    for (const auto& [id, geo] : geoCache.roads) {
        if (id == skipRoad || !entersBox(ray, geo.boundsMin, geo.boundsMax, best.dist)) continue;
        const Road* road = network.road(id);
        if (!road) continue;
        const float width = halfWidth(road->profile);
        const auto& samples = geo.curve.samples;
        for (size_t i = 1; i < samples.size(); ++i) {
            if (samples[i].s < geo.trimStart - 0.5f || samples[i - 1].s > geo.curve.length - geo.trimEnd + 0.5f) continue;
            if (view2D && std::min(samples[i - 1].pos.y, samples[i].pos.y) > levelCeiling + kCeilingSlack) continue;
            pickPiece(ray, *road, samples[i - 1], samples[i], width, best);
        }
    }
    return best;
}

Hit Editor::pickJunction(const Ray& ray) const {
    Hit best;
    for (const auto& [id, geo] : geoCache.nodes) {
        const Node* node = geo.outline.size() < 3 ? nullptr : network.node(id);
        glm::vec3 point;
        if (!node || !rayPlane(ray, node->pos.y, point) || !geo.covers(point)) continue;
        const float distance = glm::distance(ray.origin, point);
        if (distance < best.dist) best = {SelKind::Node, id, -1, point, 0, 0, distance};
    }
    return best;
}

bool Editor::cursorSurface(const Ray& ray, glm::vec3& out) const {
    const Hit road = pickRoad(ray, 0), junction = pickJunction(ray);
    glm::vec3 ground;
    // A centimetre farther, so that what lies on the ground wins.
    const float groundDistance = rayTerrain(ray, ground) ? glm::distance(ray.origin, ground) + 0.01f : 1e30f;
    const bool isRoad = road.kind != SelKind::None && road.dist <= junction.dist && road.dist <= groundDistance;
    const bool isJunction = !isRoad && junction.kind != SelKind::None && junction.dist <= groundDistance;
    if (!isRoad && !isJunction && groundDistance >= 1e30f) return false;
    out = isRoad ? road.point : isJunction ? junction.point : ground;
    return true;
}
