#include "formats/openstreetmap/osm_import.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <glm/geometric.hpp>
#include <glm/mat2x2.hpp>
#include <glm/matrix.hpp>
#include <map>
#include <optional>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include "formats/centreline.h"
#include "formats/openstreetmap/osm_abreast.h"
#include "formats/openstreetmap/osm_file.h"
#include "formats/openstreetmap/osm_junctions.h"
#include "formats/openstreetmap/osm_levels.h"
#include "formats/openstreetmap/osm_profiles.h"
#include "formats/openstreetmap/osm_stretches.h"
#include "geometry/geo_cache.h"
#include "geometry/projection.h"
#include "model/country.h"
#include "model/plane.h"
#include "model/sign_catalogue.h"
#include "services/files.h"
#include "topology/lane_joins.h"
#include "topology/lane_splits.h"
#include "topology/right_of_way.h"

namespace {

constexpr float kAreaMargin = 30;        // m around the area that are imported too
constexpr float kThinTolerance = 0.4f;   // m by which a road may leave the way it came from
constexpr int kFewestApproaches = 3;     // of a roundabout
constexpr float kSignalsReach = 30;      // m from traffic lights to the junction they belong to
constexpr float kShortestSigned = 25;    // m of road that get a speed sign...
constexpr float kSignFromEnd = 12;       // ...this far from its start
constexpr float kSignBesideRoad = 0.6f;  // m
constexpr char kAttribution[] =
    "Map data © OpenStreetMap contributors, licensed under the ODbL (https://www.openstreetmap.org/copyright)";

// What the import knows about a node of the file, beside its record, or about a place where a way crosses the area's border.
struct Place {
    glm::vec3 pos{0};
    int uses = 0;       // by ways; their first and last node count twice
    int arms = 0;       // of ways that lead away from here
    int ring = -1;      // the roundabout that holds it
    int same = -1;      // a junction less than a road's length away, which stands for this one, too
    uint32_t node = 0;  // made for it
};

struct Ring {
    std::vector<int> nodes;  // places
    float width = 0;         // m, of its widest way
    float outer = 0;         // m, radius
    int approaches = 0;
    uint32_t node = 0;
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
    if (way.highway == "motorway" || isRoundabout(way)) return true;
    return way.highway.ends_with("_link") && way.oneway.empty() && roadClass.rank >= 8;
}

OsmLevel levelOf(const OsmWay& way) {
    const auto is = [](const std::string& tag) { return !tag.empty() && tag != "no"; };
    OsmLevel level;
    std::from_chars(way.layer.data(), way.layer.data() + way.layer.size(), level.layer);
    if (is(way.bridge)) level.structure = 1;
    if (is(way.tunnel) && way.tunnel != "building_passage") level.structure = -1;
    return level;
}

// Whether a way turns to the right, seen in the direction of its traffic.
bool runsClockwise(const OsmWay& way, const std::vector<Place>& places) {
    float turn = 0;
    for (size_t i = 2; i < way.nodes.size(); ++i) {
        const glm::vec2 a = inPlan(places[way.nodes[i - 2]].pos), b = inPlan(places[way.nodes[i - 1]].pos);
        const glm::vec2 c = inPlan(places[way.nodes[i]].pos), in = b - a, out = c - b;
        turn += std::atan2(in.x * out.y - in.y * out.x, glm::dot(in, out));
    }
    return way.oneway == "-1" ? turn < 0 : turn > 0;
}

struct Circle {
    glm::vec3 centre{0};
    float radius = 0;
};

// The circle that lies nearest to the points, however unevenly they are spaced. Points in one line have none: then the middle.
Circle circleThrough(const std::vector<glm::vec3>& points) {
    glm::dvec2 mean(0);
    for (const glm::vec3& p : points) mean += glm::dvec2(inPlan(p)) / double(points.size());
    glm::dmat2 squares(0);
    glm::dvec2 pull(0);
    for (const glm::vec3& p : points) {
        const glm::dvec2 d = glm::dvec2(inPlan(p)) - mean;
        squares += glm::outerProduct(d, d);
        pull += 0.5 * glm::dot(d, d) * d;
    }
    const double spread = squares[0][0] + squares[1][1];
    constexpr double kFlat = 0.02;  // of the spread: an arc this flat says little about its centre
    glm::dvec2 centre = mean;
    if (glm::determinant(squares) > kFlat * spread * spread) centre += glm::inverse(squares) * pull;

    Circle circle{glm::vec3(centre.x, 0, centre.y)};
    for (const glm::vec3& p : points) circle.radius += glm::distance(p, circle.centre) / points.size();
    return circle;
}

bool inMph(const std::string& maxspeed) { return maxspeed.find("mph") != std::string::npos; }

// The number that signs show, in mph or km/h; 0 without one.
float signedSpeed(const std::string& maxspeed, bool mph) {
    double speed = 0;
    if (maxspeed.empty() || maxspeed[0] < '0' || maxspeed[0] > '9') return 0;
    std::from_chars(maxspeed.data(), maxspeed.data() + maxspeed.size(), speed);
    if (mph && inMph(maxspeed)) return static_cast<float>(speed);
    const double step = mph ? 5 : 10;
    return static_cast<float>(std::round(speedInUnit(static_cast<float>(speed), inMph(maxspeed), mph) / step) * step);
}

class Import {
public:
    Import(const OsmFile& file, const OsmImportOptions& options, Network& map, OsmImportStats& stats)
        : file_(file), options_(options), map_(map), stats_(stats), places_(file.nodes.size()) {}

