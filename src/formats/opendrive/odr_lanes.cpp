// The cross-section of a map road as OpenDRIVE lanes.

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

#include "formats/opendrive/odr_cubics.h"
#include "formats/opendrive/odr_writer.h"
#include "model/country.h"
#include "model/lane_type.h"
#include "topology/lane_users.h"

namespace odr {
namespace {

// Stops inside a road count only if they keep this distance from its ends, so no interval shrinks
// to a sliver.
constexpr double kSameStation = 0.001;  // m

// The boundary that becomes lane 0. Readers take the side of a lane for its direction, so as few lanes as possible may lie on
// the wrong side of it, and those of cars before all others; then the one nearest to the reference line is the best.
int centreBoundary(const Profile& profile, const std::vector<float>& edges, bool lht) {
    // A later boundary has to be nearer by more than this to win a tie, so rounding does not move
    // the centre.
    constexpr float kEven = 0.0001f;  // m
    const int rightwards = lht ? -1 : 1;
    int wrong = 0, best = 0, fewest = 0;  // more than with all lanes on the right
    for (size_t i = 0; i < profile.lanes.size(); ++i) {
        const Lane& crossed = profile.lanes[i];
        // Passing a lane puts it on the left. That adds to `wrong` if it is driven the way of the
        // right side and subtracts if it is driven the other way. With right-hand traffic, two car
        // lanes driven -1 and +1 and a laneCount of 2, `wrong` goes 0, -2, 0, so boundary 1 wins.
        wrong += rightwards * drivenWay(crossed) * (trafficLane(crossed) ? laneCount(profile) : 1);
        const bool nearer = std::abs(edges[i + 1]) < std::abs(edges[best]) - kEven;
        if (wrong < fewest || (wrong == fewest && nearer)) {
            best = int(i) + 1;
            fewest = wrong;
        }
    }
    return best;
}

// The cubic over [s, s + length] through four evenly spaced values.
Poly cubicThrough(double s, double length, const std::array<double, 4>& f) {
    // Too short to divide by; the first value holds throughout.
    if (length < 1e-6) return {s, f[0]};
    // Newton's interpolation from forward differences, in steps of a third of the length; 3, 9 and
    // 27 turn steps into metres. The values 0, 1, 4, 9 over 3 m give d1 = 1, d2 = 2, d3 = 0, so b
    // = 0, c = 1, d = 0: ds squared.
    const double d1 = f[1] - f[0], d2 = f[2] - 2 * f[1] + f[0], d3 = f[3] - 3 * f[2] + 3 * f[1] - f[0];
    return {s, f[0], 3 * (d1 - d2 / 2 + d3 / 3) / length, 9 * (d2 - d3) / (2 * length * length),
            27 * d3 / (6 * length * length * length)};
}

// Builds the lanes of one road.
struct LaneMaker {
    const Profile& profile;
    ORoad& road;
    std::vector<double> stations;                         // between which every boundary is a cubic
    std::vector<std::array<std::vector<float>, 4>> cuts;  // all boundaries at four places of each interval

    // Has to run before the other methods, which read `stations` and `cuts`. A profile that is not
    // shaped gets a single interval.
    void sample() {
        stations = {road.mapStart, road.mapEnd};
        if (profile.shaped()) {
            stations.pop_back();
            for (const float s : profile.shapeStations())
                if (s > road.mapStart + kSameStation && s < road.mapEnd - kSameStation) stations.push_back(s);
            stations.push_back(road.mapEnd);
        }
        cuts.resize(stations.size() - 1);
        for (size_t i = 0; i < cuts.size(); ++i)
            for (int k = 0; k < 4; ++k) edgesAt(profile, float(stationAt(i, k / 3.0)), cuts[i][k]);
    }

    // A share of the way through an interval, in plan.
    double stationAt(size_t interval, double share) const {
        // cubicThrough wants its values evenly spaced along the road's `s`, so the share is taken
        // there and turned back into a map station. The clamp keeps rounding from reaching into
        // the next interval.
        const double from = road.sOf(stations[interval]), to = road.sOf(stations[interval + 1]);
        return std::clamp(road.plan.stationOf(from + (to - from) * share), stations[interval], stations[interval + 1]);
    }

    // What `value` makes of the boundaries, along the road.
    template <class Value>
    std::vector<Poly> along(const Value& value) const {
        std::vector<Poly> polys;
        for (size_t i = 0; i < cuts.size(); ++i) {
            const double s = road.sOf(stations[i]);
            std::array<double, 4> values;
            std::transform(cuts[i].begin(), cuts[i].end(), values.begin(), value);
            polys.push_back(cubicThrough(s, road.sOf(stations[i + 1]) - s, values));
        }
        return polys;
    }

    // Adds the places where the boundary's line begins or ends because lanes open or close.
    void addLineEnds(int boundary, std::vector<float>& changes) const {
        // The line is probed at thirds of each interval, and a stretch over which it appears or
        // vanishes is halved down to this. An interval of 30 m has stretches of 10 m, halved eight
        // times.
        constexpr float kExact = 0.05f;  // m
        float before = float(road.mapStart);
        for (size_t i = 0; i < cuts.size(); ++i)
            for (int k = 1; k <= 3; ++k) {
                const float next = float(stations[i] + (stations[i + 1] - stations[i]) * k / 3);
                float from = std::exchange(before, next), to = next;
                const bool drawn = profile.hasLine(boundary, from);
                if (profile.hasLine(boundary, to) == drawn) continue;
                while (to - from > kExact) {
                    const float middle = (from + to) / 2;
                    (profile.hasLine(boundary, middle) == drawn ? from : to) = middle;
                }
                // The far end, where the new state already holds, so that marksOf reads the new
                // marking there.
                changes.push_back(to);
            }
    }

