// A roundabout: a ring of ordinary roads round the island, and a small junction at every approach.

#include <algorithm>
#include <cmath>
#include <tuple>

#include "formats/opendrive/odr_connections.h"
#include "formats/opendrive/odr_junctions.h"
#include "formats/opendrive/odr_vocabulary.h"
#include "formats/ring_places.h"
#include "model/lane_type.h"
#include "topology/lane_users.h"

namespace odr {
namespace {

// Angles grow in the direction of traffic, which is anticlockwise where it keeps right.
struct Approach {
    EndRef end;
    // In radians, taken from atan2 and mirrored where traffic keeps left.
    double angle = 0;
    // In radians too: the junction here covers the ring from angle - before to angle + after.
    double before = 0, after = 0;  // of the ring on both sides, where traffic leaves it and joins it
    uint32_t mapRoad = 0;
    std::vector<int> ownIn = {}, ownOut = {};  // lanes of bicycles and trams that lead onto the ring, and off it
};

// The lanes into the ring, or out of it, that `lanesInto` and `lanesOutOf` leave out.
std::vector<int> ownLanes(const ORoad& road, const std::vector<LaneMove>& moves, bool leaving) {
    std::vector<int> lanes;
    for (const LaneMove& move : moves) {
        // A move names lanes by their index in the map's road; laneIds turns that into the
        // OpenDRIVE id.
        if ((leaving ? move.toRoad : move.fromRoad) != road.mapRoad) continue;
        const int lane = road.laneIds[leaving ? move.toLane : move.fromLane];
        const bool isCars = laneUse(road.lane(lane)->type) == LaneUse::Cars;
        // One lane can occur in several moves but is listed once, since each entry becomes a
        // connection of its own in joinApproach.
        if (!isCars && !std::ranges::count(lanes, lane)) lanes.push_back(lane);
    }
    return lanes;
}

struct Ring {
    double x, y, z;
    double radius;  // of the reference line, along the island
    double width;   // of all lanes
    int lanes;
    bool lht;

    // The sign that mirrors angles, headings and curvature, so that a growing angle goes with the
    // traffic on either side of the road.
    double hand() const { return lht ? -1 : 1; }

