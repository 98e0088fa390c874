#include "drive/drive_world.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <glm/common.hpp>
#include <glm/geometric.hpp>
#include <glm/vector_relational.hpp>

#include "drive/car_pose.h"
#include "geometry/cuttings.h"
#include "geometry/terrain_mesh.h"
#include "geometry/tunnel_shape.h"
#include "model/grid_cell.h"
#include "model/plane.h"

namespace {

constexpr float kBlock = 32;  // m, edge of what is made ready at once
constexpr float kCell = 4;    // m, edge of a cell of triangles in it
constexpr int kCells = static_cast<int>(kBlock / kCell);
constexpr float kSurroundings = 3;  // m of ground around a block that what stands in it looks at

constexpr float kStepUp = 0.5f;       // m above a body that it can still get onto
constexpr float kBuried = 1;          // m of ground above a road: then the ground is what one stands on
constexpr float kSteepest = 0.35f;    // height of a unit normal; steeper faces are no ground
constexpr float kMargin = 1;          // m around the bounds of parts
constexpr float kFoot = 1;            // m around the foot of a thing where the ground that it stands on may lie
constexpr float kMapEdge = 1;         // m that a car stays away from it
constexpr float kShallow = 0.3f;      // m of water that can be driven through
constexpr float kFloatDepth = 0.45f;  // m
constexpr float kShoreWidth = 0.01f;  // m

// A face to drive on, laid out for asking what lies at a place.
struct GroundTriangle {
    glm::vec3 corner;
    glm::vec2 toSecond, toThird;  // share of the way to the other corners, per metre from the first
    glm::vec2 slope;              // rise per metre
    bool paved;
};

Extent extentOf(const Wall& wall) {
    return {glm::min(wall.a, wall.b) - wall.halfWidth, glm::max(wall.a, wall.b) + wall.halfWidth};
}
Extent extentOf(const Solid& solid) { return {solid.centre - solid.reach(), solid.centre + solid.reach()}; }

std::optional<GroundTriangle> groundTriangle(const SurfVtx& a, const SurfVtx& b, const SurfVtx& c) {
    constexpr float kUnderside = -0.3f;
    const glm::vec2 toB = inPlan(b.pos - a.pos), toC = inPlan(c.pos - a.pos);
    const float area = cross(toB, toC);
    if (std::abs(area) < 1e-9f || a.normal.y < kUnderside) return {};
    const glm::vec2 second = glm::vec2(toC.y, -toC.x) / area, third = glm::vec2(-toB.y, toB.x) / area;
    const glm::vec2 slope = (b.pos.y - a.pos.y) * second + (c.pos.y - a.pos.y) * third;
    if (1 < kSteepest * std::sqrt(1 + glm::dot(slope, slope))) return {};
    return GroundTriangle{a.pos, second, third, slope, a.material == kMaterialPaved};
}

Surface facing(float height, const glm::vec2& slope) { return {height, glm::normalize(glm::vec3(-slope.x, 1, -slope.y))}; }

// The shortest way up a slope to where the ground is that much higher.
glm::vec2 upSlope(const Surface& ground, float rise) {
    const glm::vec2 downhill = inPlan(ground.normal) / ground.normal.y;
    return -rise / std::max(glm::dot(downhill, downhill), 1e-6f) * downhill;
}

}  // namespace

struct World::Block {
    glm::vec2 min{0};
    std::vector<GroundTriangle> triangles;
    std::array<std::vector<uint32_t>, kCells * kCells> cells;  // triangles that touch each
    std::vector<Wall> walls;
    std::vector<Solid> solids;
    std::vector<const TunnelShape*> tunnels;
    std::vector<const Cutting*> cuttings;

    bool holds(const glm::vec2& at) const {
        return at.x >= min.x && at.y >= min.y && at.x < min.x + kBlock && at.y < min.y + kBlock;
    }
    void addGround(const MeshData& mesh, size_t indices);
    // Calls `visit` with every face above or below a place, and its height there.
    template <class Visit>
    void facesAt(const glm::vec2& at, const Visit& visit) const;
    const GroundTriangle* highest(const glm::vec2& at, float limit, float& height) const;
    bool onCarriageway(const glm::vec2& at, float from, float to) const;
    void addTunnelWall(const Wall& wall);
};