    bool run();

private:
    void placeOnPlane();
    void sizeTerrain();
    void findDrivingSide();
    void findRings();
    void dropOtherRings();
    Circle circleOf(const Ring& ring) const;
    void makeRoundabouts();
    bool inRing(const OsmWay& way) const { return isRoundabout(way) && places_[way.nodes[0]].ring >= 0; }
    void countUses();
    void joinStreetsToRings();
    std::map<int, std::vector<std::vector<int>>> nextToRings() const;
    bool nearRing(int ring, const glm::vec3& pos) const;
    void joinNearJunctions();
    void addWay(const OsmWay& way);
    std::vector<std::vector<int>> insideArea(const std::vector<int>& nodes);
    bool clip(const glm::vec3& from, const glm::vec3& to, float& first, float& last) const;
    void addPiece(const WayRoads& roads, const std::vector<int>& piece, bool& first, bool last);
    std::vector<glm::vec3> fromMiddle(int place) const;
    void addRoad(const WayRoads& roads, const std::vector<int>& piece, bool first, bool last);
    size_t loopMiddle(const OsmWay& way, const std::vector<int>& piece) const;
    void dropFarRoundabouts();
    void joinStreets();
    void followStreets();
    std::vector<OsmArc> ringArcs() const;
    std::vector<OsmLevel> levels() const;
    void liftBridges();
    void setSignals();
    void freeRings();
    void paintApproaches();
    void addSpeedSigns();
    void addSpeedSign(const GeoCache& junctions, const Road& road, float from, float to, int kind, float speed);
    uint32_t nodeFor(int osmNode);
    bool inArea(const glm::vec3& p) const { return std::abs(p.x) <= halfWidth_ && std::abs(p.z) <= halfDepth_; }

