#include "formats/openstreetmap/osm_rings.h"

#include <algorithm>
#include <cmath>
#include <glm/geometric.hpp>
#include <glm/mat2x2.hpp>
#include <glm/matrix.hpp>
#include <unordered_set>
#include <utility>

#include "formats/openstreetmap/osm_profiles.h"
#include "geometry/geo_cache.h"
#include "model/plane.h"

namespace {

constexpr int kFewestApproaches = 3;  // of a roundabout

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

}  // namespace

bool insideRoundabout(const Node& node, const glm::vec3& pos) {
    return node.control == JunctionControl::Roundabout && glm::distance(inPlan(node.pos), inPlan(pos)) < node.roundaboutRadius;
}

void OsmRings::find() {
    findRings();
    dropOtherRings();
    makeRoundabouts();
}

// Ways that share a node belong to one roundabout, also when a later way joins two that were apart.
void OsmRings::findRings() {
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

// The loop at the end of a street, and a long ring of one-way streets, are streets.
void OsmRings::dropOtherRings() {
    constexpr float kFarthestOff = 5;  // m from the circle
    for (const OsmWay& way : file_.ways) {
        if (isRoundabout(way)) continue;
        for (const int& node : way.nodes)
            if (places_[node].ring >= 0)
                rings_[places_[node].ring].approaches += &node == &way.nodes.front() || &node == &way.nodes.back() ? 1 : 2;
    }
    for (Ring& ring : rings_) {
        const Circle circle = circleThrough(pointsOf(ring));
        const bool round = std::ranges::all_of(ring.nodes, [&](int node) {
            return std::abs(glm::distance(places_[node].pos, circle.centre) - circle.radius) < kFarthestOff;
        });
        if (round && ring.approaches >= kFewestApproaches) continue;
        for (const int node : std::exchange(ring.nodes, {})) places_[node].ring = -1;
    }
}

std::vector<glm::vec3> OsmRings::pointsOf(const Ring& ring) const {
    std::vector<glm::vec3> points;
    for (const int node : ring.nodes) points.push_back(places_[node].pos);
    return points;
}

void OsmRings::makeRoundabouts() {
    for (Ring& ring : rings_) {
        if (ring.nodes.empty()) continue;
        const auto [centre, radius] = circleThrough(pointsOf(ring));

        ring.node = map_.addNode(centre);
        ring.outer = std::max(radius + ring.width / 2, 10.0f);
        Node& node = map_.nodes.back();
        node.control = JunctionControl::Roundabout;
        node.roundaboutRadius = ring.outer;
        node.islandRadius = std::max(radius - ring.width / 2 - kRingApron, 2.0f);
    }
}

// Where a street divides or changes right before a roundabout, no road has room between the two: there it begins at the ring.
void OsmRings::extendRingsToNearJunctions() {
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
std::map<int, std::vector<std::vector<int>>> OsmRings::nextToRings() const {
    std::map<int, std::vector<std::vector<int>>> found;
    const auto follow = [&](const std::vector<int>& nodes) {
        std::vector<int> lead;
        for (const int node : nodes) {
            const OsmPlace& place = places_[node];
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

bool OsmRings::nearRing(int ring, const glm::vec3& pos) const {
    constexpr float kShortestApproach = 8;  // m outside the ring: its flare, a crosswalk and the corners of a junction
    return glm::distance(pos, map_.node(rings_[ring].node)->pos) < rings_[ring].outer + kShortestApproach;
}

// On a roundabout a road ends in its middle, but reaches it through its own point of the ring.
std::vector<glm::vec3> OsmRings::fromMiddle(int place) const {
    if (places_[place].ring < 0) return {};
    std::vector<glm::vec3> points{map_.node(rings_[places_[place].ring].node)->pos};
    if (const auto lead = leads_.find(place); lead != leads_.end())
        for (const int between : lead->second) points.push_back(places_[between].pos);
    return points;
}

// Extracts hold ways as a whole, and so roundabouts far from the area. Without roads they would only make the map look larger.
void OsmRings::dropFar(const std::function<bool(const glm::vec3&)>& inArea) {
    std::unordered_set<uint32_t> used;
    for (const Road& road : map_.roads) used.insert({road.a, road.b});
    std::unordered_set<uint32_t> far;
    for (Ring& ring : rings_) {
        if (used.contains(ring.node)) continue;
        const Node* node = map_.node(ring.node);  // gone with its only road, where that was a stub
        if (!node || !inArea(node->pos)) far.insert(std::exchange(ring.node, 0));
    }
    std::erase_if(map_.nodes, [&](const Node& node) { return far.contains(node.id); });
}

std::vector<OsmArc> OsmRings::arcs() const {
    std::vector<OsmArc> arcs;
    for (const OsmWay& way : file_.ways) {
        const int ring = places_[way.nodes[0]].ring;
        if (!inRing(way) || !rings_[ring].node) continue;
        OsmArc& arc = arcs.emplace_back(OsmArc{rings_[ring].node, {}, rings_[ring].width, levelOf(way)});
        for (const int node : way.nodes) arc.points.push_back(places_[node].pos);
    }
    return arcs;
}

int OsmRings::count() const {
    return static_cast<int>(std::ranges::count_if(rings_, [](const Ring& ring) { return ring.node != 0; }));
}