void World::Block::addGround(const MeshData& mesh, size_t indices) {
    for (size_t i = 0; i + 2 < indices; i += 3) {
        const SurfVtx& a = mesh.surfVerts[mesh.surfIndices[i]];
        const SurfVtx& b = mesh.surfVerts[mesh.surfIndices[i + 1]];
        const SurfVtx& c = mesh.surfVerts[mesh.surfIndices[i + 2]];
        const glm::vec2 low = glm::min(glm::min(inPlan(a.pos), inPlan(b.pos)), inPlan(c.pos));
        const glm::vec2 high = glm::max(glm::max(inPlan(a.pos), inPlan(b.pos)), inPlan(c.pos));
        if (!touch({low, high}, {min - kSurroundings, min + kBlock + kSurroundings})) continue;
        const auto triangle = groundTriangle(a, b, c);
        if (!triangle) continue;
        const glm::ivec2 from = glm::clamp(glm::ivec2((low - min) / kCell), 0, kCells - 1);
        const glm::ivec2 to = glm::clamp(glm::ivec2((high - min) / kCell), 0, kCells - 1);
        for (int x = from.x; x <= to.x; ++x)
            for (int z = from.y; z <= to.y; ++z) cells[z * kCells + x].push_back(static_cast<uint32_t>(triangles.size()));
        triangles.push_back(*triangle);
    }
}

template <class Visit>
void World::Block::facesAt(const glm::vec2& at, const Visit& visit) const {
    constexpr float kEdge = 1e-4f;  // places on a shared edge belong to both faces
    const glm::ivec2 cell = glm::clamp(glm::ivec2((at - min) / kCell), 0, kCells - 1);
    for (const uint32_t index : cells[cell.y * kCells + cell.x]) {
        const GroundTriangle& face = triangles[index];
        const glm::vec2 away(at.x - face.corner.x, at.y - face.corner.z);
        const float u = glm::dot(away, face.toSecond), v = glm::dot(away, face.toThird);
        if (u >= -kEdge && v >= -kEdge && u + v <= 1 + kEdge) visit(face, face.corner.y + glm::dot(away, face.slope));
    }
}

const GroundTriangle* World::Block::highest(const glm::vec2& at, float limit, float& height) const {
    const GroundTriangle* found = nullptr;
    facesAt(at, [&](const GroundTriangle& face, float y) {
        if (y > limit || (found && y <= height)) return;
        found = &face;
        height = y;
    });
    return found;
}

// The sidewalk that a post stands on may itself lie over a carriageway.
bool World::Block::onCarriageway(const glm::vec2& at, float from, float to) const {
    bool found = false;
    facesAt(at, [&](const GroundTriangle& face, float y) { found |= face.paved && y > from && y < to; });
    return found;
}

// Without what would stand across a carriageway, between two that meet there, or in the corner that cars cut when they turn.
void World::Block::addTunnelWall(const Wall& wall) {
    constexpr float kPiece = 0.5f, kBeside = 1.5f, kCorner = 2, kHeadroom = 2;  // m
    const glm::vec2 way = wall.b - wall.a, along = way / glm::length(way);
    const glm::vec2 aside = kBeside * glm::vec2(-along.y, along.x), on = kCorner * along;
    const int pieces = static_cast<int>(std::ceil(glm::length(way) / kPiece));
    bool goesOn = false;
    for (int i = 0; i < pieces; ++i) {
        const glm::vec2 from = wall.a + way * (float(i) / pieces), to = wall.a + way * (float(i + 1) / pieces);
        const auto paved = [&](const glm::vec2& at) { return onCarriageway(at, wall.bottom - kHeadroom, wall.top); };
        const glm::vec2 middle = (from + to) / 2.f;
        const bool stands = !paved(from) && !paved(to) && !(paved(middle + aside) && paved(middle - aside)) &&
                            !paved(middle + on) && !paved(middle - on);
        if (stands && !goesOn) walls.push_back({from, to, wall.bottom, wall.top, wall.halfWidth});
        if (stands) walls.back().b = to;
        goesOn = stands;
    }
}

World::World(const Network& map, const GeoCache& geo, ModelSizes sizes)
    : map_(map), geo_(geo), maker_(map, geo, std::move(sizes)) {
    const auto add = [&](Part::Kind kind, size_t index, const glm::vec2& min, const glm::vec2& max) {
        parts_.push_back({kind, static_cast<uint32_t>(index), min - kMargin, max + kMargin});
    };
    for (size_t i = 0; i < map.roads.size(); ++i)
        if (const RoadGeo* road = geo.road(map.roads[i].id))
            add(Part::Kind::Road, i, inPlan(road->boundsMin), inPlan(road->boundsMax));
    for (size_t i = 0; i < map.nodes.size(); ++i) {
        const auto junction = geo.nodes.find(map.nodes[i].id);
        if (junction == geo.nodes.end() || junction->second.mesh.surfIndices.empty()) continue;
        const Extent extent = extentOf(junction->second.outline);
        add(Part::Kind::Junction, i, extent.min, extent.max);
    }
    for (size_t i = 0; i < geo.tunnels.size(); ++i) add(Part::Kind::Tunnel, i, geo.tunnels[i].boxMin, geo.tunnels[i].boxMax);
    for (size_t i = 0; i < geo.cuttings.size(); ++i) add(Part::Kind::Cutting, i, geo.cuttings[i].boxMin, geo.cuttings[i].boxMax);
    for (size_t i = 0; i < map.props.size(); ++i) {
        const glm::vec2 at = inPlan(map.props[i].pos);
        const float reach = maker_.reachOf(map.props[i]);
        add(Part::Kind::Prop, i, at - reach, at + reach);
    }
}