    const OsmFile& file_;
    const OsmImportOptions& options_;
    Network& map_;
    OsmImportStats& stats_;
    std::vector<Place> places_;  // like `OsmFile::nodes`, and the ends of roads at the border
    std::vector<Ring> rings_;
    std::vector<OsmStretch> stretches_;                // of the roads, in their order
    std::unordered_map<int, std::vector<int>> leads_;  // from a ring to the junctions that belong to it: the places between
    float halfWidth_ = 0, halfDepth_ = 0;              // m
    bool drivesLeft_ = false;
};

bool Import::run() {
    placeOnPlane();
    sizeTerrain();
    findDrivingSide();
    if (options_.roundabouts) {
        findRings();
        dropOtherRings();
        makeRoundabouts();
    }
    countUses();
    joinStreetsToRings();
    joinNearJunctions();
    for (const OsmWay& way : file_.ways)
        if (!inRing(way)) addWay(way);
    if (map_.roads.empty()) return false;
    joinStreets();
    stats_.roads = static_cast<int>(map_.roads.size());
    dropFarRoundabouts();

    const Network::IndexScope index(map_);
    followStreets();
    setSignals();
    freeRings();
    paintApproaches();
    makeLaneSplits(map_);
    partStreets(map_, stretches_);
    followStreets();
    for (const Node& node : map_.nodes)
        if (node.split) map_.blendGore(node.id, false);
    lineUpRoads(map_);
    liftBridges();
    map_.keepJoins();  // the splits shaped roads whose ends then moved, if only up
    if (options_.speedSigns) addSpeedSigns();
    addPiers(map_);
    for (const Node& node : map_.nodes)
        stats_.junctions += node.control != JunctionControl::Roundabout && node.isIntersection(map_);
    return true;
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
    for (int i = 0; i < static_cast<int>(file_.nodes.size()); ++i)
        if (file_.nodes[i].signals) place(i);

    // Meridians converge and parallels bend: the widest place is a corner or the middle of a side.
    for (const double lat : {file_.minLat, lat0, file_.maxLat})
        for (const double lon : {file_.minLon, lon0, file_.maxLon}) {
            const glm::vec3 p = project(lat, lon);
            halfWidth_ = std::max(halfWidth_, std::abs(p.x) + kAreaMargin);
            halfDepth_ = std::max(halfDepth_, std::abs(p.z) + kAreaMargin);
        }
}

// The area reaches to the last sample of the ground, so that roads which leave it end at the map's edge.
void Import::sizeTerrain() {
    constexpr float kMostCells = 2048, kSmallestCell = 2;
    Terrain& terrain = map_.terrain;
    terrain.cell = std::max(2 * std::max(halfWidth_, halfDepth_) / kMostCells, kSmallestCell);
    terrain.setSize(2 * halfWidth_, 2 * halfDepth_);
    stats_.width = (terrain.resX - 1) * terrain.cell;
    stats_.height = (terrain.resZ - 1) * terrain.cell;
    halfWidth_ = static_cast<float>(stats_.width) / 2;
    halfDepth_ = static_cast<float>(stats_.height) / 2;
    terrain.originX = -halfWidth_;
    terrain.originZ = -halfDepth_;
}

// Roundabouts are drawn the way their traffic runs, which is clockwise where it keeps to the left.
void Import::findDrivingSide() {
    int clockwise = 0, mph = 0, limits = 0;
    for (const OsmWay& way : file_.ways) {
        if (isRoundabout(way) && way.nodes.size() > 2) clockwise += runsClockwise(way, places_) ? 1 : -1;
        if (signedSpeed(way.maxspeed, false) <= 0) continue;
        ++limits;
        mph += inMph(way.maxspeed);
    }
    drivesLeft_ = clockwise > 0;
    if (drivesLeft_) map_.country = 2 * mph > limits ? "GB" : "JP";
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
        const Profile profile = makeProfile(way, knownClass(way), true, drivesLeft_);
        rings_[ring].width = std::max(rings_[ring].width, profile.width());
    }
}

