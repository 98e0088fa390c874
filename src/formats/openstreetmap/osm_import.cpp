#include "formats/openstreetmap/osm_import.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <glm/geometric.hpp>
#include <tuple>
#include <utility>
#include <vector>

#include "formats/openstreetmap/osm_file.h"
#include "formats/openstreetmap/osm_profiles.h"
#include "geometry/geo_cache.h"
#include "geometry/projection.h"
#include "model/plane.h"
#include "model/sign_catalogue.h"

namespace {

constexpr float kAreaMargin = 30;        // m around the area that are imported too
constexpr float kThinTolerance = 0.4f;   // m by which a road may leave the way it came from
constexpr float kSignalsReach = 30;      // m from traffic lights to the junction they belong to
constexpr float kShortestSigned = 25;    // m of road that get a speed sign...
constexpr float kSignFromEnd = 12;       // ...this far from its start
constexpr float kSignBesideRoad = 0.6f;  // m
constexpr char kAttribution[] =
    "Map data © OpenStreetMap contributors, licensed under the ODbL (https://www.openstreetmap.org/copyright)";

// What the import knows about a node of the file, beside its record.
struct Place {
    glm::vec3 pos{0};
    int uses = 0;       // by ways; their first and last node count twice
    int ring = -1;      // the roundabout that holds it
    uint32_t node = 0;  // made for it
};

struct Ring {
    std::vector<int> nodes;  // of the file
    float width = 0;         // m, of its widest way
    float outer = 0;         // m, radius
    uint32_t node = 0;
};

// A road and the piece of a way it was made from.
struct Segment {
    size_t road;  // index
    const OsmWay* way;
    bool first, last;  // of its way
    int from, to;      // nodes of the file
};

// What all roads made from one way have in common.
struct WayRoads {
    const OsmWay& way;
    Profile profile;
    bool lights;
};

// The reader keeps only ways of a known class.
const OsmClass& knownClass(const OsmWay& way) { return *classOf(way.highway, true); }

bool isRoundabout(const OsmWay& way) { return way.junction == "roundabout" || way.junction == "circular"; }

bool isOneway(const OsmWay& way, const OsmClass& roadClass) {
    if (way.oneway == "1" || way.oneway == "yes" || way.oneway == "true" || way.oneway == "-1") return true;
    if (way.highway == "motorway") return true;
    return way.highway.ends_with("_link") && way.oneway.empty() && roadClass.rank >= 8;
}

// Leaves out points that a line through the others passes closely (Douglas-Peucker). The ends stay.
std::vector<glm::vec3> simplify(const std::vector<glm::vec3>& points, float tolerance) {
    std::vector<bool> keep(points.size(), false);
    keep.front() = keep.back() = true;
    std::vector<std::pair<size_t, size_t>> open{{0, points.size() - 1}};
    while (!open.empty()) {
        const auto [first, last] = open.back();
        open.pop_back();
        size_t farthest = first;
        float most = tolerance;
        for (size_t i = first + 1; i < last; ++i) {
            const float away = nearestOnSegment(inPlan(points[first]), inPlan(points[last]), inPlan(points[i])).distance;
            if (away > most) std::tie(most, farthest) = std::pair(away, i);
        }
        if (farthest == first) continue;
        keep[farthest] = true;
        open.emplace_back(first, farthest);
        open.emplace_back(farthest, last);
    }
    std::vector<glm::vec3> kept;
    for (size_t i = 0; i < points.size(); ++i)
        if (keep[i]) kept.push_back(points[i]);
    return kept;
}

// km/h, rounded to what signs show; 0 without a number.
float signedSpeed(const std::string& maxspeed) {
    double speed = 0;
    if (maxspeed.empty() || maxspeed[0] < '0' || maxspeed[0] > '9') return 0;
    std::from_chars(maxspeed.data(), maxspeed.data() + maxspeed.size(), speed);
    if (maxspeed.find("mph") != std::string::npos) speed *= 1.609;
    return static_cast<float>(std::round(speed / 10) * 10);
}

class Import {
public:
    Import(const OsmFile& file, const OsmImportOptions& options, Network& map, OsmImportStats& stats)
        : file_(file), options_(options), map_(map), stats_(stats), places_(file.nodes.size()) {}

    bool run();

private:
    void placeOnPlane();
    void findRings();
    void makeRoundabouts();
    void countUses();
    void addWay(const OsmWay& way);
    void addPiece(const WayRoads& roads, const std::vector<int>& piece, bool& first, bool last);
    void addRoad(const WayRoads& roads, const std::vector<int>& piece, bool first, bool last);
    size_t loopMiddle(const OsmWay& way, const std::vector<int>& piece) const;
    void separateTwins();
    void setSignals();
    void addSpeedSigns();
    void addSpeedSign(const Road& road, float s, int facing, int kind, float speed);
    void sizeTerrain();
    uint32_t nodeFor(int osmNode);
    bool inArea(const glm::vec3& p) const { return std::abs(p.x) <= halfWidth_ && std::abs(p.z) <= halfDepth_; }

