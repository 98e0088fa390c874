#include "geometry/roads_on_land.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <unordered_set>

#include "geometry/raised_roads.h"
#include "geometry/road_ground.h"
#include "geometry/road_points.h"
#include "geometry/tunnel_cover.h"
#include "model/stop.h"
#include "model/terrain_grid.h"
#include "model/terrain_water.h"

namespace {

constexpr double kMoved = 0.01;  // m

// The roads with a place of which this holds.
template <class Holds>
std::vector<uint32_t> roadsWith(const Network& map, const RoadNet& net, const Holds& holds) {
    std::vector<uint32_t> roads;
    for (size_t i = 0; i < net.lines.size(); ++i) {
        const RoadNet::Line& line = net.lines[i];
        size_t stop = 0;
        while (stop < line.stops() && !holds(line.place(stop))) ++stop;
        if (stop < line.stops()) roads.push_back(map.roads[i].id);
    }
    return roads;
}

// Shapes the land as if every road were an ordinary street, on a copy of the map.
Terrain shapedToStreets(Network map, const RoadNet& net, const std::vector<double>& levels, Terrain land,
                        const std::vector<uint32_t>& roads) {
    setHeights(map, net, levels);
    map.terrain = std::move(land);
    GeoCache geo = geometryOf(map);
    geo.cuttings.clear();  // they belong to roads that have not gone down yet
    shapeGround(map, geo, roads);
    return std::move(map.terrain);
}

// Whether the streets belong to the ground. Hills can have been imported without them.
bool lieOnGround(const Network& map, const RoadNet& net) {
    constexpr float kOff = 1.5f;  // m
    if (map.terrain.minH == map.terrain.maxH) return true;
    std::unordered_set<uint32_t> structures;
    for (const Pier& pier : map.piers) structures.insert(pier.road);
    for (const Tunnel& tunnel : map.tunnels) structures.insert(tunnel.road);
    int on = 0, off = 0;
    for (size_t i = 0; i < net.lines.size(); ++i)
        for (size_t stop = 0; !structures.contains(map.roads[i].id) && stop < net.lines[i].stops(); ++stop) {
            const RoadNet::Place& place = net.places[net.lines[i].place(stop)];
            ++(std::abs(place.height - groundForStreets(map.terrain, place.at)) < kOff ? on : off);
        }
    return on >= off;
}

std::vector<double> sum(std::vector<double> a, const std::vector<double>& b) {
    std::ranges::transform(a, b, a.begin(), std::plus());
    return a;
}

// The roads with structures on dams or in cuts of the map's ground, and those that new ramps lift off theirs.
std::vector<uint32_t> carriedRoads(const Network& map, const RoadNet& net, const RaisedRoads& raised,
                                   const std::vector<double>& moves) {
    return roadsWith(map, net, [&](uint32_t place) {
        constexpr double kOnGround = 0.3, kRaised = 0.4;  // m
        const auto& [at, height, length] = net.places[place];
        return std::abs(raised.height[place] + std::max(moves[place], 0.)) > kRaised &&
               std::abs(height - map.terrain.heightAt(at.x, at.y)) < kOnGround;
    });
}

// The roads that lie otherwise now than the land was shaped for, and those they cross.
std::vector<uint32_t> changedRoads(const Network& map, const RoadNet& net, const RaisedRoads& raised,
                                   const std::vector<double>& moves) {
    std::vector<bool> crossed(net.places.size(), false);
    for (const RoadNet::Beside& beside : net.beside)
        if (beside.over != 0) crossed[beside.place] = true;
    return roadsWith(
        map, net, [&](uint32_t place) { return crossed[place] || raised.height[place] != 0 || std::abs(moves[place]) > kMoved; });
}

// Where the land stays, so do the roads: the heights of their streets there, by place, and NaN for the others. Streets that were
// left in the air come down.
std::vector<double> levelsThatStay(const Network& map, const RoadNet& net, const RaisedRoads& raised,
                                   const ChangedGround& where) {
    constexpr float kOff = 1.5f;  // m
    std::vector<double> levels(net.places.size(), NAN);
    for (size_t i = 0; i < levels.size(); ++i)
        if (!where.reaches(net.places[i].at)) levels[i] = net.places[i].height - raised.height[i];
    for (const RoadNet::Line& line : net.lines) {
        size_t off = 0;
        for (size_t stop = 0; stop < line.stops(); ++stop) {
            const uint32_t place = line.place(stop);
            const auto& [at, height, length] = net.places[place];
            off += raised.held[place] == RoadSupport::Fixed && std::abs(height - groundForStreets(map.terrain, at)) > kOff;
        }
        for (size_t stop = 0; 2 * off > line.stops() && stop < line.stops(); ++stop) levels[line.place(stop)] = NAN;
    }
    return levels;
}

std::vector<uint32_t> among(const std::vector<uint32_t>& all, std::vector<uint32_t> roads) {
    const std::unordered_set<uint32_t> known(all.begin(), all.end());
    std::erase_if(roads, [&](uint32_t road) { return !known.contains(road); });
    return roads;
}

// Beside new land the roads are laid again, too, and on the hills of old: not on their own dams.
void layBare(Terrain& land, const Terrain& ground, const Terrain& bare, const ChangedGround& where) {
    float* heights = land.mutableData();
    forSamples(land, {0, 0, land.resX - 1, land.resZ - 1}, [&](size_t i, const glm::vec2& at) {
        if (heights[i] == groundAt(ground, i) && where.reaches(at)) heights[i] = groundAt(bare, i);
    });
}

}  // namespace