// The loop at the end of a street, and a long ring of one-way streets, are streets.
void Import::dropOtherRings() {
    constexpr float kFarthestOff = 5;  // m from the circle
    for (const OsmWay& way : file_.ways) {
        if (isRoundabout(way)) continue;
        for (const int& node : way.nodes)
            if (places_[node].ring >= 0)
                rings_[places_[node].ring].approaches += &node == &way.nodes.front() || &node == &way.nodes.back() ? 1 : 2;
    }
    for (Ring& ring : rings_) {
        const Circle circle = circleOf(ring);
        const bool round = std::ranges::all_of(ring.nodes, [&](int node) {
            return std::abs(glm::distance(places_[node].pos, circle.centre) - circle.radius) < kFarthestOff;
        });
        if (round && ring.approaches >= kFewestApproaches) continue;
        for (const int node : std::exchange(ring.nodes, {})) places_[node].ring = -1;
    }
}

Circle Import::circleOf(const Ring& ring) const {
    std::vector<glm::vec3> points;
    for (const int node : ring.nodes) points.push_back(places_[node].pos);
    return circleThrough(points);
}

void Import::makeRoundabouts() {
    for (Ring& ring : rings_) {
        if (ring.nodes.empty()) continue;
        const auto [centre, radius] = circleOf(ring);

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
        if (inRing(way)) continue;
        for (const int node : way.nodes) {
            ++places_[node].uses;
            places_[node].arms += 2;
        }
        for (const int end : {way.nodes.front(), way.nodes.back()}) {
            ++places_[end].uses;
            --places_[end].arms;
        }
    }
}

// Where a street divides or changes right before a roundabout, no road has room between the two: there it begins at the ring.
void Import::joinStreetsToRings() {
    for (bool joined = !rings_.empty(); joined;) {
        joined = false;
        for (auto& [node, leads] : nextToRings()) {
            const int links = static_cast<int>(leads.size()), others = places_[node].arms - links;
            const int ring = places_[leads[0][0]].ring;
            const int left = rings_[ring].approaches - links + others;
            if (others > 1 || left < kFewestApproaches) continue;
            rings_[ring].approaches = left;
            places_[node].ring = ring;
            // Between the two ways of a divided street lies its middle.
            if (leads.size() == 1) leads_[node] = std::move(leads[0]);
            joined = true;
        }
    }
}

// The places where roads would end that are too short to have a surface of their own, and the ways there from the ring.
std::map<int, std::vector<std::vector<int>>> Import::nextToRings() const {
    std::map<int, std::vector<std::vector<int>>> found;
    const auto follow = [&](const std::vector<int>& nodes) {
        std::vector<int> lead;
        for (const int node : nodes) {
            const Place& place = places_[node];
            if (place.ring >= 0) {
                const auto known = leads_.find(node);
                lead = known != leads_.end() ? known->second : std::vector<int>();
            } else if (lead.empty() || !nearRing(places_[lead[0]].ring, place.pos)) {
                lead.clear();
                continue;
            } else if (place.uses > 1) {
                found[node].push_back(std::exchange(lead, {}));
                continue;
            }
            lead.push_back(node);
        }
    };
    for (const OsmWay& way : file_.ways) {
        if (inRing(way)) continue;
        follow(way.nodes);
        follow({way.nodes.rbegin(), way.nodes.rend()});
    }
    return found;
}

bool Import::nearRing(int ring, const glm::vec3& pos) const {
    constexpr float kShortestApproach = 8;  // m outside the ring: its flare, a crosswalk and the corners of a junction
    return glm::distance(pos, map_.node(rings_[ring].node)->pos) < rings_[ring].outer + kShortestApproach;
}

// Some streets meet others twice within a metre. There is no road between such junctions.
void Import::joinNearJunctions() {
    constexpr float kShortestRoad = 1;  // m
    const auto junction = [&](int node) { return places_[node].uses > 1 && places_[node].ring < 0; };
    for (const OsmWay& way : file_.ways)
        for (size_t k = 1; k < way.nodes.size(); ++k) {
            const int before = way.nodes[k - 1], here = way.nodes[k];
            if (before == here || !junction(before) || !junction(here)) continue;
            if (glm::distance(places_[before].pos, places_[here].pos) >= kShortestRoad) continue;
            if (places_[before].same < 0 && places_[here].same < 0) places_[here].same = before;
        }
}

