#include "formats/openstreetmap/osm_parallel_roads.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <glm/geometric.hpp>
#include <iterator>
#include <optional>
#include <string>
#include <unordered_map>
#include <unordered_set>
#include <utility>

#include "formats/imported_roads.h"
#include "formats/openstreetmap/osm_rings.h"
#include "model/carriageway.h"
#include "model/grid_cell.h"
#include "model/plane.h"

namespace {

constexpr float kStep = 5;           // m between the places of a road that are looked at
constexpr float kBetween = 0.6f;     // m between two carriageways: junctions take less for one
constexpr float kSlope = 0.2f;       // m aside for each along the road, where it begins to give way...
constexpr float kFastSlope = 0.03f;  // ...and on motorways and trunk roads
constexpr float kUnmoved = 0.05f;    // m
constexpr int kRounds = 6;           // a street that gives way can come near to the next one

// A place on a road, and how far it moves to its right.
struct Place {
    size_t road;
    float s;
    glm::vec2 pos, dir, side;
    float left, right;  // edges of the carriageway
    bool onRing;        // of a roundabout, or inside it
    float moved = 0;
};

// Another road beside a place.
struct Contact {
    size_t place, other;  // both are places
    float apart;          // m to the right
    bool turned;          // the other road runs the other way
    float between;        // m that the two carriageways need there
    float side = 0;       // on which it belongs: 1 right, -1 left
};

int cellOf(float v) { return gridCell(v, 20); }  // m, more than two roads side by side need
uint64_t cellAt(const glm::vec2& pos) { return gridKey(cellOf(pos.x), cellOf(pos.y)); }

class Parting {
public:
    Parting(Network& map, const std::vector<OsmStretch>& stretches) : map_(map), stretches_(stretches) {}
    void run(float most);  // no place moves by more
    void dropSidewalks();

private:
    void look(float most);
    void addPlaces();
    void placesAround(const Place& place, std::vector<size_t>& around) const;
    void findContacts(size_t place, const std::vector<size_t>& around);
    std::optional<float> needBetween(const Place& a, const Place& b) const;
    void chooseSides();
    float gap(const Contact& contact) const;
    void giveWay();
    void moveNodes();
    void smooth(size_t road);
    void shape(size_t road);
    uint64_t pairOf(size_t a, size_t b) const {
        const auto [first, second] = std::minmax(places_[a].road, places_[b].road);
        return uint64_t(first) << 32 | second;
    }
    // 1 or -1: turns "so far to the right, seen from this road" into "seen from the road that comes first in the map", and back.
    float sideSign(size_t place, size_t other, bool turned) const {
        return places_[place].road < places_[other].road || turned ? 1 : -1;
    }
    bool isFast(size_t road) const { return ::isFast(*stretches_[road].way); }
    // The share of the way that a road takes where another one beside it needs room. Motorways and trunk roads don't swerve for
    // their links.
    float shareOf(size_t road, size_t other) const {
        const bool link = isLink(road), beside = isLink(other);
        return link == beside || !isFast(road) || !isFast(other) ? 0.5f : link ? 1 : 0;
    }
    bool isLink(size_t road) const { return ::isLink(*stretches_[road].way); }
    size_t count(size_t road) const { return first_[road + 1] - first_[road]; }