World::~World() = default;

const World::Block& World::blockAt(int x, int z) const {
    const glm::vec2 min = kBlock * glm::vec2(x, z);
    if (last_ && last_->min == min) return *last_;
    std::unique_ptr<Block>& block = blocks_[gridKey(x, z)];
    if (!block) {
        block = std::make_unique<Block>();
        block->min = min;
        fill(*block);
    }
    last_ = block.get();
    return *block;
}

void World::fill(Block& block) const {
    std::vector<uint32_t> near;
    for (size_t i = 0; i < parts_.size(); ++i)
        if (touch({parts_[i].min, parts_[i].max}, {block.min - kSurroundings, block.min + kBlock + kSurroundings}))
            near.push_back(static_cast<uint32_t>(i));

    for (const uint32_t i : near) {
        const Part& part = parts_[i];
        if (part.kind == Part::Kind::Road) {
            const RoadGeo& road = *geo_.road(map_.roads[part.index].id);
            block.addGround(road.mesh, road.groundIndexCount);
        } else if (part.kind == Part::Kind::Junction) {
            const MeshData& mesh = geo_.nodes.at(map_.nodes[part.index].id).mesh;
            block.addGround(mesh, mesh.surfIndices.size());
        } else if (part.kind == Part::Kind::Tunnel) {
            block.tunnels.push_back(&geo_.tunnels[part.index]);
        } else if (part.kind == Part::Kind::Cutting) {
            block.cuttings.push_back(&geo_.cuttings[part.index]);
        }
    }
    for (const uint32_t i : near) {
        const Obstacles& made = obstaclesOf(i);
        for (const Wall& wall : made.walls) {
            if (wall.ofTunnel) {
                if (block.holds((wall.a + wall.b) / 2.f)) block.addTunnelWall(wall);
            } else if (touch(extentOf(wall), {block.min, block.min + kBlock})) {
                block.walls.push_back(wall);
            }
        }
        for (const Solid& solid : made.solids) {
            // What was placed by rule beside one road may stand in the middle of another: nobody would get past it.
            const bool stands =
                solid.roadside
                    ? block.holds(solid.centre) && !block.onCarriageway(solid.centre, solid.bottom - kFoot, solid.bottom + kFoot)
                    : touch(extentOf(solid), {block.min, block.min + kBlock});
            if (stands) block.solids.push_back(solid);
        }
    }
}

const Obstacles& World::obstaclesOf(uint32_t index) const {
    const auto [entry, isNew] = obstacles_.try_emplace(index);
    if (!isNew) return entry->second;
    const Part& part = parts_[index];
    if (part.kind == Part::Kind::Road) entry->second = maker_.ofRoad(map_.roads[part.index]);
    if (part.kind == Part::Kind::Tunnel) entry->second = maker_.ofTunnel(geo_.tunnels[part.index]);
    if (part.kind == Part::Kind::Cutting) entry->second = maker_.ofCutting(geo_.cuttings[part.index]);
    if (part.kind == Part::Kind::Prop) entry->second = maker_.ofProp(map_.props[part.index]);
    return entry->second;
}

const Obstacles& World::around(const glm::vec2& at, float reach) const {
    around_.walls.clear();
    around_.solids.clear();
    const glm::vec2 low = at - reach, high = at + reach;
    const glm::ivec2 from = glm::floor(low / kBlock), to = glm::floor(high / kBlock);
    for (int x = from.x; x <= to.x; ++x)
        for (int z = from.y; z <= to.y; ++z) {
            const Block& block = blockAt(x, z);
            for (const Wall& wall : block.walls)
                if (touch(extentOf(wall), {low, high})) around_.walls.push_back(wall);
            for (const Solid& solid : block.solids)
                if (touch(extentOf(solid), {low, high})) around_.solids.push_back(solid);
        }
    return around_;
}