// The node of the map for a node of the file: its roundabout's, or one of its own.
uint32_t Import::nodeFor(int osmNode) {
    Place& place = places_[osmNode];
    if (place.same >= 0) return nodeFor(place.same);
    if (place.ring >= 0) return rings_[place.ring].node;
    if (!place.node) place.node = map_.addNode(place.pos);
    return place.node;
}

// The part of a straight line that lies inside the area, as fractions of it. False when it passes by.
bool Import::clip(const glm::vec3& from, const glm::vec3& to, float& first, float& last) const {
    first = 0;
    last = 1;
    const auto cut = [&](float start, float end, float most) {
        for (const float side : {-1.f, 1.f}) {
            const float a = side * start - most, b = side * end - most;  // m outside the border
            if (a > 0 && b > 0) return false;
            if (a > 0) first = std::max(first, a / (a - b));
            if (b > 0) last = std::min(last, a / (a - b));
        }
        return true;
    };
    return cut(from.x, to.x, halfWidth_) && cut(from.z, to.z, halfDepth_) && first <= last;
}

// The stretches of a way inside the area. They end where it crosses the border.
std::vector<std::vector<int>> Import::insideArea(const std::vector<int>& nodes) {
    std::vector<std::vector<int>> stretches;
    const auto onBorder = [&](const glm::vec3& pos) {
        places_.push_back({pos});
        return static_cast<int>(places_.size()) - 1;
    };
    if (inArea(places_[nodes[0]].pos)) stretches.push_back({nodes[0]});
    for (size_t k = 1; k < nodes.size(); ++k) {
        const glm::vec3 from = places_[nodes[k - 1]].pos, to = places_[nodes[k]].pos;
        float enters, leaves;
        if (!clip(from, to, enters, leaves)) continue;
        if (!inArea(from)) stretches.push_back({onBorder(glm::mix(from, to, enters))});
        stretches.back().push_back(inArea(to) ? nodes[k] : onBorder(glm::mix(from, to, leaves)));
    }

    constexpr float kShortest = 1;  // m up to the border: a node nearer to it lies on it
    const auto near = [&](int border, int next) {
        return border >= static_cast<int>(file_.nodes.size()) &&
               glm::distance(places_[border].pos, places_[next].pos) < kShortest;
    };
    for (std::vector<int>& stretch : stretches) {
        if (stretch.size() > 1 && near(stretch.front(), stretch[1])) stretch.erase(stretch.begin());
        if (stretch.size() > 1 && near(stretch.back(), stretch.end()[-2])) stretch.pop_back();
    }
    return stretches;
}

// Cuts a way where others meet it and where it crosses the border of the area.
void Import::addWay(const OsmWay& way) {
    const OsmClass& roadClass = knownClass(way);
    const bool mainStreet = roadClass.rank >= 5 && roadClass.rank <= 7;  // lit, unlike motorways and side streets
    const WayRoads roads{way, makeProfile(way, roadClass, isOneway(way, roadClass), drivesLeft_), mainStreet};
    std::vector<int> nodes = way.nodes;
    if (way.oneway == "-1") std::reverse(nodes.begin(), nodes.end());

    bool first = true;
    for (const std::vector<int>& stretch : insideArea(nodes)) {
        std::vector<int> piece;
        for (const int& place : stretch) {
            piece.push_back(place);
            const bool inside = piece.size() > 1 && &place != &stretch.back();
            if (!inside || (places_[place].uses <= 1 && places_[place].ring < 0)) continue;
            addPiece(roads, piece, first, false);
            piece = {place};
        }
        addPiece(roads, piece, first, stretch.back() == nodes.back());
    }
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
        return piece.size() > 2 && !nearRing(start.ring, places_[piece[middle]].pos) ? middle : 0;
    }
    constexpr int kUsesOfOneLoop = 4;  // as first and as last node of its way
    const bool alone = piece.size() == way.nodes.size() && start.uses == kUsesOfOneLoop;
    return piece.size() > 3 && !alone ? middle : 0;
}