    const OsmFile& file_;
    const OsmImportOptions& options_;
    Network& map_;
    OsmImportStats& stats_;
    std::vector<Place> places_;  // like `OsmFile::nodes`
    std::vector<Ring> rings_;
    std::vector<Segment> segments_;
    float halfWidth_ = 0, halfDepth_ = 0;  // m
};

bool Import::run() {
    placeOnPlane();
    if (options_.roundabouts) {
        findRings();
        makeRoundabouts();
    }
    countUses();
    for (const OsmWay& way : file_.ways)
        if (!options_.roundabouts || !isRoundabout(way)) addWay(way);
    if (map_.roads.empty()) return false;
    stats_.roads = static_cast<int>(map_.roads.size());
    separateTwins();

    const Network::IndexScope index(map_);
    setSignals();
    if (options_.speedSigns) addSpeedSigns();
    sizeTerrain();
    return true;  // no piers: the roads lie on flat ground
}

void Import::placeOnPlane() {
    const double lat0 = (file_.minLat + file_.maxLat) / 2, lon0 = (file_.minLon + file_.maxLon) / 2;
    map_.geoOrigin.set = true;
    map_.geoOrigin.lat = lat0;
    map_.geoOrigin.lon = lon0;
    const auto project = [&](double lat, double lon) {
        const Projected p = tmForward({lat, lon}, lat0, lon0, 1, 0, 0);
        return glm::vec3(p.easting, 0, -p.northing);
    };
    // Most nodes of a file belong to buildings and the like, and are never asked for.
    const auto place = [&](int node) { places_[node].pos = project(file_.nodes[node].lat, file_.nodes[node].lon); };
    for (const OsmWay& way : file_.ways) std::for_each(way.nodes.begin(), way.nodes.end(), place);
    for (int i = 0; i < static_cast<int>(places_.size()); ++i)
        if (file_.nodes[i].signals) place(i);

    // Meridians converge and parallels bend: the widest place is a corner or the middle of a side.
    for (const double lat : {file_.minLat, lat0, file_.maxLat})
        for (const double lon : {file_.minLon, lon0, file_.maxLon}) {
            const glm::vec3 p = project(lat, lon);
            halfWidth_ = std::max(halfWidth_, std::abs(p.x) + kAreaMargin);
            halfDepth_ = std::max(halfDepth_, std::abs(p.z) + kAreaMargin);
        }
}

// Ways that share a node belong to one roundabout, also when a later way joins two that were apart.
void Import::findRings() {
    for (const OsmWay& way : file_.ways) {
        if (!isRoundabout(way)) continue;
        int ring = -1;
        for (const int node : way.nodes)
            if (places_[node].ring >= 0 && (ring < 0 || places_[node].ring < ring)) ring = places_[node].ring;
        if (ring < 0) {
            ring = static_cast<int>(rings_.size());
            rings_.emplace_back();
        }
        const auto enter = [&](int node) {
            places_[node].ring = ring;
            rings_[ring].nodes.push_back(node);
        };
        for (const int node : way.nodes) {
            const int other = places_[node].ring;
            if (other < 0) enter(node);
            if (other < 0 || other == ring) continue;
            rings_[ring].width = std::max(rings_[ring].width, rings_[other].width);
            for (const int moved : std::exchange(rings_[other].nodes, {})) enter(moved);
        }
        const Profile profile = makeProfile(way, knownClass(way), true);
        rings_[ring].width = std::max(rings_[ring].width, profile.width());
    }
}

void Import::makeRoundabouts() {
    for (Ring& ring : rings_) {
        if (ring.nodes.empty()) continue;
        glm::vec3 centre{0};
        for (const int node : ring.nodes) centre += places_[node].pos;
        centre /= static_cast<float>(ring.nodes.size());
        float radius = 0;
        for (const int node : ring.nodes) radius += glm::distance(places_[node].pos, centre);
        radius /= static_cast<float>(ring.nodes.size());

        ring.node = map_.addNode(centre);
        ring.outer = std::max(radius + ring.width / 2, 10.0f);
        Node& node = map_.nodes.back();
        node.control = JunctionControl::Roundabout;
        node.roundaboutRadius = ring.outer;
        node.islandRadius = std::max(radius - ring.width / 2 - kRingApron, 2.0f);
        ++stats_.roundabouts;
    }
}

void Import::countUses() {
    for (const OsmWay& way : file_.ways) {
        if (options_.roundabouts && isRoundabout(way)) continue;
        for (const int node : way.nodes) ++places_[node].uses;
        ++places_[way.nodes.front()].uses;
        ++places_[way.nodes.back()].uses;
    }
}

// The node of the map for a node of the file: its roundabout's, or one of its own.
uint32_t Import::nodeFor(int osmNode) {
    Place& place = places_[osmNode];
    if (place.ring >= 0) return rings_[place.ring].node;
    if (!place.node) place.node = map_.addNode(place.pos);
    return place.node;
}

// Cuts a way where others meet it and where it leaves the area.
void Import::addWay(const OsmWay& way) {
    const OsmClass& roadClass = knownClass(way);
    const bool mainStreet = roadClass.rank >= 5 && roadClass.rank <= 7;  // lit, unlike motorways and side streets
    const WayRoads roads{way, makeProfile(way, roadClass, isOneway(way, roadClass)), mainStreet};
    std::vector<int> nodes = way.nodes;
    if (way.oneway == "-1") std::reverse(nodes.begin(), nodes.end());

    bool first = true;
    std::vector<int> piece;
    for (size_t k = 0; k < nodes.size(); ++k) {
        const Place& place = places_[nodes[k]];
        if (!inArea(place.pos)) {
            addPiece(roads, piece, first, false);
            piece.clear();
            continue;
        }
        piece.push_back(nodes[k]);
        const bool inside = k > 0 && k + 1 < nodes.size();
        if (!inside || (place.uses <= 1 && place.ring < 0)) continue;
        addPiece(roads, piece, first, false);
        piece = {nodes[k]};
    }
    addPiece(roads, piece, first, true);
}

// `first` stays set until a road was made: only that one begins its way.
void Import::addPiece(const WayRoads& roads, const std::vector<int>& piece, bool& first, bool last) {
    if (piece.size() < 2) return;
    if (nodeFor(piece.front()) != nodeFor(piece.back())) {
        addRoad(roads, piece, first, last);
    } else if (const size_t middle = loopMiddle(roads.way, piece)) {
        addRoad(roads, {piece.begin(), piece.begin() + middle + 1}, first, false);
        addRoad(roads, {piece.begin() + middle, piece.end()}, false, last);
    } else {
        return;
    }
    first = false;
}

// Where to cut a piece that comes back to its start into two roads. 0 = not at all: it is a loop that nothing leads to, or
// runs along its roundabout.
size_t Import::loopMiddle(const OsmWay& way, const std::vector<int>& piece) const {
    const Place& start = places_[piece.front()];
    const size_t middle = piece.size() / 2;
    if (start.ring >= 0) {
        const Ring& ring = rings_[start.ring];
        const float away = glm::distance(places_[piece[middle]].pos, map_.node(ring.node)->pos);
        return piece.size() > 2 && away > ring.outer ? middle : 0;
    }
    constexpr int kUsesOfOneLoop = 4;  // as first and as last node of its way
    const bool alone = piece.size() == way.nodes.size() && start.uses == kUsesOfOneLoop;
    return piece.size() > 3 && !alone ? middle : 0;
}

void Import::addRoad(const WayRoads& roads, const std::vector<int>& piece, bool first, bool last) {
    std::vector<glm::vec3> points;
    for (const int node : piece) points.push_back(places_[node].pos);
    points = simplify(points, kThinTolerance);

    map_.addRoad(nodeFor(piece.front()), nodeFor(piece.back()), roads.profile);
    Road& road = map_.roads.back();
    road.ctrl.assign(points.begin() + 1, points.end() - 1);
    road.lightsRight = roads.lights;
    segments_.push_back({map_.roads.size() - 1, &roads.way, first, last, piece.front(), piece.back()});
}

// The entry and the exit beside a splitter island both run from one node to the middle of a roundabout, and would lie on one
// another: each is led through its own point of the ring.
void Import::separateTwins() {
    struct Line {
        uint32_t from, to;  // in the order of their ids
        std::vector<glm::vec3> ctrl;
        const Segment* segment;
    };
    std::vector<Line> lines;
    for (const Segment& segment : segments_) {
        if (places_[segment.from].ring < 0 && places_[segment.to].ring < 0) continue;
        const Road& road = map_.roads[segment.road];
        Line line{road.a, road.b, road.ctrl, &segment};
        if (line.from > line.to) {
            std::swap(line.from, line.to);
            std::reverse(line.ctrl.begin(), line.ctrl.end());
        }
        lines.push_back(std::move(line));
    }
    const auto ends = [](const Line& line) { return std::pair(line.from, line.to); };
    std::stable_sort(lines.begin(), lines.end(), [&](const Line& a, const Line& b) { return ends(a) < ends(b); });

    for (size_t i = 0, next = 0; i < lines.size(); i = next) {
        for (next = i + 1; next < lines.size() && ends(lines[next]) == ends(lines[i]);) ++next;
        for (size_t k = i; k < next; ++k) {
            const auto same = [&](const Line& o) { return &o != &lines[k] && o.ctrl == lines[k].ctrl; };
            if (std::none_of(lines.begin() + i, lines.begin() + next, same)) continue;
            const Segment& segment = *lines[k].segment;
            std::vector<glm::vec3>& ctrl = map_.roads[segment.road].ctrl;
            if (places_[segment.from].ring >= 0) ctrl.insert(ctrl.begin(), places_[segment.from].pos);
            if (places_[segment.to].ring >= 0) ctrl.push_back(places_[segment.to].pos);
        }
    }
}

// Traffic lights stand on the junction's node, or at the stop lines before it.
void Import::setSignals() {
    std::vector<Node*> junctions;
    for (Node& node : map_.nodes)
        if (map_.degree(node.id) >= 3) junctions.push_back(&node);
    const auto signalise = [&](Node& node) {
        if (node.control == JunctionControl::Signals) return;
        node.control = JunctionControl::Signals;
        ++stats_.signalised;
    };
    for (size_t i = 0; i < places_.size(); ++i)
        if (file_.nodes[i].signals && places_[i].node && map_.degree(places_[i].node) >= 3)
            signalise(*map_.node(places_[i].node));

    std::stable_sort(junctions.begin(), junctions.end(), [](const Node* a, const Node* b) { return a->pos.x < b->pos.x; });
    for (size_t i = 0; i < places_.size(); ++i) {
        if (!file_.nodes[i].signals || places_[i].node) continue;
        const glm::vec3& pos = places_[i].pos;
        std::pair<float, uint32_t> nearest{kSignalsReach, 0};
        Node* found = nullptr;
        auto junction = std::lower_bound(junctions.begin(), junctions.end(), pos.x - kSignalsReach,
                                         [](const Node* node, float x) { return node->pos.x < x; });
        for (; junction != junctions.end() && (*junction)->pos.x < pos.x + kSignalsReach; ++junction) {
            const std::pair at{glm::distance((*junction)->pos, pos), (*junction)->id};
            if ((*junction)->control == JunctionControl::Roundabout || at >= nearest) continue;
            nearest = at;
            found = *junction;
        }
        if (found) signalise(*found);
    }
    stats_.junctions = stats_.signalised;
    for (const Node* junction : junctions) stats_.junctions += junction->control == JunctionControl::Priority;
}

// One sign where traffic enters a way, in each direction.
void Import::addSpeedSigns() {
    const int kind = signIndex("speed_limit");
    if (kind < 0) return;
    for (const Segment& segment : segments_) {
        const float speed = segment.first || segment.last ? signedSpeed(segment.way->maxspeed) : 0;
        if (speed <= 0) continue;
        const Road& road = map_.roads[segment.road];
        const auto runs = [&](int dir) {
            return std::any_of(road.profile.lanes.begin(), road.profile.lanes.end(),
                               [&](const Lane& lane) { return lane.type == LaneType::Driving && lane.dir == dir; });
        };
        const bool forward = segment.first && runs(1), backward = segment.last && runs(-1);
        if (!forward && !backward) continue;
        const float length = map_.roadCurve(road).length;
        if (length < kShortestSigned) continue;
        if (forward) addSpeedSign(road, kSignFromEnd, 1, kind, speed);
        if (backward) addSpeedSign(road, length - kSignFromEnd, -1, kind, speed);
    }
}

void Import::addSpeedSign(const Road& road, float s, int facing, int kind, float speed) {
    const float lateral = facing * (road.profile.width() / 2 + kSignBesideRoad);
    map_.signs.push_back({map_.nextId++, road.id, s, lateral, facing, kind, speed});
    ++stats_.speedSigns;
}

void Import::sizeTerrain() {
    constexpr float kMostCells = 2048, kSmallestCell = 2;
    const float width = 2 * halfWidth_, depth = 2 * halfDepth_;
    map_.terrain.cell = std::max(std::max(width, depth) / kMostCells, kSmallestCell);
    map_.terrain.originX = -halfWidth_;
    map_.terrain.originZ = -halfDepth_;
    map_.terrain.setSize(width, depth);
    stats_.width = width;
    stats_.height = depth;
}

}  // namespace

bool importOsm(Network& map, const std::string& path, const OsmImportOptions& options, std::string* error,
               OsmImportStats* stats) {
    const auto fail = [&](const std::string& why) {
        if (error) *error = why;
        return false;
    };
    OsmFile file;
    std::string why;
    if (!readOsmFile(path, options.minorRoads, file, why)) return fail(why);

    Network made;
    made.attribution = kAttribution;
    OsmImportStats counts;
    if (!Import(file, options, made, counts).run()) return fail("no roads inside the area of this OpenStreetMap file");
    made.library = map.library;
    map = std::move(made);
    if (stats) *stats = counts;
    return true;
}