void layOnLand(Network& map, Terrain land, const std::optional<Terrain>& known) {
    const RoadNet net = roadNet(map);
    std::optional<Terrain> bare = known;
    if (!lieOnGround(map, net)) {
        map.terrain.heights.reset();
        groundFromRoads(map);
        bare.reset();
    }
    const ChangedGround where(map.terrain, land);
    if (bare) layBare(land, map.terrain, *bare, where);
    RaisedRoads raised = findRaisedRoads(map, net, [&] {
        return bare ? BareGround{*bare, false} : landWithoutRoads(map, net, land, where);
    });
    const std::vector<double> still = levelsThatStay(map, net, raised, where);
    for (uint32_t i = 0; i < still.size(); ++i)
        if (!std::isnan(still[i])) raised.held[i] = RoadSupport::Fixed;
    const std::vector<uint32_t> laid = roadsWith(map, net, [&](uint32_t place) { return std::isnan(still[place]); });
    const Terrain wet = withoutHangingWater(land);
    const std::vector<double> ground = groundAlong(net, wet);
    const std::vector<double> levels = roadLevels(net, ground, raised.held, streetLevels(net, ground, wet, still));
    if (stopWanted()) return;
    land = shapedToStreets(map, net, levels, std::move(land), laid);

    const std::vector<double> heights = sum(levels, raised.height), moves = roomOnLand(map, net, raised.held, land, heights);
    if (stopWanted()) return;
    const std::vector<uint32_t> anew =
        roadsWith(map, net, [&](uint32_t place) { return std::isnan(still[place]) || std::abs(moves[place]) > kMoved; });
    const std::vector<uint32_t> carried = among(anew, carriedRoads(map, net, raised, moves)),
                                changed = among(anew, changedRoads(map, net, raised, moves));
    setHeights(map, net, sum(heights, moves));
    keepInPlan(map, net);
    map.terrain = std::move(land);
    if (changed.empty()) return;
    const GeoCache geo = geometryOf(map);
    shapeGround(map, geo, carried);
    // Where a ramp sank only a little, no cutting holds the ground.
    shapeGround(map, geo, changed, {.banks = 4, .deepestCut = 0.5f, .highestFill = 0});
    coverTunnels(map, geo);
}