    std::vector<std::pair<double, Marking>> marksOf(int boundary) const {
        std::vector<float> changes;
        if (profile.spanned())
            for (const MarkSpan& run : profile.markRuns(boundary, float(road.mapStart), float(road.mapEnd)))
                changes.push_back(run.from);
        if (profile.shaped()) addLineEnds(boundary, changes);
        std::sort(changes.begin(), changes.end());

        const auto markAt = [&](float s) { return profile.hasLine(boundary, s) ? profile.markAt(boundary, s) : Marking::None; };
        // The entry at 0 keeps `marks.back()` valid. A change that leaves the marking as it was,
        // or is listed twice, adds nothing.
        std::vector<std::pair<double, Marking>> marks{{0, markAt(float(road.mapStart))}};
        for (const float station : changes) {
            const double s = road.sOf(station);
            const Marking marking = markAt(station);
            if (s < road.length - kSameStation && marking != marks.back().second) marks.push_back({s, marking});
        }
        return marks;
    }

    OLane lane(int k, int id) {
        const Lane& from = profile.lanes[k];
        OLane lane;
        // `laneIds` must already have its full size here.
        lane.id = road.laneIds[k] = id;
        lane.type = from.type;
        lane.dir = from.dir;
        lane.height = from.height;
        lane.speed = from.speed;
        lane.widths = along([k](const std::vector<float>& edges) { return double(edges[k + 1]) - edges[k]; });
        // The outer boundary is the left edge of a lane left of the centre, and the right edge of
        // one right of it.
        lane.marks = marksOf(id > 0 ? k : k + 1);
        return lane;
    }
};

// Lanes of one direction at a road's end.
std::vector<int> lanesOf(const ORoad& road, int dir, bool atStart) {
    std::vector<int> ids;
    const auto take = [&](const OLane& lane) {
        if (motorLane(lane.type) && lane.dir == dir && laneOpen(float(valueAt(lane.widths, atStart ? 0 : road.length))))
            ids.push_back(lane.id);
    };
    std::for_each(road.left.rbegin(), road.left.rend(), take);
    std::for_each(road.right.begin(), road.right.end(), take);
    // Puts the lanes in order from the middle of the road outwards. With right-hand traffic and
    // lanes 2, 1, -1, -2, direction 1 gives -1, -2, while direction -1 collects 2, 1 and turns
    // them into 1, 2.
    if ((dir > 0) == road.lht) std::reverse(ids.begin(), ids.end());
    return ids;
}

}  // namespace

void buildLanes(const Profile& profile, const CountryProfile& country, ORoad& road) {
    LaneMaker maker{profile, road, {}, {}};
    maker.sample();
    road.lht = keepsLeft(profile, country);
    // Chosen from the edges at the road's start and kept for its whole length; the lane offset
    // then follows this boundary.
    const int centre = centreBoundary(profile, maker.cuts[0][0], road.lht), count = int(profile.lanes.size());
    road.laneOffsets = maker.along([centre](const std::vector<float>& edges) { return -double(edges[centre]); });
    road.centerMarks = maker.marksOf(centre);
    road.laneIds.assign(count, 0);
    // With four lanes and centre 2, lanes 1 and 0 become 1 and 2, then lanes 2 and 3 become -1 and
    // -2. Both sides are thus stored from the centre outwards, which ORoad::lane and laneSpan rely
    // on.
    for (int k = centre - 1; k >= 0; --k) road.left.push_back(maker.lane(k, centre - k));
    for (int k = centre; k < count; ++k) road.right.push_back(maker.lane(k, centre - k - 1));
    for (const Lane& lane : profile.lanes)
        if (motorLane(lane.type)) road.speed = std::max(road.speed, double(lane.speed));
}

std::vector<int> lanesInto(const ORoad& road, bool atStart) { return lanesOf(road, atStart ? -1 : 1, atStart); }
std::vector<int> lanesOutOf(const ORoad& road, bool atStart) { return lanesOf(road, atStart ? 1 : -1, atStart); }

const OLane* ORoad::lane(int id) const {
    const std::vector<OLane>& side = id > 0 ? left : right;
    // For id 0 this wraps round to the largest size_t, so the centre lane gives null.
    const size_t i = size_t(std::abs(id)) - 1;
    return i < side.size() ? &side[i] : nullptr;
}

LaneSpan laneSpan(const ORoad& road, int id, double s) {
    double inner, innerSlope;
    inner = valueAt(road.laneOffsets, s, &innerSlope);
    const double outwards = id > 0 ? 1 : -1;
    const std::vector<OLane>& side = id > 0 ? road.left : road.right;
    double outer = inner, outerSlope = innerSlope;
    // Walks outwards from the lane offset, each lane's inner edge being the outer edge of the one
    // before. With offset 0 and widths 3.5 and 3, id -2 ends with inner -3.5 and outer -6.5. Id 0
    // leaves both edges on the offset.
    for (int i = 0; i < std::abs(id) && i < int(side.size()); ++i) {
        inner = outer;
        innerSlope = outerSlope;
        double slope;
        outer += outwards * valueAt(side[i].widths, s, &slope);
        outerSlope += outwards * slope;
    }
    if (id > 0) return {outer, inner, outerSlope, innerSlope};
    return {inner, outer, innerSlope, outerSlope};
}

}  // namespace odr
