#include "formats/openstreetmap/osm_levels.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <glm/geometric.hpp>
#include <unordered_map>
#include <utility>

#include "formats/imported_roads.h"
#include "formats/openstreetmap/osm_heights.h"
#include "formats/openstreetmap/osm_tunnels.h"
#include "model/grid_cell.h"
#include "model/junction_size.h"
#include "model/plane.h"

namespace {

constexpr float kGap = 5.5f;              // m from a road to the one that passes over it
constexpr float kTubeGap = 2;             // m above half a road's width: so high is its tunnel, with a deck on top
constexpr float kGrade = 0.06f;           // of ramps
constexpr float kJunctionGrade = 0.024f;  // within a junction
constexpr float kRingGrade = 0.002f;      // up to a roundabout's ring, which is flat
constexpr float kJunctionReach = 5;       // m that a junction reaches out beyond the sides of its widest road
constexpr float kRingReach = 4;           // m that an approach stays level outside its roundabout
constexpr float kStep = 10;               // m between points of a ramp
constexpr float kBeyondEnd = 10;          // m, half the width of the widest road that a dead end may lie over
constexpr float kAbreastStep = 5;         // m between places where roads beside each other are level

// A road of the map, or an arc of a roundabout, as seen from above.
struct Line {
    std::vector<glm::vec3> points;
    std::vector<float> along;  // m from its start, by point
    float width = 0;
    OsmLevel level;
    int road = -1;                              // index, or an arc's...
    uint32_t node = 0;                          // ...roundabout
    float carriageway = 0;                      // m between the kerbs
    bool startsFree = false, endsFree = false;  // at a dead end, which may lie over the side of another

    float length() const { return along.back(); }
    glm::vec2 at(float s) const {
        const size_t next = after(s);
        const float step = std::max(along[next] - along[next - 1], 0.001f);
        return glm::mix(inPlan(points[next - 1]), inPlan(points[next]), (s - along[next - 1]) / step);
    }
    glm::vec2 dir(float s) const {
        const size_t next = after(s);
        return glm::normalize(inPlan(points[next] - points[next - 1]) + 1e-6f);
    }

    // The point that ends the piece with a station.
    size_t after(float s) const {
        return std::clamp<size_t>(std::ranges::upper_bound(along, s) - along.begin(), 1, along.size() - 1);
    }
};

Line lineThrough(std::vector<glm::vec3> points, float width, const OsmLevel& level) {
    Line line{std::move(points), {0}, width, level};
    for (size_t i = 1; i < line.points.size(); ++i)
        line.along.push_back(line.along.back() + glm::distance(line.points[i - 1], line.points[i]));
    return line;
}

bool isBridge(const OsmLevel& level) { return level.structure > 0; }

struct Piece {
    int line, segment;
    float minX, maxX;
};

struct Crossing {
    int below, above;                      // lines
    float stationBelow, stationAbove;      // m
    float reachBelow = 0, reachAbove = 0;  // m to both sides where one lies over the other
};

class Levels {
public:
    Levels(Network& map, const std::vector<OsmLevel>& levels, const std::vector<OsmArc>& arcs);
    void run();
    std::vector<bool> crossedRoads();

private:
    struct Place {
        int line;
        float s;
        glm::vec2 at;
    };

    struct RowRoad {
        int road;
        bool forward;
    };
    using Row = std::vector<RowRoad>;  // roads that go on from each other

    void findCrossings();
    void cross(const Piece& a, const Piece& b);
    std::vector<uint32_t> junctionsNear(const Line& line, float s) const;
    bool meetAt(const Line& a, float atA, const Line& b, float atB) const;
    void findAbreast();
    bool overlap(const Place& a, const Place& b) const;
    void addPoints();
    void levelAbreast(bool atForks);
    void addRoad(int line);
    int pointAt(const Place& place) const;
    int onwards(int road, uint32_t node, const std::vector<int>& there) const;
    template <class Belongs>
    std::vector<Row> rowsOf(const Belongs& belongs) const;
    std::vector<int> pointsOf(const Row& row) const;
    void addRows();
    std::vector<int> pointsAround(int line, float station, float reach) const;
    void addCrossings();
    void flattenCrossings();
    void shapeRoads();
    std::vector<glm::vec3> pointsOf(const Road& road, const Line& line) const;