// On a roundabout a road ends in its middle, but reaches it through its own point of the ring.
std::vector<glm::vec3> Import::fromMiddle(int place) const {
    if (places_[place].ring < 0) return {};
    std::vector<glm::vec3> points{map_.node(rings_[places_[place].ring].node)->pos};
    if (const auto lead = leads_.find(place); lead != leads_.end())
        for (const int between : lead->second) points.push_back(places_[between].pos);
    return points;
}

void Import::addRoad(const WayRoads& roads, const std::vector<int>& piece, bool first, bool last) {
    std::vector<glm::vec3> points = fromMiddle(piece.front());
    for (const int node : piece) points.push_back(places_[node].pos);
    const std::vector<glm::vec3> end = fromMiddle(piece.back());
    points.insert(points.end(), end.rbegin(), end.rend());
    points = simplify(points, kThinTolerance);

    map_.addRoad(nodeFor(piece.front()), nodeFor(piece.back()), roads.profile);
    Road& road = map_.roads.back();
    road.ctrl.assign(points.begin() + 1, points.end() - 1);
    road.lightsLeft = roads.lights && drivesLeft_;
    road.lightsRight = roads.lights && !drivesLeft_;
    stretches_.push_back({&roads.way, levelOf(roads.way), first, last});
}

// Extracts hold ways as a whole, and so roundabouts far from the area. Without roads they would only make the map look larger.
void Import::dropFarRoundabouts() {
    std::unordered_set<uint32_t> used;
    for (const Road& road : map_.roads) used.insert({road.a, road.b});
    for (Ring& ring : rings_) {
        if (!ring.node || used.contains(ring.node) || inArea(map_.node(ring.node)->pos)) continue;
        std::erase_if(map_.nodes, [&](const Node& node) { return node.id == ring.node; });
        ring.node = 0;
        --stats_.roundabouts;
    }
}

// Only the corners of a street are its points by now. Where the smooth line through them would leave a long straight piece,
// that piece gets points of its own, not so near to the corners that these become tight.
void Import::followStreets() {
    constexpr float kFromCorner = 15, kShortest = 3 * kFromCorner;  // m
    constexpr float kBulge = 1;                                     // m
    std::vector<std::vector<glm::vec3>> lines;
    for (const Road& road : map_.roads) {
        const std::vector<glm::vec3> points = map_.roadPoints(road);
        const std::optional<glm::vec3> before = pointBeyond(map_, road, false), after = pointBeyond(map_, road, true);
        std::vector<glm::vec3>& line = lines.emplace_back();
        for (size_t i = 0; i + 1 < points.size(); ++i) {
            const glm::vec3 &from = points[i], &to = points[i + 1];
            if (i > 0) line.push_back(from);
            const float length = glm::distance(from, to);
            if (length <= kShortest) continue;
            const glm::vec3 last = i > 0 ? points[i - 1] : before.value_or(2.f * from - to);
            const glm::vec3 next = i + 2 < points.size() ? points[i + 2] : after.value_or(2.f * to - from);
            const auto bulges = [&](float t) {
                const glm::vec3 p = catmullRom(last, from, to, next, t);
                return nearestOnSegment(inPlan(from), inPlan(to), inPlan(p)).distance > kBulge;
            };
            if (!bulges(0.25f) && !bulges(0.5f) && !bulges(0.75f)) continue;
            const glm::vec3 step = kFromCorner / length * (to - from);
            if (i > 0 || before) line.push_back(from + step);
            if (i + 2 < points.size() || after) line.push_back(to - step);
        }
    }
    for (size_t i = 0; i < lines.size(); ++i) map_.roads[i].ctrl = std::move(lines[i]);
}

