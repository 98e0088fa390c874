// The reference line of a map road: cubics fitted to its curve.

#include <algorithm>
#include <cmath>
#include <numbers>

#include "formats/opendrive/odr_cubics.h"
#include "formats/opendrive/odr_writer.h"
#include "model/plane.h"

namespace odr {
namespace {

constexpr double kPi = std::numbers::pi;
constexpr double kLongestPiece = 40;     // m
constexpr double kShortestPiece = 0.02;  // m, not split any further
constexpr double kTolerance = 0.02;      // m
constexpr double kFarthest = 0.015;      // m, of the smooth line from the curve
constexpr double kOnTheChord = 0.001;    // m; samples this near to a straight line are no corners of the curve

double turnFrom(double from, double to) { return std::remainder(to - from, 2 * kPi); }

// The smooth line behind a map curve. The curve itself runs in straight chords between points of that line, which bulges up to
// 3 cm beyond them; this one keeps to the middle between both, and so stays near the curve without following its corners.
class SmoothLine {
public:
    explicit SmoothLine(const Curve& curve);

    double planAt(double station) const;
    double stationAt(double plan) const;
    double planOf(size_t sample) const { return plan_[sample]; }
    size_t sampleAfter(double plan) const { return std::upper_bound(plan_.begin(), plan_.end(), plan) - plan_.begin(); }
    Pose at(double station) const;  // position and heading in plan; heights are the curve's

private:
    struct Corner {
        double s, x, y, hdg;
        double inset = 0;  // m to the left
    };
    // The way from one corner to the next, and how far the smooth line starts and ends turned away from it.
    struct Chord {
        double length, hdg, turnA, turnB;
    };

    Chord chord(size_t i) const;
    void findCorners();