std::optional<World::Ground> World::groundAt(const glm::vec2& at) const {
    constexpr float kBeyondEdge = 3;  // m of level ground, for the wheels of a car that stands at the map's edge
    const Terrain& terrain = map_.terrain;
    const glm::vec2 wanted = (at - glm::vec2(terrain.originX, terrain.originZ)) / terrain.cell;
    const glm::vec2 grid = glm::clamp(wanted, glm::vec2(0), glm::vec2(terrain.resX - 1, terrain.resZ - 1));
    if (!(glm::distance(wanted, grid) * terrain.cell <= kBeyondEdge)) return {};
    if (!terrain.heights) return Ground{-kGroundDrop};
    const int i = std::min(static_cast<int>(grid.x), terrain.resX - 2), j = std::min(static_cast<int>(grid.y), terrain.resZ - 2);
    const float tx = grid.x - i, tz = grid.y - j;
    const float* row = terrain.heights->data() + size_t(j) * terrain.resX + i;
    const float h00 = row[0], h10 = row[1], h01 = row[terrain.resX], h11 = row[terrain.resX + 1];
    // The two faces of a grid cell meet along its diagonal.
    const glm::vec2 rise = tx > tz ? glm::vec2(h10 - h00, h11 - h10) : glm::vec2(h11 - h01, h01 - h00);
    const glm::vec2 within(grid.x == wanted.x, grid.y == wanted.y);
    return Ground{h00 + tx * rise.x + tz * rise.y - kGroundDrop, within * rise / terrain.cell};
}

bool World::inTunnel(const glm::vec3& p, float spare) const {
    const glm::ivec2 square = glm::floor(inPlan(p) / kBlock);
    const Block& block = blockAt(square.x, square.y);
    return std::ranges::any_of(block.tunnels, [&](const TunnelShape* tunnel) { return insideTube(*tunnel, p, spare); }) ||
           std::ranges::any_of(block.cuttings, [&](const Cutting* cutting) { return insideCutting(*cutting, inPlan(p)); });
}

std::optional<Surface> World::surface(const glm::vec2& at, float fromY, float firmFrom) const {
    const glm::ivec2 square = glm::floor(at / kBlock);
    const float limit = fromY + kStepUp;
    float height = 0;
    const GroundTriangle* road = blockAt(square.x, square.y).highest(at, limit, height);

    const auto ground = groundAt(at);
    const bool onGround =
        ground && ground->height <= limit && (!road || (ground->height > height + kBuried && height < firmFrom));
    if (onGround && !inTunnel({at.x, ground->height, at.y})) return facing(ground->height, ground->slope);
    if (!road) return {};
    return facing(height, road->slope);
}

float World::height(const glm::vec2& at, float fromY) const {
    if (const auto found = surface(at, fromY)) return found->height;
    if (const auto above = surface(at, 1e9f)) return above->height;
    return map_.terrain.heightAt(at.x, at.y);
}

Surface World::under(const glm::vec2& at, float fromY) const {
    constexpr float kSteepestFelt = 0.5f;  // height of a unit normal; what is steeper carries like level ground
    if (auto found = surface(at, fromY)) {
        if (found->normal.y <= kSteepestFelt) found->normal = kUp;
        return *found;
    }
    return {std::min(map_.terrain.heightAt(at.x, at.y), fromY - kRideHeight)};
}

bool World::inHill(const glm::vec2& at, float y, float besideTube) const {
    const auto ground = groundAt(at);
    return ground && ground->height > y && !inTunnel({at.x, y, at.y}, besideTube);
}

glm::vec3 World::keepOnLand(const glm::vec3& to, const glm::vec3& before) const {
    const Terrain& terrain = map_.terrain;
    glm::vec3 p = to;
    const auto hold = [](float& at, float last, float low, float high) {
        if ((at < low && at < last) || (at > high && at > last)) at = last;
    };
    hold(p.x, before.x, terrain.originX + kMapEdge, terrain.originX + (terrain.resX - 1) * terrain.cell - kMapEdge);
    hold(p.z, before.z, terrain.originZ + kMapEdge, terrain.originZ + (terrain.resZ - 1) * terrain.cell - kMapEdge);

    const auto inDeepWater = [&](const glm::vec3& at) {
        const float water = terrain.waterAt(at.x, at.z);
        if (std::isnan(water) || water + kShallow <= at.y - kRideHeight || inTunnel(at)) return false;
        return water > under(inPlan(at), at.y).height + kShallow;
    };
    // Whoever fell in all the same stands on the bed, and may drive out again whichever way.
    if (!inDeepWater(p) || inDeepWater(before)) return p;
    // A bank pulls at a car all the time. At the shore it could not even drive along there if all of its move were taken back.
    constexpr float kSpare = 5e-4f;  // m that the water there is shallower than it need be
    const Surface bed = under(inPlan(p), p.y);
    const glm::vec2 back = upSlope(bed, terrain.waterAt(p.x, p.z) - bed.height - kShallow + kSpare);
    const glm::vec3 ashore(p.x + back.x, p.y, p.z + back.y);
    if (glm::length(back) <= glm::distance(inPlan(p), inPlan(before)) + kShoreWidth && !inDeepWater(ashore)) return ashore;
    return {before.x, std::max(terrain.waterAt(p.x, p.z) + kRideHeight - kFloatDepth, p.y), before.z};
}
