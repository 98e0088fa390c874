/*
 * Turns the maxspeed text of ways into speed limits on lanes and into signs beside roads. Both
 * limitLanes and addSpeedSigns pair stretches[i] with map.roads[i], so they must run while the two
 * lists still match. Signs need the drawn junctions as well: addSpeedSigns first collects the
 * roads to sign, has the geometry at their ends built once, and then searches along each road for
 * a free spot.
 */
#include "formats/openstreetmap/osm_speed_signs.h"

#include <algorithm>
#include <charconv>
#include <cmath>

#include "formats/imported_roads.h"
#include "geometry/geo_cache.h"
#include "model/country.h"
#include "model/on_road.h"
#include "model/sign_catalogue.h"

namespace {

constexpr float kShortestSigned = 25;    // m of road that get a speed sign...
constexpr float kSignFromEnd = 12;       // ...this far from its start
constexpr float kSignBesideRoad = 0.6f;  // m

// At the first place on the way from one station to another that is free: beside a road that joins at a small angle, the verge
// is that road's carriageway for a while.
bool addSpeedSign(Network& map, const GeoCache& junctions, const Road& road, float from, float to, int kind, float speed) {
    constexpr float kStep = 2, kFarthest = 60;  // m
    // The order of the two stations gives the direction of the traffic that the sign is for.
    const int facing = to > from ? 1 : -1;
    const bool onRight = (facing > 0) != countryProfile(map.country).drivesLeft;
    const Curve& curve = junctions.road(road.id)->curve;
    // A spot is taken if the junction at either end covers it or if it lies on another road that
    // meets there. The road itself is left out of the test.
    const auto isFree = [&](const glm::vec3& foot) {
        for (const uint32_t node : {road.a, road.b}) {
            const auto junction = junctions.nodes.find(node);
            if (junction != junctions.nodes.end() && junction->second.covers(foot)) return false;
            for (const uint32_t id : map.roadsAt(node)) {
                const RoadGeo* other = id == road.id ? nullptr : junctions.road(id);
                if (other && placeOnRoad(other->curve, map.road(id)->profile, foot)) return false;
            }
        }
        return true;
    };
    // Tries a spot every 2 m, at most 31 of them, and not beyond `to`. Backward traffic starting
    // at 88 is tried at 88, 86, 84 and so on.
    for (float gone = 0; gone <= std::min(std::abs(to - from), kFarthest); gone += kStep) {
        const float s = from + facing * gone;
        // The edge is taken anew at each station, so the sign keeps its distance where the road
        // changes width.
        const float lateral =
            onRight ? road.profile.edge(laneCount(road.profile), s) + kSignBesideRoad : road.profile.edge(0, s) - kSignBesideRoad;
        if (!isFree(curve.pointAt(s, lateral, 0))) continue;
        map.signs.push_back({map.nextId++, road.id, s, lateral, facing, kind, speed});
        return true;
    }
    return false;
}

// In the unit that the tag names; 0 where it begins with a word, such as "none".
float numberOf(const std::string& maxspeed) {
    float speed = 0;
    // Asking for a digit first keeps out words that from_chars would read as a number, such as
    // "inf". What follows the number is ignored: "30 mph" gives 30.
    if (!maxspeed.empty() && maxspeed[0] >= '0' && maxspeed[0] <= '9')
        std::from_chars(maxspeed.data(), maxspeed.data() + maxspeed.size(), speed);
    return speed;
}

}  // namespace

bool inMph(const std::string& maxspeed) { return maxspeed.find("mph") != std::string::npos; }

float speedLimit(const std::string& maxspeed) { return speedInUnit(numberOf(maxspeed), inMph(maxspeed), false); }

// A limit tagged in mph is shown unchanged in an mph country. Others are converted where needed
// and rounded to a usual step: "50" becomes about 31 mph and is signed as 30, while "30 mph"
// becomes about 48 km/h and is signed as 50.
float signedSpeed(const std::string& maxspeed, bool mph) {
    const float speed = numberOf(maxspeed);
    if (mph && inMph(maxspeed)) return speed;
    const float step = mph ? 5 : 10;
    return std::round(speedInUnit(speed, inMph(maxspeed), mph) / step) * step;
}

void limitLanes(Network& map, const std::vector<OsmStretch>& stretches) {
    for (size_t i = 0; i < stretches.size(); ++i) {
        const float limit = speedLimit(stretches[i].way->maxspeed);
        for (Lane& lane : map.roads[i].profile.lanes)
            if (trafficLane(lane)) lane.speed = limit;
    }
}

int addSpeedSigns(Network& map, const std::vector<OsmStretch>& stretches) {
    const int kind = signIndex("speed_limit");
    if (kind < 0) return 0;
    const bool mph = countryProfile(map.country).mph;
    std::vector<size_t> limited;
    std::vector<uint32_t> nodes;
    for (size_t i = 0; i < stretches.size(); ++i) {
        const OsmStretch& stretch = stretches[i];
        // Stretches in the middle of a way would only repeat the sign, and a speed of 0 leaves
        // nothing to show.
        if ((!stretch.first && !stretch.last) || signedSpeed(stretch.way->maxspeed, mph) <= 0) continue;
        limited.push_back(i);
        // Both ends are needed, since a sign may be pushed along the road towards the other
        // junction.
        nodes.insert(nodes.end(), {map.roads[i].a, map.roads[i].b});
    }
    const GeoCache junctions = junctionsAt(map, nodes);
    int added = 0;
    for (const size_t i : limited) {
        const OsmStretch& stretch = stretches[i];
        const Road& road = map.roads[i];
        const RoadGeo& drawn = *junctions.road(road.id);
        // Stations between the junctions: a curve of 100 m trimmed by 10 and 15 leaves 10 to 85,
        // so the searches begin at 22 and 73.
        const float from = drawn.trimStart, to = drawn.curve.length - drawn.trimEnd;
        // With at least 25 m left, a start 12 m in is still short of the other end. Otherwise
        // addSpeedSign would take the opposite direction.
        if (to - from < kShortestSigned) continue;
        const auto runs = [&](int dir) {
            return std::any_of(road.profile.lanes.begin(), road.profile.lanes.end(),
                               [&](const Lane& lane) { return lane.type == LaneType::Driving && lane.dir == dir; });
        };
        const float speed = signedSpeed(stretch.way->maxspeed, mph);
        // Forward traffic meets the limit at the start of the road and backward traffic at its
        // end, so a one-way road gets no sign for the direction that nobody drives.
        if (stretch.first && runs(1)) added += addSpeedSign(map, junctions, road, from + kSignFromEnd, to, kind, speed);
        if (stretch.last && runs(-1)) added += addSpeedSign(map, junctions, road, to - kSignFromEnd, from, kind, speed);
    }
    return added;
}