    const Curve& curve_;
    std::vector<double> plan_;  // m from the start in plan, at each sample of the curve
    std::vector<Corner> corners_;
};

// How far left of its chord a smooth line runs, at a fraction of the way; `slope` per metre.
double bulge(double length, double turnA, double turnB, double u, double* slope = nullptr) {
    const double a = std::tan(turnA), b = std::tan(turnB), v = 1 - u;
    if (slope) *slope = a * v * (1 - 3 * u) + b * u * (3 * u - 2);
    return length * (a * u * v * v - b * u * u * v);
}

SmoothLine::SmoothLine(const Curve& curve) : curve_(curve) {
    plan_.reserve(curve.samples.size());
    for (const CurveSample& sample : curve.samples) {
        const CurveSample& before = plan_.empty() ? sample : (&sample)[-1];
        const double step = std::hypot(double(sample.pos.x) - before.pos.x, double(sample.pos.z) - before.pos.z);
        plan_.push_back(plan_.empty() ? 0 : plan_.back() + step);
    }
    findCorners();

    std::vector<double> heights;
    for (size_t i = 0; i + 1 < corners_.size(); ++i) {
        const Chord way = chord(i);
        heights.push_back(bulge(way.length, way.turnA, way.turnB, 0.5));
    }
    // Both ends stay in place, so that roads meet.
    for (size_t i = 1; i + 1 < corners_.size(); ++i) corners_[i].inset = -(heights[i - 1] + heights[i]) / 4;
}

void SmoothLine::findCorners() {
    constexpr size_t kLongestRun = 32;  // samples without a corner
    const std::vector<CurveSample>& samples = curve_.samples;
    size_t last = 0;
    // Whether the samples between the last corner and sample `to` lie on the chord and turn evenly.
    const auto evenTo = [&](size_t to) {
        constexpr double kSameHeading = 0.001;  // rad
        const glm::dvec3 from = samples[last].pos, way = glm::dvec3(samples[to].pos) - from;
        const double limit = kOnTheChord * std::hypot(way.x, way.z), length = samples[to].s - samples[last].s;
        const double hdg = headingFromEast(samples[last].dir), turn = turnFrom(hdg, headingFromEast(samples[to].dir));
        for (size_t i = last + 1; i < to; ++i) {
            const glm::dvec3 p = glm::dvec3(samples[i].pos) - from;
            const double share = (samples[i].s - samples[last].s) / length;
            if (std::abs(way.x * p.z - way.z * p.x) > limit) return false;
            if (std::abs(turnFrom(hdg + share * turn, headingFromEast(samples[i].dir))) > kSameHeading) return false;
        }
        return to - last <= kLongestRun;
    };
    for (size_t i = 0; i < samples.size(); ++i) {
        if (i > 0 && i + 1 < samples.size() && evenTo(i + 1)) continue;
        corners_.push_back({samples[i].s, samples[i].pos.x, -double(samples[i].pos.z), headingFromEast(samples[i].dir)});
        last = i;
    }
}

SmoothLine::Chord SmoothLine::chord(size_t i) const {
    const Corner &a = corners_[i], &b = corners_[i + 1];
    const double hdg = std::atan2(b.y - a.y, b.x - a.x);
    return {std::hypot(b.x - a.x, b.y - a.y), hdg, turnFrom(hdg, a.hdg), turnFrom(hdg, b.hdg)};
}

// Carries a position in one ascending list over to another.
template <class From, class To>
double carry(size_t count, double value, const From& from, const To& to) {
    if (count < 2) return value;
    size_t low = 0, high = count - 1;
    while (high - low > 1) {
        const size_t middle = (low + high) / 2;
        (from(middle) <= value ? low : high) = middle;
    }
    const double step = from(high) - from(low);
    return step > 0 ? to(low) + (to(high) - to(low)) * (value - from(low)) / step : to(low);
}

double SmoothLine::planAt(double station) const {
    return carry(
        plan_.size(), station, [&](size_t i) { return double(curve_.samples[i].s); }, [&](size_t i) { return plan_[i]; });
}

double SmoothLine::stationAt(double plan) const {
    return carry(
        plan_.size(), plan, [&](size_t i) { return plan_[i]; }, [&](size_t i) { return double(curve_.samples[i].s); });
}

Pose SmoothLine::at(double station) const {
    const CurveSample frame = curve_.at(float(station));
    const double level = std::hypot(frame.dir.x, frame.dir.z), climb = level > 1e-6 ? frame.dir.y / level : 0;
    Pose pose{frame.pos.x, -double(frame.pos.z), frame.pos.y, headingFromEast(frame.dir), climb, -double(frame.roll)};
    if (corners_.size() < 2) return pose;

    auto next = std::upper_bound(corners_.begin() + 1, corners_.end() - 1, station,
                                 [](double s, const Corner& corner) { return s < corner.s; });
    const Corner &a = next[-1], &b = *next;
    const Chord way = chord(next - 1 - corners_.begin());
    constexpr double kSharpest = 1;  // rad; beyond it the samples hardly describe a smooth line
    if (way.length < 1e-6 || std::max(std::abs(way.turnA), std::abs(way.turnB)) > kSharpest) return pose;
    const double u = std::clamp(std::hypot(pose.x - a.x, pose.y - a.y) / way.length, 0.0, 1.0);
    double slope;
    double left = bulge(way.length, way.turnA, way.turnB, u, &slope) + a.inset + (b.inset - a.inset) * u;
    const double bend = std::tanh(left / kFarthest);
    left = kFarthest * bend;
    slope *= 1 - bend * bend;
    pose.x -= std::sin(way.hdg) * left;
    pose.y += std::cos(way.hdg) * left;
    pose.hdg = way.hdg + std::atan(slope);
    return pose;
}

// Cuts a stretch of the line into pieces that each follow it closely.
struct Fitter {
    const Curve& curve;
    const SmoothLine& line;
    ORoad& road;
    double deviation = 0;

    // From one plan distance to another, with the poses there.
    void fit(double from, const Pose& a, double to, const Pose& b) {
        Geom geom = hermite(a, b, to - from);
        const double off = strayOf(geom, from, a, to, b);
        if (to - from > kShortestPiece && off > kTolerance) {
            const double middle = (from + to) / 2;
            const Pose pose = line.at(line.stationAt(middle));
            fit(from, a, middle, pose);
            fit(middle, pose, to, b);
            return;
        }
        deviation = std::max(deviation, off);
        geom.length = lengthOf(geom);
        for (size_t i = line.sampleAfter(from); i < curve.samples.size() && line.planOf(i) < to; ++i)
            knot(curve.samples[i].s, road.length + geom.length * (line.planOf(i) - from) / (to - from));
        road.elevation.push_back(blendPoly(road.length, geom.length, {a.z, a.slope, b.z, b.slope}));
        road.length += geom.length;
        road.geoms.push_back(geom);
        knot(line.stationAt(to), road.length);
    }

    void knot(double station, double s) { road.plan.knots.push_back({station, s}); }