    Network& map_;
    const std::vector<OsmStretch>& stretches_;
    std::vector<Curve> curves_;
    float most_ = 0;  // m
    std::vector<Place> places_;
    std::vector<size_t> first_;  // place of each road, and the end
    std::unordered_map<uint64_t, std::vector<size_t>> cells_;
    std::vector<Contact> contacts_;
    std::unordered_map<uint64_t, float> order_;  // by pair of roads: positive where the second runs right of the first
    std::unordered_map<uint32_t, glm::vec2> nodeMoves_;
};

void Parting::look(float most) {
    most_ = most;
    curves_.clear();
    places_.clear();
    first_.clear();
    cells_.clear();
    contacts_.clear();
    order_.clear();
    nodeMoves_.clear();
    addPlaces();
    std::vector<size_t> around;
    const Place* last = nullptr;  // whose surroundings these are
    for (size_t i = 0; i < places_.size(); ++i) {
        const Place& place = places_[i];
        if (place.onRing) continue;
        const bool sameCell = last && last->road == place.road && cellAt(last->pos) == cellAt(place.pos);
        if (!sameCell) placesAround(place, around);
        last = &place;
        findContacts(i, around);
    }
    chooseSides();
}

void Parting::run(float most) {
    look(most);
    if (contacts_.empty()) return;
    for (int round = 0; round < kRounds; ++round) giveWay();
    moveNodes();
    for (size_t road = 0; road < map_.roads.size(); ++road) {
        smooth(road);
        shape(road);
    }
    for (const auto& [id, move] : nodeMoves_) map_.node(id)->pos += glm::vec3(move.x, 0, move.y);
}

void Parting::addPlaces() {
    for (size_t i = 0; i < map_.roads.size(); ++i) {
        const Road& road = map_.roads[i];
        const Curve& curve = curves_.emplace_back(map_.roadCurve(road));
        const Node &a = *map_.node(road.a), &b = *map_.node(road.b);
        first_.push_back(places_.size());
        const LaneRange paved = carriagewayLanes(road.profile.lanes);
        const int steps = std::max(1, static_cast<int>(std::ceil(curve.length / kStep)));
        for (int k = 0; k <= steps; ++k) {
            const float s = curve.length * k / steps;
            const CurveSample sample = curve.at(s);
            const bool onRing = insideRoundabout(a, sample.pos) || insideRoundabout(b, sample.pos);
            const std::vector<float> edges = edgesAt(road.profile, s);
            if (!onRing) cells_[cellAt(inPlan(sample.pos))].push_back(places_.size());
            places_.push_back({i, s, inPlan(sample.pos), inPlan(sample.dir), inPlan(sample.side), edges[paved.first],
                               edges[paved.last], onRing});
        }
    }
    first_.push_back(places_.size());
}

// m between two roads that run side by side there, and not on from one another. The branches of a lane split begin as one
// surface, at whatever angle they part.
std::optional<float> Parting::needBetween(const Place& a, const Place& b) const {
    constexpr float kAlongside = 0.94f;  // cosine of 20 degrees
    constexpr float kNearNode = 40;      // m
    if (stretches_[a.road].level != stretches_[b.road].level) return {};
    const Road &one = map_.roads[a.road], &two = map_.roads[b.road];
    for (const uint32_t node : {one.a, one.b}) {
        if (node != two.a && node != two.b) continue;
        const bool fromA = one.a == node, fromB = two.a == node, split = map_.node(node)->split;
        const bool sameWay = (glm::dot(a.dir, b.dir) > 0) == (fromA == fromB);
        const float alongA = fromA ? a.s : curves_[a.road].length - a.s, alongB = fromB ? b.s : curves_[b.road].length - b.s;
        const bool near = std::max(alongA, alongB) <= kNearNode;
        if (near && !sameWay) return {};
        // An exit may follow its motorway for long, which does not swerve for it.
        if (split && (near || (sameWay && isFast(a.road)))) return 0;
    }
    return std::abs(glm::dot(a.dir, b.dir)) > kAlongside ? std::optional(kBetween) : std::nullopt;
}

// The places of other roads in the cell of a place and those next to it.
void Parting::placesAround(const Place& place, std::vector<size_t>& around) const {
    around.clear();
    for (const int dx : {-1, 0, 1})
        for (const int dz : {-1, 0, 1}) {
            const auto cell = cells_.find(gridKey(cellOf(place.pos.x) + dx, cellOf(place.pos.y) + dz));
            if (cell == cells_.end()) continue;
            std::ranges::copy_if(cell->second, std::back_inserter(around),
                                 [&](size_t other) { return places_[other].road != place.road; });
        }
}

void Parting::findContacts(size_t index, const std::vector<size_t>& around) {
    constexpr float kSomeWay = 0.5f;  // cosine of 60 degrees
    const Place& place = places_[index];
    for (const size_t other : around) {
        const Place& near = places_[other];
        const glm::vec2 between = near.pos - place.pos;
        const float together = glm::dot(near.dir, place.dir), along = -glm::dot(between, place.dir);
        const float share = std::abs(together) > kSomeWay ? together : 1;
        if (std::abs(along) > 0.6f * kStep * std::abs(share)) continue;
        const float on = along / share;
        const float apart = glm::dot(between + on * near.dir, place.side);
        const float reach = std::max(-place.left, place.right) + std::max(-near.left, near.right) + kBetween + 2 * most_;
        if (std::abs(apart) > reach) continue;
        if (std::abs(together) > kSomeWay) order_[pairOf(index, other)] += sideSign(index, other, together < 0) * apart;
        if (const std::optional<float> need = needBetween(place, near))
            contacts_.push_back({index, other, apart, together < 0, *need});
    }
}

// Lines that lie nearly on each other say little of their order: that is taken where they are apart.
void Parting::chooseSides() {
    constexpr float kSure = 1.5f;  // m
    for (Contact& contact : contacts_) {
        const float order =
            order_.at(pairOf(contact.place, contact.other)) * sideSign(contact.place, contact.other, contact.turned);
        const float side = std::abs(contact.apart) > kSure ? contact.apart : order;
        contact.side = side < 0 ? -1.f : 1.f;
    }
}

// m between the two carriageways, less than 0 where they overlap.
float Parting::gap(const Contact& contact) const {
    const Place &place = places_[contact.place], &other = places_[contact.other];
    const bool right = contact.side > 0;
    const float own = right ? place.right : -place.left;
    const float facing = right != contact.turned ? -other.left : other.right;
    return contact.side * (contact.apart + (contact.turned ? -other.moved : other.moved) - place.moved) - own - facing;
}

void Parting::giveWay() {
    std::vector<glm::vec2> push(places_.size(), glm::vec2(0));  // to the left and right
    for (const Contact& contact : contacts_) {
        float& pushed = push[contact.place][contact.side > 0 ? 0 : 1];
        pushed = std::max(pushed,
                          shareOf(places_[contact.place].road, places_[contact.other].road) * (contact.between - gap(contact)));
    }
    for (size_t i = 0; i < places_.size(); ++i)
        places_[i].moved = std::clamp(places_[i].moved + push[i].y - push[i].x, -most_, most_);
}

// Junctions go along with the streets on which they lie, but not with links of a main road there, and lane splits with their
// trunk.
void Parting::moveNodes() {
    constexpr float kEdge = 1;  // m
    struct Sum {
        glm::vec2 move{0};
        int ends = 0;
    };
    std::unordered_map<uint32_t, Sum> sums;
    std::unordered_set<uint32_t> onMainRoad;
    for (size_t i = 0; i < map_.roads.size(); ++i)
        if (isFast(i) && !isLink(i)) onMainRoad.insert({map_.roads[i].a, map_.roads[i].b});
    for (size_t i = 0; i < map_.roads.size(); ++i)
        for (const bool atEnd : {false, true}) {
            const Place& end = places_[atEnd ? first_[i + 1] - 1 : first_[i]];
            const Node& node = *map_.node(atEnd ? map_.roads[i].b : map_.roads[i].a);
            if (std::abs(end.moved) < kUnmoved || (node.split && node.trunk != map_.roads[i].id)) continue;
            if (isFast(i) && isLink(i) && onMainRoad.contains(node.id)) continue;
            Sum& sum = sums[node.id];
            sum.move += end.moved * end.side;
            ++sum.ends;
        }
    const Terrain& terrain = map_.terrain;
    const auto onEdge = [](float at, float from, float size) {
        return std::abs(at - from) < kEdge || std::abs(at - from - size) < kEdge;
    };
    for (const auto& [id, sum] : sums) {
        const Node& node = *map_.node(id);
        if (node.control == JunctionControl::Roundabout) continue;
        glm::vec2 move = sum.move / float(sum.ends);
        if (onEdge(node.pos.x, terrain.originX, (terrain.resX - 1) * terrain.cell)) move.x = 0;
        if (onEdge(node.pos.z, terrain.originZ, (terrain.resZ - 1) * terrain.cell)) move.y = 0;
        if (glm::length(move) > kUnmoved) nodeMoves_[id] = move;
    }
}

// A road gives way over some length, and ends at its nodes.
void Parting::smooth(size_t road) {
    const float slope = isFast(road) ? kFastSlope : kSlope;
    Place* places = &places_[first_[road]];
    const size_t last = count(road) - 1;
    const auto soften = [&](size_t from, size_t to) {
        const float step = slope * std::abs(places[from].s - places[to].s);
        const float before = places[from].moved;
        float& moved = places[to].moved;
        if (std::abs(before) - step > std::abs(moved)) moved = std::copysign(std::abs(before) - step, before);
    };
    for (size_t k = 1; k <= last; ++k) soften(k - 1, k);
    for (size_t k = last; k > 0; --k) soften(k, k - 1);

    const auto endMove = [&](uint32_t node, const Place& end) {
        const auto move = nodeMoves_.find(node);
        return move == nodeMoves_.end() ? 0 : glm::dot(move->second, end.side);
    };
    const float length = curves_[road].length;
    const float a = endMove(map_.roads[road].a, places[0]), b = endMove(map_.roads[road].b, places[last]);
    for (size_t k = 0; k <= last; ++k) {
        const float fromA = slope * places[k].s, fromB = slope * (length - places[k].s);
        places[k].moved = std::clamp(std::clamp(places[k].moved, a - fromA, a + fromA), b - fromB, b + fromB);
    }
}

// Moves the road's points, and adds some where it begins and ends to give way.
void Parting::shape(size_t index) {
    constexpr float kTolerance = 0.1f, kClosest = 5;  // m
    std::vector<glm::vec2> moves;                     // by station
    bool moved = false;
    for (size_t i = first_[index]; i < first_[index + 1]; ++i) {
        moves.emplace_back(places_[i].s, places_[i].moved);
        moved |= std::abs(places_[i].moved) > kUnmoved;
    }
    if (!moved) return;
    Road& road = map_.roads[index];
    const Curve& curve = curves_[index];
    std::vector<float> stations = curve.stationsOf(road.ctrl);
    const size_t own = stations.size();
    for (const glm::vec2& change : simplify(moves, kTolerance)) {
        const auto near = [&](float s) { return std::abs(s - change.x) < kClosest; };
        if (change.x < kClosest || change.x > curve.length - kClosest) continue;
        if (std::none_of(stations.begin(), stations.begin() + own, near)) stations.push_back(change.x);
    }
    std::sort(stations.begin(), stations.end());
    road.ctrl.clear();
    for (const float s : stations) {
        const auto next = std::find_if(moves.begin() + 1, moves.end() - 1, [s](const glm::vec2& at) { return at.x >= s; });
        const float t = (s - next[-1].x) / std::max(next->x - next[-1].x, 1e-3f);
        road.ctrl.push_back(curve.pointAt(s, glm::mix(next[-1].y, next->y, std::clamp(t, 0.f, 1.f)), 0));
    }
}

void dropSidewalk(Road& road, bool right) {
    Profile& profile = road.profile;
    const int lane = right ? laneCount(profile) - 1 : 0;
    if (profile.lanes[lane].type != LaneType::Sidewalk) return;
    const float width = profile.lanes[lane].width;
    profile.eraseLane(lane);
    profile.offset += right ? -width / 2 : width / 2;  // the others stay in place
    (right ? road.lightsRight : road.lightsLeft) = false;
}

// Nobody walks between the halves of a street. At a lane split the sidewalks at the gore have a shape of their own.
void Parting::dropSidewalks() {
    constexpr float kNarrowest = 1.5f, kShare = 0.6f;  // m between two carriageways; of a road's length
    constexpr float kSidewalk = 2;                     // m
    look(kSidewalk);
    std::vector<std::array<bool, 2>> crowded(places_.size());
    for (const Contact& contact : contacts_)
        if (gap(contact) < kNarrowest) crowded[contact.place][contact.side > 0] = true;
    for (size_t i = 0; i < map_.roads.size(); ++i) {
        const Road& road = map_.roads[i];
        if (!stretches_[i].way->sidewalk.empty() || map_.node(road.a)->split || map_.node(road.b)->split) continue;
        for (const bool right : {false, true}) {
            const auto beside = std::count_if(crowded.begin() + first_[i], crowded.begin() + first_[i + 1],
                                              [&](const auto& at) { return at[right]; });
            if (beside > kShare * count(i)) dropSidewalk(map_.roads[i], right);
        }
    }
}

}  // namespace

void separateParallelRoads(Network& map, const std::vector<OsmStretch>& stretches) {
    Parting parting(map, stretches);
    // Smooth lines through the new points can still come too near to each other.
    for (const float most : {2.f, 0.7f, 0.3f}) parting.run(most);
    parting.dropSidewalks();
}