std::vector<OsmArc> Import::ringArcs() const {
    std::vector<OsmArc> arcs;
    for (const OsmWay& way : file_.ways) {
        const int ring = places_[way.nodes[0]].ring;
        if (!inRing(way) || !rings_[ring].node) continue;
        OsmArc& arc = arcs.emplace_back(OsmArc{rings_[ring].node, {}, rings_[ring].width, levelOf(way)});
        for (const int node : way.nodes) arc.points.push_back(places_[node].pos);
    }
    return arcs;
}

std::vector<OsmLevel> Import::levels() const {
    std::vector<OsmLevel> levels;
    for (const OsmStretch& stretch : stretches_) levels.push_back(stretch.level);
    return levels;
}

void Import::joinStreets() {
    std::vector<OsmLevel> ofRoads = levels();
    {
        const Network::IndexScope index(map_);
        groundIdleBridges(map_, ofRoads, ringArcs());
    }
    for (size_t i = 0; i < stretches_.size(); ++i) stretches_[i].level = ofRoads[i];
    dropStubs(map_, stretches_);
    joinStretches(map_, stretches_);
    joinTwinJunctions(map_, stretches_);
}

void Import::liftBridges() { separateLevels(map_, levels(), ringArcs()); }

// Traffic lights stand on the junction's node, or at the stop lines before it. Those on a ring belong to no other junction.
void Import::setSignals() {
    std::vector<Node*> junctions;
    for (Node& node : map_.nodes)
        if (map_.degree(node.id) >= 3) junctions.push_back(&node);
    const auto signalise = [&](Node& node) {
        if (node.control == JunctionControl::Signals) return;
        node.control = JunctionControl::Signals;
        ++stats_.signalised;
    };
    for (size_t i = 0; i < file_.nodes.size(); ++i)
        if (file_.nodes[i].signals && map_.degree(places_[i].node) >= 3) signalise(*map_.node(places_[i].node));

    std::stable_sort(junctions.begin(), junctions.end(), [](const Node* a, const Node* b) { return a->pos.x < b->pos.x; });
    for (size_t i = 0; i < file_.nodes.size(); ++i) {
        if (!file_.nodes[i].signals || map_.node(places_[i].node) || places_[i].ring >= 0) continue;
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
}

// Crosswalks join sidewalks, and lines stop those who have to wait. Nobody walks across a motorway, its exits or a roundabout's
// ring, and on motorways traffic stops only at lights.
void Import::paintApproaches() {
    std::vector<uint32_t> nodes;
    for (const Node& node : map_.nodes)
        if (node.control == JunctionControl::Priority && map_.degree(node.id) >= 3) nodes.push_back(node.id);
    const GeoCache junctions = junctionsAt(map_, nodes);
    for (size_t i = 0; i < stretches_.size(); ++i) {
        const std::string& highway = stretches_[i].way->highway;
        const bool fast = highway.starts_with("motorway") || highway.starts_with("trunk"),
                   ring = isRoundabout(*stretches_[i].way);
        Road& road = map_.roads[i];
        const bool sidewalk = std::any_of(road.profile.lanes.begin(), road.profile.lanes.end(),
                                          [](const Lane& lane) { return lane.type == LaneType::Sidewalk; });
        const auto paint = [&](uint32_t node, bool& crosswalk, bool& stopLine) {
            const bool lights = map_.node(node)->control == JunctionControl::Signals;
            crosswalk = lights || (sidewalk && !fast && !ring);
            stopLine = lights || (!fast && approachRule(map_, junctions, node, road.id) != Node::Rule::Priority);
        };
        paint(road.a, road.crosswalkA, road.stopLineA);
        paint(road.b, road.crosswalkB, road.stopLineB);
    }
}

// On a ring that is made of streets traffic has priority.
void Import::freeRings() {
    for (size_t i = 0; i < stretches_.size(); ++i) {
        if (!isRoundabout(*stretches_[i].way)) continue;
        const Road& road = map_.roads[i];
        for (const uint32_t end : {road.a, road.b}) {
            Node& node = *map_.node(end);
            if (node.control == JunctionControl::Priority && map_.degree(end) >= 3)
                node.rules.push_back({road.id, Node::Rule::Priority});
        }
    }
}

// One sign where traffic enters a way, in each direction.
void Import::addSpeedSigns() {
    const int kind = signIndex("speed_limit");
    if (kind < 0) return;
    const bool mph = countryProfile(map_.country).mph;
    std::vector<size_t> limited;
    std::vector<uint32_t> nodes;
    for (size_t i = 0; i < stretches_.size(); ++i) {
        const OsmStretch& stretch = stretches_[i];
        if ((!stretch.first && !stretch.last) || signedSpeed(stretch.way->maxspeed, mph) <= 0) continue;
        limited.push_back(i);
        nodes.insert(nodes.end(), {map_.roads[i].a, map_.roads[i].b});
    }
    const GeoCache junctions = junctionsAt(map_, nodes);
    for (const size_t i : limited) {
        const OsmStretch& stretch = stretches_[i];
        const Road& road = map_.roads[i];
        const RoadGeo& drawn = *junctions.road(road.id);
        const float from = drawn.trimStart, to = drawn.curve.length - drawn.trimEnd;
        if (to - from < kShortestSigned) continue;
        const auto runs = [&](int dir) {
            return std::any_of(road.profile.lanes.begin(), road.profile.lanes.end(),
                               [&](const Lane& lane) { return lane.type == LaneType::Driving && lane.dir == dir; });
        };
        const float speed = signedSpeed(stretch.way->maxspeed, mph);
        if (stretch.first && runs(1)) addSpeedSign(junctions, road, from + kSignFromEnd, to, kind, speed);
        if (stretch.last && runs(-1)) addSpeedSign(junctions, road, to - kSignFromEnd, from, kind, speed);
    }
}

// At the first place on the way from one station to another that is free: beside a road that joins at a small angle, the verge
// is that road's carriageway for a while.
void Import::addSpeedSign(const GeoCache& junctions, const Road& road, float from, float to, int kind, float speed) {
    constexpr float kStep = 2, kFarthest = 60;  // m
    const int facing = to > from ? 1 : -1;
    const float lateral = (drivesLeft_ ? -facing : facing) * (road.profile.width() / 2 + kSignBesideRoad);
    const Curve& curve = junctions.road(road.id)->curve;
    const auto isFree = [&](const glm::vec3& foot) {
        for (const uint32_t node : {road.a, road.b}) {
            const auto junction = junctions.nodes.find(node);
            if (junction != junctions.nodes.end() && junction->second.covers(foot)) return false;
            for (const uint32_t id : map_.roadsAt(node)) {
                const RoadGeo* other = id == road.id ? nullptr : junctions.road(id);
                float away = INFINITY;
                if (other) other->curve.closest(foot, &away);
                if (away < map_.road(id)->profile.width() / 2) return false;
            }
        }
        return true;
    };
    for (float gone = 0; gone <= std::min(std::abs(to - from), kFarthest); gone += kStep) {
        const float s = from + facing * gone;
        if (!isFree(curve.pointAt(s, lateral, 0))) continue;
        map_.signs.push_back({map_.nextId++, road.id, s, lateral, facing, kind, speed});
        ++stats_.speedSigns;
        return;
    }
}

}  // namespace

bool importOsm(Network& map, const std::string& path, const OsmImportOptions& options, std::string* error,
               OsmImportStats* stats) {
    OsmFile file;
    std::string why;
    if (!readOsmFile(path, options.minorRoads, file, why)) return fail(error, why);

    Network made;
    made.attribution = kAttribution;
    OsmImportStats counts;
    if (!Import(file, options, made, counts).run()) return fail(error, "no roads inside the area of this OpenStreetMap file");
    made.library = map.library;
    map = std::move(made);
    if (stats) *stats = counts;
    return true;
}