    struct Stop {
        float s;
        int point;
    };

    Network& map_;
    std::vector<Line> lines_;  // first the roads, in their order
    std::vector<Crossing> crossings_;
    std::vector<std::vector<const Crossing*>> crossingsOn_;  // by line
    std::vector<const Crossing*> flat_;                      // no ramp fits there
    std::vector<std::pair<Place, Place>> abreast_;           // where one surface carries two roads
    OsmHeights heights_;
    std::unordered_map<uint32_t, int> nodePoints_;
    std::vector<std::vector<float>> wanted_;  // by line: stations that need a point
    std::vector<std::vector<Stop>> stops_;
};

Levels::Levels(Network& map, const std::vector<OsmLevel>& levels, const std::vector<OsmArc>& arcs) : map_(map) {
    const Network::IndexScope index(map);
    for (size_t i = 0; i < map.roads.size(); ++i) {
        const Road& road = map.roads[i];
        lines_.push_back(lineThrough(map.roadPoints(road), road.profile.width(), levels[i]));
        lines_.back().road = static_cast<int>(i);
        float left, right;
        road.profile.carriageway(left, right);
        lines_.back().carriageway = right - left;
        lines_.back().startsFree = map.degree(road.a) == 1;
        lines_.back().endsFree = map.degree(road.b) == 1;
    }
    for (const OsmArc& arc : arcs) {
        lines_.push_back(lineThrough(arc.points, arc.width, arc.level));
        lines_.back().node = arc.node;
    }
}

void Levels::run() {
    findCrossings();
    if (crossings_.empty()) return;
    findAbreast();
    addPoints();
    addRows();
    levelAbreast(true);
    addCrossings();
    flattenCrossings();
    levelAbreast(false);
    heights_.solve();
    shapeRoads();
    addTunnels(map_);
}

// Which roads pass over or under others, or carry a bridge on from one that does to the next.
std::vector<bool> Levels::crossedRoads() {
    findCrossings();
    std::vector<bool> crossed(lines_.size(), false);
    for (const Crossing& crossing : crossings_) crossed[crossing.above] = crossed[crossing.below] = true;
    for (const Row& row : rowsOf(isBridge)) {
        const auto isCrossed = [&](const RowRoad& each) { return crossed[each.road]; };
        const auto first = std::ranges::find_if(row, isCrossed);
        const auto last = std::find_if(row.rbegin(), std::make_reverse_iterator(first), isCrossed).base();
        for (auto each = first; each < last; ++each) crossed[each->road] = true;
    }
    return crossed;
}

// Looks only around the few lines that are not at ground level.
void Levels::findCrossings() {
    std::vector<Piece> pieces;
    float longest = 0;
    for (int i = 0; i < static_cast<int>(lines_.size()); ++i)
        for (int k = 0; k + 1 < static_cast<int>(lines_[i].points.size()); ++k) {
            const auto [min, max] = std::minmax(lines_[i].points[k].x, lines_[i].points[k + 1].x);
            pieces.push_back({i, k, min - kBeyondEnd, max + kBeyondEnd});
            longest = std::max(longest, max - min + 2 * kBeyondEnd);
        }
    std::sort(pieces.begin(), pieces.end(), [](const Piece& a, const Piece& b) { return a.minX < b.minX; });
    for (const Piece& piece : pieces) {
        if (lines_[piece.line].level == OsmLevel{}) continue;
        auto other = std::lower_bound(pieces.begin(), pieces.end(), piece.minX - longest,
                                      [](const Piece& p, float x) { return p.minX < x; });
        for (; other != pieces.end() && other->minX <= piece.maxX; ++other)
            if (other->maxX >= piece.minX && other->line != piece.line) cross(piece, *other);
    }
}

// The junctions of a line that a station belongs to. A short road can lie in both of its own.
std::vector<uint32_t> Levels::junctionsNear(const Line& line, float s) const {
    if (line.road < 0) return {line.node};
    constexpr float kBeside = 5;  // m
    const Road& road = map_.roads[line.road];
    const auto reach = [&](uint32_t id) {
        const Node& node = *map_.node(id);
        return kBeside + (node.control == JunctionControl::Roundabout ? node.roundaboutRadius : 0);
    };
    std::vector<uint32_t> nodes;
    if (s < reach(road.a)) nodes.push_back(road.a);
    if (s > line.length() - reach(road.b)) nodes.push_back(road.b);
    return nodes;
}

// Streets that share a junction meet there, though thinning may let them cross beside it.
bool Levels::meetAt(const Line& a, float atA, const Line& b, float atB) const {
    const std::vector<uint32_t> first = junctionsNear(a, atA), second = junctionsNear(b, atB);
    return std::find_first_of(first.begin(), first.end(), second.begin(), second.end()) != first.end();
}

void Levels::cross(const Piece& a, const Piece& b) {
    const Line &first = lines_[a.line], &second = lines_[b.line];
    // Two lines off the ground meet twice here.
    const bool sameLevel = first.level == second.level;
    if (second.level != OsmLevel{} && (sameLevel ? b.line < a.line : second.level < first.level)) return;
    const glm::vec2 from = inPlan(first.points[a.segment]), other = inPlan(second.points[b.segment]);
    const glm::vec2 da = inPlan(first.points[a.segment + 1]) - from, db = inPlan(second.points[b.segment + 1]) - other;
    const float area = ::cross(da, db);
    if (std::abs(area) < 1e-6f) return;
    const glm::vec2 meeting = whereLinesMeet(da, db, other - from);
    // How far beyond its end a line may be met, as a share of the segment.
    const auto crosses = [](const Line& line, int segment, float at, float length, const Line& other) {
        const float beyond = std::min(other.width / 2, kBeyondEnd) / length;
        const bool first = segment == 0, last = segment + 2 == static_cast<int>(line.points.size());
        return at >= (first && line.startsFree ? -beyond : 0) && at <= 1 + (last && line.endsFree ? beyond : 0);
    };
    if (!crosses(first, a.segment, meeting.x, glm::length(da), second) ||
        !crosses(second, b.segment, meeting.y, glm::length(db), first))
        return;

    const auto stationOn = [](const Line& line, int segment, float at, float length) {
        return std::clamp(line.along[segment] + at * length, 0.f, line.length());
    };
    const float atFirst = stationOn(first, a.segment, meeting.x, glm::length(da));
    const float atSecond = stationOn(second, b.segment, meeting.y, glm::length(db));
    if (meetAt(first, atFirst, second, atSecond)) return;

    constexpr float kFlattest = 0.35f, kMostReach = 30;  // sine; m
    const float sineOf = std::abs(area) / (glm::length(da) * glm::length(db)), sine = std::max(sineOf, kFlattest);
    // Two tunnels of one depth, too, pass under one another, unless they only graze: such lie side by side.
    if (sameLevel && sineOf < kFlattest) return;
    const float cosine = std::sqrt(std::max(1 - sine * sine, 0.f));
    const auto reach = [&](const Line& own, const Line& crossed) {
        return std::min((crossed.width + own.width * cosine) / 2 / sine, kMostReach);
    };
    const bool over = first.level > second.level;
    Crossing crossing{over ? b.line : a.line, over ? a.line : b.line, over ? atSecond : atFirst, over ? atFirst : atSecond};
    crossing.reachBelow = reach(lines_[crossing.below], lines_[crossing.above]);
    crossing.reachAbove = reach(lines_[crossing.above], lines_[crossing.below]);
    crossings_.push_back(crossing);
}

// Roads side by side whose surfaces overlap or nearly touch, such as those that leave a junction at a small angle, can only lie
// at one height.
void Levels::findAbreast() {
    constexpr float kCell = 25;  // m, no two roads farther apart than this overlap
    crossingsOn_.resize(lines_.size());
    for (const Crossing& crossing : crossings_)
        for (const int line : {crossing.below, crossing.above}) crossingsOn_[line].push_back(&crossing);

    const auto keyAt = [](const glm::vec2& at, int x, int z) {
        return gridKey(gridCell(at.x, kCell) + x, gridCell(at.y, kCell) + z);
    };
    std::unordered_map<uint64_t, std::vector<Place>> cells;
    const auto forPlaces = [&](const auto& visit) {
        for (size_t i = 0; i < map_.roads.size(); ++i)
            for (float s = kAbreastStep / 2; s < lines_[i].length(); s += kAbreastStep)
                visit(Place{static_cast<int>(i), s, lines_[i].at(s)});
    };
    forPlaces([&](const Place& place) { cells[keyAt(place.at, 0, 0)].push_back(place); });
    forPlaces([&](const Place& place) {
        std::vector<Place> beside;  // the nearest of each road
        const auto away = [&](const Place& other) { return glm::distance(other.at, place.at); };
        for (int x = -1; x <= 1; ++x)
            for (int z = -1; z <= 1; ++z) {
                const auto cell = cells.find(keyAt(place.at, x, z));
                if (cell == cells.end()) continue;
                for (const Place& other : cell->second) {
                    if (other.line <= place.line || !overlap(place, other)) continue;
                    const auto known = std::ranges::find(beside, other.line, &Place::line);
                    if (known == beside.end())
                        beside.push_back(other);
                    else if (away(other) < away(*known))
                        *known = other;
                }
            }
        for (const Place& other : beside) abreast_.emplace_back(place, other);
    });
}

bool Levels::overlap(const Place& a, const Place& b) const {
    constexpr float kAlong = 0.8f;   // cosine
    constexpr float kNoWall = 2.5f;  // m between two roads, too little for a wall that would hold the upper one
    constexpr float kCrossing = 80;  // m on both sides of where they cross, for one to get over the other
    const Line &first = lines_[a.line], &second = lines_[b.line];
    const glm::vec2 apart = b.at - a.at, dir = first.dir(a.s);
    if (glm::length(apart) > (first.carriageway + second.carriageway) / 2 + kNoWall) return false;
    if (std::abs(glm::dot(apart, dir)) > 0.7f * kAbreastStep || std::abs(glm::dot(dir, second.dir(b.s))) < kAlong) return false;
    // A road that goes on from the other lies ahead of it.
    const Road &from = map_.roads[a.line], &to = map_.roads[b.line];
    for (const uint32_t id : {from.a, from.b})
        if (id == to.a || id == to.b) {
            const glm::vec2 node = inPlan(map_.node(id)->pos);
            if (glm::distance(a.at, node) < kAbreastStep && glm::dot(a.at - node, b.at - node) < 0) return false;
        }
    return std::ranges::none_of(crossingsOn_[a.line], [&](const Crossing* crossing) {
        const bool isBelow = crossing->below == a.line;
        return (isBelow ? crossing->above : crossing->below) == b.line &&
               std::abs((isBelow ? crossing->stationBelow : crossing->stationAbove) - a.s) < kCrossing;
    });
}

void Levels::addPoints() {
    wanted_.resize(lines_.size());
    stops_.resize(lines_.size());
    for (const Crossing& crossing : crossings_)
        for (const float side : {-1.f, 0.f, 1.f}) {
            wanted_[crossing.below].push_back(crossing.stationBelow + side * crossing.reachBelow);
            wanted_[crossing.above].push_back(crossing.stationAbove + side * crossing.reachAbove);
        }
    for (const auto& pair : abreast_)
        for (const Place& place : {pair.first, pair.second}) wanted_[place.line].push_back(place.s);
    for (const Node& node : map_.nodes) nodePoints_.emplace(node.id, heights_.addPoint());
    for (size_t i = 0; i < map_.roads.size(); ++i) addRoad(static_cast<int>(i));
}

// First those that leave a node as one surface, whatever crosses there; the others only where crossings let them.
void Levels::levelAbreast(bool atForks) {
    constexpr float kTolerance = 0.1f;  // m
    for (const auto& [first, second] : abreast_) {
        const Road &a = map_.roads[first.line], &b = map_.roads[second.line];
        const bool meet = a.a == b.a || a.a == b.b || a.b == b.a || a.b == b.b;
        const float touching = (lines_[first.line].carriageway + lines_[second.line].carriageway) / 2;
        const bool fork = meet && glm::distance(first.at, second.at) < touching;
        if (fork == atForks) heights_.addLevel(pointAt(first), pointAt(second), kTolerance);
    }
}

// The nearest one.
int Levels::pointAt(const Place& place) const {
    const std::vector<Stop>& stops = stops_[place.line];
    return std::ranges::min_element(stops, {}, [&](const Stop& stop) { return std::abs(stop.s - place.s); })->point;
}

void Levels::addRoad(int index) {
    const Road& road = map_.roads[index];
    const float length = lines_[index].length();
    const float levelA = levelReach(map_, road.a, length), levelB = levelReach(map_, road.b, length);
    std::vector<float> stations{levelA, length - levelB};
    for (const float s : wanted_[index])
        if (s > levelA && s < length - levelB) stations.push_back(s);
    std::sort(stations.begin(), stations.end());

    std::vector<Stop>& stops = stops_[index];
    stops.push_back({0, nodePoints_.at(road.a)});
    const auto add = [&](float s, int point) {
        const float step = s - stops.back().s;
        const uint32_t levelledFor = s <= levelA ? road.a : stops.back().s >= length - levelB ? road.b : 0;
        const bool onRing = levelledFor && map_.node(levelledFor)->control == JunctionControl::Roundabout;
        heights_.addSlope(stops.back().point, point, step, onRing ? kRingGrade : levelledFor ? kJunctionGrade : kGrade);
        stops.push_back({s, point});
    };
    const auto addUpTo = [&](float s) {
        const float from = stops.back().s, gap = s - from;
        const int pieces = static_cast<int>(std::ceil(gap / kStep));
        for (int i = 1; i < pieces; ++i) add(from + gap * i / pieces, heights_.addPoint());
    };
    for (const float s : stations) {
        constexpr float kClosest = 1;  // m
        if (s - stops.back().s < kClosest || s > length - kClosest) continue;
        addUpTo(s);
        add(s, heights_.addPoint());
    }
    addUpTo(length);
    add(length, nodePoints_.at(road.b));
}

// The road of a row that goes on from another one beyond a node: the only one there, or the one straight ahead.
int Levels::onwards(int road, uint32_t node, const std::vector<int>& there) const {
    constexpr float kStraightOn = -0.82f;  // cosine of 145 degrees
    const auto leaving = [&](int each) {
        const Line& line = lines_[each];
        return map_.roads[each].a == node ? line.dir(0) : -line.dir(line.length());
    };
    int best = -1;
    float least = there.size() == 2 ? 2 : kStraightOn;
    for (const int other : there) {
        if (other == road) continue;
        const float cosine = glm::dot(leaving(road), leaving(other));
        if (cosine >= least) continue;
        best = other;
        least = cosine;
    }
    return best;
}

// Bridges and tunnels are cut into roads where tags change and where others join them. Each row of these is seen as one again.
template <class Belongs>
std::vector<Levels::Row> Levels::rowsOf(const Belongs& belongs) const {
    std::unordered_map<uint32_t, std::vector<int>> at;  // such roads by node
    for (size_t i = 0; i < map_.roads.size(); ++i) {
        if (!belongs(lines_[i].level)) continue;
        at[map_.roads[i].a].push_back(static_cast<int>(i));
        at[map_.roads[i].b].push_back(static_cast<int>(i));
    }
    const auto next = [&](int road, uint32_t node) {
        const int other = onwards(road, node, at[node]);
        return other >= 0 && onwards(other, node, at[node]) == road ? other : -1;
    };
    std::vector<bool> done(map_.roads.size(), false);
    std::vector<Row> rows;
    const auto follow = [&](int road, uint32_t from) {
        Row& row = rows.emplace_back();
        while (road >= 0 && !done[road]) {
            done[road] = true;
            row.push_back({road, map_.roads[road].a == from});
            from = row.back().forward ? map_.roads[road].b : map_.roads[road].a;
            road = next(road, from);
        }
    };
    for (const bool ringsToo : {false, true})
        for (int i = 0; i < static_cast<int>(map_.roads.size()); ++i) {
            if (!belongs(lines_[i].level) || done[i]) continue;
            const Road& road = map_.roads[i];
            if (ringsToo || next(i, road.a) < 0)
                follow(i, road.a);
            else if (next(i, road.b) < 0)
                follow(i, road.b);
        }
    return rows;
}

std::vector<int> Levels::pointsOf(const Row& row) const {
    std::vector<int> points;
    for (const auto& [road, forward] : row) {
        const std::vector<Stop>& stops = stops_[road];
        for (size_t i = points.empty() ? 0 : 1; i < stops.size(); ++i)
            points.push_back(stops[forward ? i : stops.size() - 1 - i].point);
    }
    return points;
}

void Levels::addRows() {
    constexpr float kSpare = 0.2f;  // m, since heights are rounded off
    for (const Row& row : rowsOf([](const OsmLevel& level) { return level.below(); })) {
        float widest = 0;
        for (const RowRoad& each : row) widest = std::max(widest, lines_[each.road].width);
        heights_.addTunnel(pointsOf(row), coverOf(widest) + kSpare);
    }
    for (const Row& row : rowsOf(isBridge)) heights_.addDeck(pointsOf(row));
}

// Those between two stations, and the next ones beyond.
std::vector<int> Levels::pointsAround(int line, float station, float reach) const {
    if (lines_[line].node) return {nodePoints_.at(lines_[line].node)};
    constexpr float kNear = 0.5f;  // m
    const std::vector<Stop>& stops = stops_[line];
    const float from = std::max(station - reach, 0.f) + kNear, to = std::min(station + reach, stops.back().s) - kNear;
    std::vector<int> points;
    for (size_t i = 0; i < stops.size(); ++i)
        if ((i + 1 == stops.size() || stops[i + 1].s > from) && (i == 0 || stops[i - 1].s < to)) points.push_back(stops[i].point);
    return points;
}

void Levels::addCrossings() {
    const auto add = [&](const Crossing& crossing) {
        const Line& below = lines_[crossing.below];
        // Under a bridge a street without a tunnel stays on the ground, whatever its layer.
        const bool bridged = below.level.structure == 0 && lines_[crossing.above].level.structure > 0;
        const bool sinks = below.level.below() && !bridged;
        const float gap = sinks ? std::max(kGap, below.width / 2 + kTubeGap) : kGap;
        return heights_.addCrossing(pointsAround(crossing.below, crossing.stationBelow, crossing.reachBelow),
                                    pointsAround(crossing.above, crossing.stationAbove, crossing.reachAbove), gap,
                                    sinks ? coverOf(below.width) : 0);
    };
    std::vector<const Crossing*> tight;
    for (const Crossing& crossing : crossings_)
        if (!add(crossing)) tight.push_back(&crossing);
    for (const Crossing* crossing : tight) {
        for (const int point : pointsAround(crossing->below, crossing->stationBelow, 0)) heights_.steepen(point);
        for (const int point : pointsAround(crossing->above, crossing->stationAbove, 0)) heights_.steepen(point);
        if (!add(*crossing)) flat_.push_back(crossing);
    }
}

// Where neither road gets over the other, both lie at one height.
void Levels::flattenCrossings() {
    constexpr float kTolerance = 0.02f;  // m
    for (const Crossing* crossing : flat_)
        for (const int below : pointsAround(crossing->below, crossing->stationBelow, 0))
            for (const int above : pointsAround(crossing->above, crossing->stationAbove, 0))
                heights_.addLevel(below, above, kTolerance);
}

void Levels::shapeRoads() {
    for (Node& node : map_.nodes) node.pos.y = heights_.at(nodePoints_.at(node.id));
    std::vector<std::vector<glm::vec3>> shaped(map_.roads.size());
    for (size_t i = 0; i < map_.roads.size(); ++i) shaped[i] = pointsOf(map_.roads[i], lines_[i]);
    for (size_t i = 0; i < map_.roads.size(); ++i) map_.roads[i].ctrl = std::move(shaped[i]);
}

// The point of a smooth line that lies beside a place between two of its points. The line's own parameter runs unevenly where the
// next points are nearer or farther.
glm::vec3 onCurve(const glm::vec3& last, const glm::vec3& from, const glm::vec3& to, const glm::vec3& next, float share) {
    constexpr int kHalvings = 12;
    const glm::vec2 way = inPlan(to - from);
    float low = 0, high = 1;
    for (int i = 0; i < kHalvings; ++i) {
        const float middle = (low + high) / 2;
        const glm::vec3 p = catmullRom(last, from, to, next, middle);
        (glm::dot(inPlan(p - from), way) < share * glm::dot(way, way) ? low : high) = middle;
    }
    return catmullRom(last, from, to, next, low);
}

// The road's points between its nodes at their heights, and more of them where its grade changes.
std::vector<glm::vec3> Levels::pointsOf(const Road& road, const Line& line) const {
    const std::vector<Stop>& stops = stops_[line.road];
    const auto level = [&](const Stop& stop) { return heights_.at(stop.point) == 0; };
    if (std::all_of(stops.begin(), stops.end(), level)) return road.ctrl;

    std::vector<glm::vec2> profile;  // station and height
    for (const Stop& stop : stops) profile.emplace_back(stop.s, heights_.at(stop.point));
    // A smooth line needs a point on both sides of a change, too.
    std::vector<glm::vec2> changes;
    const auto bends = [&](size_t i) {
        constexpr float kSameHeight = 0.02f;  // m
        if (i == 0 || i + 1 >= profile.size()) return false;
        return nearestOnSegment(profile[i - 1], profile[i + 1], profile[i]).distance > kSameHeight;
    };
    for (size_t i = 1; i + 1 < profile.size(); ++i)
        if (bends(i - 1) || bends(i) || bends(i + 1)) changes.push_back(profile[i]);
    const auto heightAt = [&](float s) {
        const auto next = std::find_if(profile.begin() + 1, profile.end() - 1, [&](const glm::vec2& at) { return at.x >= s; });
        return glm::mix(next[-1].y, next->y, std::clamp((s - next[-1].x) / (next->x - next[-1].x), 0.f, 1.f));
    };
    constexpr float kClosest = 4;  // m
    const std::vector<glm::vec3>& points = line.points;
    const std::optional<glm::vec3> before = pointBeyond(map_, road, false), after = pointBeyond(map_, road, true);
    std::vector<glm::vec3> shaped;
    auto change = changes.begin();
    for (size_t i = 0; i + 1 < points.size(); ++i) {
        const glm::vec3 &from = points[i], &to = points[i + 1];
        const float s0 = line.along[i], s1 = line.along[i + 1];
        if (i > 0) shaped.push_back({from.x, heightAt(s0), from.z});
        for (; change != changes.end() && change->x < s1 - kClosest; ++change) {
            if (change->x < s0 + kClosest) continue;
            const glm::vec3 last = i > 0 ? points[i - 1] : before.value_or(2.f * from - to);
            const glm::vec3 next = i + 2 < points.size() ? points[i + 2] : after.value_or(2.f * to - from);
            const glm::vec3 on = onCurve(last, from, to, next, (change->x - s0) / (s1 - s0));
            shaped.push_back({on.x, change->y, on.z});
        }
    }
    return shaped;
}

}  // namespace