    // The curve is farthest off at its corners and between them.
    double strayOf(const Geom& geom, double from, const Pose& a, double to, const Pose& b) const {
        const Poly height = blendPoly(0, to - from, {a.z, a.slope, b.z, b.slope});
        double farthest = 0;
        const auto measure = [&](double plan, const glm::vec3& wanted) {
            const glm::dvec2 point = pointAt(geom, (plan - from) / (to - from));
            const double z = valueAt(height, plan - from);
            farthest = std::max({farthest, std::hypot(point.x - wanted.x, point.y + wanted.z), std::abs(z - wanted.y)});
        };
        constexpr int kSteps = 16;
        for (int i = 1; i < kSteps; ++i) {
            const double plan = from + (to - from) * i / kSteps;
            measure(plan, curve.at(float(line.stationAt(plan))).pos);
        }
        for (size_t i = line.sampleAfter(from); i < curve.samples.size() && line.planOf(i) < to; ++i)
            measure(line.planOf(i), curve.samples[i].pos);
        return farthest;
    }
};

// Leaves out what lies between the others anyway.
void thinOut(std::vector<StationMap::Knot>& knots) {
    constexpr double kSame = 0.001;  // m
    std::vector<StationMap::Knot> kept{knots.front()};
    double least = -INFINITY, most = INFINITY;  // slopes from the last one kept that pass all since
    for (size_t i = 1; i < knots.size(); ++i) {
        const auto slopeTo = [&](double off) {
            return (knots[i].s + off - kept.back().s) / std::max(knots[i].station - kept.back().station, 1e-9);
        };
        if (slopeTo(0) < least || slopeTo(0) > most) {
            kept.push_back(knots[i - 1]);
            least = -INFINITY;
            most = INFINITY;
        }
        least = std::max(least, slopeTo(-kSame));
        most = std::min(most, slopeTo(kSame));
    }
    kept.push_back(knots.back());
    knots = std::move(kept);
}

void addBanking(const Curve& curve, ORoad& road) {
    const auto banked = [](const CurveSample& sample) { return sample.roll != 0; };
    if (std::none_of(curve.samples.begin(), curve.samples.end(), banked)) return;

    std::vector<double> stations{road.mapStart};
    for (const CurveSample& sample : curve.samples)
        if (sample.s > road.mapStart + 0.001 && sample.s < road.mapEnd - 0.001) stations.push_back(sample.s);
    stations.push_back(road.mapEnd);

    for (size_t i = 0; i + 1 < stations.size(); ++i) {
        const double s0 = road.sOf(stations[i]), s1 = road.sOf(stations[i + 1]);
        const double roll0 = -curve.at(float(stations[i])).roll, roll1 = -curve.at(float(stations[i + 1])).roll;
        const double slope = s1 - s0 > 1e-6 ? (roll1 - roll0) / (s1 - s0) : 0;
        std::vector<Poly>& polys = road.superelevation;
        constexpr double kSame = 1e-9;
        const bool goesOn = !polys.empty() && std::abs(polys.back().b) < kSame && std::abs(roll1 - roll0) < kSame &&
                            std::abs(polys.back().a - roll0) < kSame;
        if (!goesOn) polys.push_back({s0, roll0, slope});
    }
}

}  // namespace

double fitReferenceLine(const Curve& curve, double turnStart, double turnEnd, ORoad& road) {
    const SmoothLine line(curve);
    const double from = line.planAt(road.mapStart), to = line.planAt(road.mapEnd);
    const int pieces = std::max(1, int(std::ceil((to - from) / kLongestPiece)));
    road.startPose = line.at(road.mapStart);
    road.endPose = line.at(road.mapEnd);
    road.startPose.hdg += turnStart;
    road.endPose.hdg += turnEnd;

    Fitter fitter{curve, line, road};
    fitter.knot(road.mapStart, 0);
    Pose a = road.startPose;
    for (int i = 0; i < pieces; ++i) {
        const double begin = from + i * (to - from) / pieces, end = from + (i + 1) * (to - from) / pieces;
        const Pose b = i + 1 < pieces ? line.at(line.stationAt(end)) : road.endPose;
        fitter.fit(begin, a, end, b);
        a = b;
    }
    road.plan.knots.back().station = road.mapEnd;
    thinOut(road.plan.knots);
    addBanking(curve, road);
    return fitter.deviation;
}

}  // namespace odr

double StationMap::sOf(double station) const {
    if (knots.empty()) return 0;
    return odr::carry(
        knots.size(), std::clamp(station, knots.front().station, knots.back().station),
        [&](size_t i) { return knots[i].station; }, [&](size_t i) { return knots[i].s; });
}

double StationMap::stationOf(double s) const {
    if (knots.empty()) return 0;
    return odr::carry(
        knots.size(), std::clamp(s, knots.front().s, knots.back().s), [&](size_t i) { return knots[i].s; },
        [&](size_t i) { return knots[i].station; });
}