    Pose at(double angle) const {
        // The heading is a quarter turn ahead of the radius, along the tangent. At angle 0 traffic
        // that keeps right heads towards growing y, and traffic that keeps left towards falling y.
        const double a = hand() * angle;
        return {x + radius * std::cos(a), y + radius * std::sin(a), z, a + hand() * kWholeRing / 4};
    }
};

Ring ringOf(const Run& run, const Node& node, const std::vector<EndRef>& ends) {
    const NodeGeo& geo = run.cache.nodes.at(node.id);
    const double inner = double(geo.islandRadius) + kRingApron, width = geo.ringRadius - inner;

    const auto keepsLeft = [&](const EndRef& end) { return run.road(end).lht; };
    // The majority of the approaches decides, and a tie keeps right: 2 of 4 gives 4 > 4, which is
    // false, while 3 of 4 gives 6 > 4.
    const bool lht = 2 * std::count_if(ends.begin(), ends.end(), keepsLeft) > std::ptrdiff_t(ends.size());
    // The map has its height in y and its ground plane in x and z; OpenDRIVE has z upwards, so the
    // map's z becomes a negated y.
    return {node.pos.x, -double(node.pos.z), node.pos.y, inner, width, geo.ringLanes, lht};
}

std::vector<Approach> approachesOf(const Run& run, const Node& node, const Ring& ring, const std::vector<EndRef>& ends) {
    const std::vector<LaneMove> moves = ownLaneMoves(run.map, run.cache, node, roadEnds(run.map, run.cache, node.id));
    const double middle = ring.radius + ring.width / 2;
    std::vector<Approach> approaches;
    for (const EndRef& end : ends) {
        const ORoad& road = run.road(end);
        const double s = end.atStart ? 0 : road.length;
        // The lanes lie around the offset line, not the reference line, so the pose moves by the
        // lane offset at this end before its angle is taken.
        const Pose pose = shifted(end.atStart ? road.startPose : road.endPose, valueAt(road.laneOffsets, s));
        double width = 0;
        for (const std::vector<OLane>* side : {&road.left, &road.right})
            for (const OLane& lane : *side) width += valueAt(lane.widths, s);
        const double angle = ring.hand() * std::atan2(pose.y - ring.y, pose.x - ring.x);
        // Dividing by the radius in the middle of the ring's lanes turns metres into radians. With
        // a radius of 12 and a width of 6, middle is 15, and 6 m become 0.4.
        const auto room = [&](bool traffic) { return roomOnRing(width, traffic, ring.width, ring.lanes) / middle; };
        Approach approach{end, angle, 0, 0, road.mapRoad, ownLanes(road, moves, false), ownLanes(road, moves, true)};
        // Traffic leaves the ring before it reaches the approach and joins it after, so lanes off
        // the ring count for one side and lanes onto it for the other. Bicycle and tram lanes
        // count as well.
        approach.before = room(!lanesOutOf(road, end.atStart).empty() || !approach.ownOut.empty());
        approach.after = room(!lanesInto(road, end.atStart).empty() || !approach.ownIn.empty());
        approaches.push_back(std::move(approach));
    }
    // From here on the next entry is the next approach in the direction of traffic, which
    // ringBetween and writeRoundabout rely on. The road id settles equal angles, so the order does
    // not depend on the input.
    std::sort(approaches.begin(), approaches.end(),
              [](const Approach& a, const Approach& b) { return std::tie(a.angle, a.mapRoad) < std::tie(b.angle, b.mapRoad); });
    shareRing(approaches);
    return approaches;
}

// A stretch of the ring. Its outermost lane has a line only where no approach joins.
ORoad ringRoad(Run& run, int junction, const char* name, const Ring& ring, double from, double to) {
    ORoad road = innerRoad(run, junction, name, ring.lht);
    road.startPose = ring.at(from);
    road.endPose = ring.at(to);
    // Needs to > from. Angles may pass a whole turn, as at() takes their sine and cosine: from 5.5
    // to 7.0 at a radius of 12 gives 18 m.
    road.length = (to - from) * ring.radius;
    Geom arc{road.startPose.x, road.startPose.y, road.startPose.hdg, road.length};
    arc.arc = true;
    arc.curvature = ring.hand() / ring.radius;
    road.geoms = {arc};
    road.elevation = {{0, ring.z}};

    // A junction of -1 marks a stretch between approaches; any other number is the way through a
    // junction, which has no paint.
    const bool inside = junction >= 0;
    road.centerMarks = {{0, inside ? Marking::None : Marking::SolidWhite}};
    for (int k = 1; k <= ring.lanes; ++k) {
        OLane& lane = (ring.lht ? road.left : road.right).emplace_back();
        // The reference line follows the island, so all lanes lie on its outer side: right of it,
        // with negative ids, where traffic keeps right. Lane 1 or -1 is next to the island.
        lane.id = ring.lht ? k : -k;
        lane.widths = {{0, ring.width / ring.lanes}};
        lane.marks = {{0, inside ? Marking::None : k == ring.lanes ? Marking::SolidWhite : Marking::DashedWhite}};
        // The way through has the same lanes as the stretches at both its ends. Those stretches
        // get no lane links, since they end at junctions, where the connections pair the lanes.
        if (inside) lane.pred = lane.succ = lane.id;
    }
    return road;
}

// Connects lanes in the order in which they lie outwards. What one side has more of joins the other's last lane. Every lane of
// the approach also has a way by the one lane of the ring that all drive in here.
std::vector<LanePair> lanePairs(const std::vector<int>& fromLanes, const std::vector<int>& toLanes, int driven, bool ontoRing) {
    std::vector<LanePair> pairs;
    const auto add = [&](int from, int to) {
        const auto isSame = [&](const LanePair& pair) { return pair.from == from && pair.to == to; };
        if (std::ranges::none_of(pairs, isSame)) pairs.push_back({from, to});
    };
    // Three lanes -1, -2, -3 onto a ring of -1, -2 give -1 to -1, -2 to -2 and -3 to -2. Neither
    // list may be empty while the other is not, as size() - 1 would wrap; joinApproach checks the
    // approach's lanes first.
    for (size_t i = 0; i < std::max(fromLanes.size(), toLanes.size()); ++i)
        add(fromLanes[std::min(i, fromLanes.size() - 1)], toLanes[std::min(i, toLanes.size() - 1)]);
    // With -2 as the driven lane, the example above gains -1 to -2; the other two pairs exist
    // already and add skips them.
    for (const int lane : ontoRing ? fromLanes : toLanes) add(ontoRing ? lane : driven, ontoRing ? driven : lane);
    return pairs;
}

void connectLanes(Run& run, JunctionText& text, const Port& from, const Port& to, const std::vector<LanePair>& pairs,
                  std::vector<ORoad>& connecting) {
    const auto isNextOutwards = [&](const LaneSpan& lane, const LaneSpan& next) {
        constexpr double kTouching = 0.02;  // m
        // Outwards is to the right where traffic keeps right, so there the right edge of one lane
        // must meet the left edge of the next, within 2 cm.
        return std::abs(from.road.lht ? lane.left - next.right : lane.right - next.left) < kTouching;
    };
    std::vector<std::vector<LanePair>> bands;  // lanes side by side share a road
    for (const LanePair& pair : pairs) {
        // A pair joins the band if its lanes touch those of the previous pair at both ends. In -2
        // to -2 and -3 to -2 the target is the same lane, which is not its own neighbour, so the
        // second starts a new band.
        if (bands.empty() || !isNextOutwards(from.span(bands.back().back().from), from.span(pair.from)) ||
            !isNextOutwards(to.span(bands.back().back().to), to.span(pair.to)))
            bands.emplace_back();
        bands.back().push_back(pair);
    }
    for (const std::vector<LanePair>& band : bands)
        for (ORoad& road : connectingRoads(run, text.id, from, to, band)) {
            std::vector<std::pair<int, int>> links;
            for (const std::vector<OLane>* side : {&road.left, &road.right})
                for (const OLane& lane : *side) links.push_back({lane.pred, lane.id});
            // Has to come before the move below, which empties the road.
            text.connect(from.road.id, road, "start", links);
            connecting.push_back(std::move(road));
        }
}

std::vector<int> laneIdsOf(const Ring& ring) {
    std::vector<int> ids;
    // From the island outwards, so the last id is the outermost lane.
    for (int k = 1; k <= ring.lanes; ++k) ids.push_back(ring.lht ? k : -k);
    return ids;
}

// The stretches of the ring between the approaches, each from its approach to the next.
std::vector<ORoad> ringBetween(Run& run, const Ring& ring, const std::vector<Approach>& approaches,
                               const std::vector<JunctionText>& entries) {
    std::vector<ORoad> between;
    for (size_t i = 0; i < approaches.size(); ++i) {
        const Approach& here = approaches[i];
        const size_t next = (i + 1) % approaches.size();
        // Counted on from this approach's angle, not taken from the next one's, because the last
        // stretch passes the whole turn and its end would otherwise be smaller than its start.
        // With a single approach, next is the approach itself.
        const double end = here.angle + gapAfter(approaches, i) - approaches[next].before;
        ORoad& road = between.emplace_back(ringRoad(run, -1, "roundabout ring", ring, here.angle + here.after, end));
        road.pred = junctionLink(entries[i].id);
        road.succ = junctionLink(entries[next].id);
    }
    return between;
}

// The junction where an approach meets the ring: on along the ring, onto it and off it.
void joinApproach(Run& run, JunctionText& text, const Ring& ring, const Approach& here, const ORoad& before, const ORoad& after,
                  std::vector<ORoad>& connecting) {
    const std::vector<int> ringLanes = laneIdsOf(ring);
    // A reference into connecting: finish with it before connectLanes, which appends to the same
    // vector and may move its elements.
    ORoad& through = connecting.emplace_back(
        ringRoad(run, text.id, "roundabout ring (through)", ring, here.angle - here.before, here.angle + here.after));
    through.pred = roadLink(before, "end");
    through.succ = roadLink(after, "start");
    std::vector<std::pair<int, int>> links;
    for (const int lane : ringLanes) links.push_back({lane, lane});
    text.connect(before.id, through, "start", links);

    const ORoad& approach = run.road(here.end);
    const bool atStart = here.end.atStart;
    const std::vector<int> arriving = lanesInto(approach, atStart), leaving = lanesOutOf(approach, atStart);
    // The lane is counted from 1 at the island, the list from 0.
    const int driven = ringLanes[drivenRingLane(ring.lanes) - 1];
    // Who arrives goes to the start of the stretch after the junction; who leaves comes from the
    // end of the stretch before it.
    if (!arriving.empty())
        connectLanes(run, text, Port(approach, atStart, true), Port(after, true, false),
                     lanePairs(arriving, ringLanes, driven, true), connecting);
    if (!leaving.empty())
        connectLanes(run, text, Port(before, false, true), Port(approach, atStart, false),
                     lanePairs(ringLanes, leaving, driven, false), connecting);
    // Bicycle and tram lanes use the outermost lane of the ring, one call each, so they do not
    // share a band with the car lanes.
    for (const int lane : here.ownIn)
        connectLanes(run, text, Port(approach, atStart, true), Port(after, true, false), {{lane, ringLanes.back()}}, connecting);
    for (const int lane : here.ownOut)
        connectLanes(run, text, Port(before, false, true), Port(approach, atStart, false), {{ringLanes.back(), lane}},
                     connecting);
    // From now on the approach ends at this junction. It gets signs only if car lanes lead onto
    // the ring.
    linkAt(run, here.end) = junctionLink(text.id);
    if (!arriving.empty()) addRoundaboutSigns(run, here.end);
}

}  // namespace

void writeRoundabout(Run& run, const Node& node, const std::vector<EndRef>& ends) {
    const Ring ring = ringOf(run, node, ends);
    const std::vector<Approach> approaches = approachesOf(run, node, ring, ends);
    const size_t count = approaches.size();
    const std::string name = kRoundaboutName + std::to_string(node.id);
    // All junctions are created before any road of the ring, because each stretch links to the ids
    // of two of them. The first keeps the plain name, the next is "entry 1".
    std::vector<JunctionText> entries;
    for (size_t i = 0; i < count; ++i) entries.emplace_back(run, i ? name + " entry " + std::to_string(i) : name);

    std::vector<ORoad> between = ringBetween(run, ring, approaches, entries), connecting;
    Xml group(1);
    group.begin("junctionGroup", "id", run.junctionGroups.size(), "name", name, "type", "roundabout");
    for (size_t i = 0; i < count; ++i) {
        group.leaf("junctionReference", "junction", entries[i].id);
        // The stretch before approach i has the index i - 1, and for the first approach the last
        // one: with three approaches, 0 gives 2.
        joinApproach(run, entries[i], ring, approaches[i], between[(i + count - 1) % count], between[i], connecting);
        entries[i].xml.end();
        run.junctions.push_back(std::move(entries[i].xml.text));
    }
    group.end();
    run.junctionGroups.push_back(std::move(group.text));
    run.stats.roads += int(count);
    run.stats.connectingRoads += int(connecting.size());
    // Moved out after the loop, since each stretch is read by the junctions at both its ends.
    std::move(between.begin(), between.end(), std::back_inserter(run.roads));
    std::move(connecting.begin(), connecting.end(), std::back_inserter(run.roads));
}

}  // namespace odr