OsmLevel levelOf(const OsmWay& way) {
    const auto is = [](const std::string& tag) { return !tag.empty() && tag != "no"; };
    OsmLevel level;
    std::from_chars(way.layer.data(), way.layer.data() + way.layer.size(), level.layer);
    if (is(way.bridge)) level.structure = 1;
    if (is(way.tunnel) && way.tunnel != "building_passage") level.structure = -1;
    return level;
}

float levelReach(const Network& map, uint32_t id, float length) {
    constexpr float kMost = 0.5f;  // of the road
    const Node& node = *map.node(id);
    const std::vector<uint32_t> roads = map.roadsAt(id);
    float reach = 0;
    if (node.control == JunctionControl::Roundabout) {
        float needed = 0;
        for (const uint32_t each : roads) needed += map.road(each)->profile.width() + kBetweenApproaches;
        reach = std::max(node.roundaboutRadius, ringRadiusFor(needed)) + kRingReach;
    } else if (roads.size() > 2 && !node.split) {
        for (const uint32_t each : roads) reach = std::max(reach, map.road(each)->profile.width() / 2 + kJunctionReach);
    }
    return std::min(reach, kMost * length);
}

void groundIdleBridges(Network& map, std::vector<OsmLevel>& levels, const std::vector<OsmArc>& arcs) {
    const std::vector<bool> crossed = Levels(map, levels, arcs).crossedRoads();
    for (size_t i = 0; i < levels.size(); ++i)
        if (!crossed[i] && !levels[i].below()) levels[i] = {};
}

void separateLevels(Network& map, const std::vector<OsmLevel>& levels, const std::vector<OsmArc>& arcs) {
    Levels(map, levels, arcs).run();
}
