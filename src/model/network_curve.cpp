// Where every road surface lies: a road's points, its end tangents, level approaches to junctions, and banking.

#include <algorithm>
#include <cmath>
#include <glm/geometric.hpp>
#include <numeric>
#include <optional>

#include "model/junction_size.h"
#include "model/level_approach.h"
#include "model/network.h"
#include "model/plane.h"
#include "model/speed.h"

namespace {

constexpr float kStationGap = 0.05f;  // m, stations nearer than this are one
constexpr float kSplitLeadIn = 6;     // m, at most this far a branch follows the trunk's axis
constexpr float kCornerReach = 4;     // m that a junction reaches out beyond the sides of its widest road
constexpr float kBankBlend = 30;      // m, over which the banking changes at a road's end
// Curvature is averaged this far to both sides, whichever is more: a fast car is not to be tipped over.
constexpr float kBankWindow = 15;           // m
constexpr float kBankWindowTime = 1.5f;     // s
constexpr float kBendAcceleration = 2;      // m/s² to the side, with which people drive bends
constexpr float kBankStep = 2;              // m between the samples of a banked road
constexpr int kMaxBankStations = 200'000;   // damaged coordinates must not fill the memory
constexpr float kMaxFixedBank = 15;         // percent
constexpr float kTwiceGravity = 2 * 9.81f;  // m/s2; half of the sideways pull is left to the tyres

// A road's end node with every road that ends there, looked up once for all steps.
struct Meeting {
    uint32_t id = 0;
    const Node* node = nullptr;
    std::vector<const Road*> roads;

    // The last of them that is not the given one.
    const Road* other(const Road& road) const {
        const auto it = std::find_if(roads.rbegin(), roads.rend(), [&](const Road* r) { return r->id != road.id; });
        return it != roads.rend() ? *it : nullptr;
    }
};

Meeting meetingAt(const Network& map, uint32_t id) {
    Meeting meeting{id, map.node(id), {}};
    for (uint32_t road : map.roadsAt(id)) meeting.roads.push_back(map.road(road));
    return meeting;
}

glm::vec3 flat(const glm::vec3& v) { return {v.x, 0, v.z}; }

float halfWidth(const Road& road) { return road.profile.width() / 2; }

glm::vec3 pointNextTo(const Network& map, const Road& road, uint32_t node) {
    const std::vector<glm::vec3> points = map.roadPoints(road);
    return road.a == node ? points[1] : points[points.size() - 2];
}

glm::vec3 endPoint(const Network& map, uint32_t id, float shift) {
    const Node* node = map.node(id);
    if (!node) return glm::vec3(0);
    glm::vec3 dir, side;
    return shift != 0 && map.splitFrame(*node, dir, side) ? node->pos + side * shift : node->pos;
}

// From the trunk's point before a split to the split. The trunk ends there.
glm::vec3 alongTrunk(const Network& map, const Node& node, const Road& trunk) {
    const bool endsHere = trunk.b == node.id;
    if (!trunk.ctrl.empty()) return node.pos - (endsHere ? trunk.ctrl.back() : trunk.ctrl.front());
    const Node* far = map.node(endsHere ? trunk.a : trunk.b);
    return far ? node.pos - far->pos : glm::vec3(0);
}

// A point beyond the road's end that makes its tangent there the one of the road it continues.
std::optional<glm::vec3> phantomPoint(const Network& map, const Road& road, const Meeting& at) {
    if (at.node && at.node->split) {
        glm::vec3 dir, side;
        if (!map.splitFrame(*at.node, dir, side)) return {};
        const glm::vec3 base = at.node->pos + side * (at.id == road.a ? road.offA : road.offB);
        const glm::vec3 trunk = alongTrunk(map, *at.node, *map.road(at.node->trunk));
        const glm::vec3 ahead = 5.0f * trunk / glm::length(flat(trunk));
        return road.id == at.node->trunk ? base + ahead : base - ahead;
    }
    const Road* other = at.other(road);
    if (at.roads.size() != 2 || !other || other->a == other->b) return {};
    return pointNextTo(map, *other, at.id);
}

// A branch leaves a split along the trunk's axis: the point it passes first, seen from the split.
std::optional<glm::vec3> splitLeadIn(const Network& map, const Road& road, const Node* node, const glm::vec3& end,
                                     const glm::vec3& next) {
    glm::vec3 dir, side;
    if (!node || !node->split || node->trunk == road.id || !map.splitFrame(*node, dir, side)) return {};
    const float distance = glm::distance(end, next), length = std::min(0.3f * distance, kSplitLeadIn);
    if (length < 0.2f) return {};
    return end + dir * length + glm::vec3(0, length / distance * (next.y - end.y), 0);
}

// Stations in order without near doubles. The road's end always stays: its neighbour goes.
std::vector<float> tidyStations(std::vector<float> stations) {
    std::sort(stations.begin(), stations.end());
    std::vector<float> kept;
    for (float s : stations)
        if (kept.empty() || s - kept.back() >= kStationGap) kept.push_back(s);
    if (!kept.empty()) kept.back() = stations.back();
    return kept;
}

std::vector<float> sampleStations(const Curve& curve) {
    std::vector<float> stations;
    for (const CurveSample& sample : curve.samples) stations.push_back(sample.s);
    return stations;
}

std::vector<CurveSample> samplesAt(const Curve& curve, const std::vector<float>& stations) {
    std::vector<CurveSample> samples;
    for (float s : stations) samples.push_back(curve.at(std::clamp(s, 0.0f, curve.length)));
    return samples;
}

// How far from its node a junction reaches into its roads; 0 where roads only go on or end.
float extentOf(const Meeting& at) {
    if (!at.node || at.node->split) return 0;
    int count = 0;
    float widest = 0;
    for (const Road* road : at.roads) {
        if (road->a == road->b) continue;
        ++count;
        widest = std::max(widest, halfWidth(*road));
    }
    const bool roundabout = at.node->control == JunctionControl::Roundabout;
    if (count < 3 && !roundabout) return 0;
    return std::max(widest, roundabout ? at.node->roundaboutRadius : 0) + kCornerReach;
}

}  // namespace

float junctionExtent(const Network& map, uint32_t node) { return extentOf(meetingAt(map, node)); }

namespace {

// m of a road that belong to the junction at its one end: half of it at most, or what the other end leaves to a large ring.
float shareOf(const Meeting& at, const Meeting& far, float length) {
    const bool roundabout = at.node && at.node->control == JunctionControl::Roundabout;
    return std::min(extentOf(at), std::max(0.5f * length, roundabout ? length - extentOf(far) - kCornerReach : 0));
}

bool hasApproaches(const Curve& curve) {
    constexpr float kShortest = 4;  // m
    return curve.samples.size() >= 2 && curve.length >= kShortest;
}

LevelApproach approachTo(const Meeting& at, const Meeting& far, const Curve& curve, bool endB) {
    LevelApproach approach;
    const float extent = extentOf(at), length = curve.length;
    if (extent <= 0) return approach;

    const bool roundabout = at.node->control == JunctionControl::Roundabout;
    approach.ring = roundabout ? std::min(at.node->roundaboutRadius, shareOf(at, far, length)) : 0;
    approach.distance = shareOf(at, far, length);
    const float fullBlend = std::max(6.0f, 1.5f * approach.distance);
    // A ring gives nothing of its height: a short street climbs to it on all that the other end leaves.
    const float room = roundabout ? length - shareOf(far, at, length) : 0.45f * length;
    approach.blend = std::min(std::max(room - approach.distance, 2.0f), fullBlend);
    approach.height = at.node->pos.y;
    const float own = curve.at(endB ? length - approach.distance : approach.distance).pos.y;
    const float grade = (own - approach.height) / std::max(approach.distance, 0.001f);
    approach.grade = std::clamp(grade, -kApproachGrade, kApproachGrade);
    if (approach.blend < fullBlend && !roundabout) {
        // What the road loses inside the junction it must regain on the blend: the less room, the less level.
        const float share = 2.25f / (1.25f + 1.5f * approach.distance / approach.blend);
        approach.grade = grade + (approach.grade - grade) * std::min(share, 1.0f);
    }
    constexpr float kStep = 0.3f;  // m up from a ring that stop a car
    approach.level = std::abs(grade - approach.grade) > 0.001f || (roundabout && std::abs(own - approach.height) > kStep);
    return approach;
}

}  // namespace

float LevelApproach::heightAt(float x, float own) const {
    if (x >= reach()) return own;
    const float t = x <= distance ? 0 : (x - distance) / blend;
    const float w = t * t * (3 - 2 * t);
    return w * own + (1 - w) * (height + grade * std::max(0.f, x - ring));
}

LevelApproach levelApproachOf(const Network& map, const Road& road, const Curve& plain, bool endB) {
    if (!hasApproaches(plain)) return {};
    const Meeting a = meetingAt(map, road.a), b = meetingAt(map, road.b);
    return approachTo(endB ? b : a, endB ? a : b, plain, endB);
}

namespace {

// New heights change stations and grades. Headings stay: taken from near positions they would be rough far from the origin.
void restation(Curve& curve) {
    std::vector<CurveSample>& samples = curve.samples;
    double s = 0;
    for (size_t i = 0; i < samples.size(); ++i) {
        if (i > 0) s += glm::distance(samples[i].pos, samples[i - 1].pos);
        samples[i].s = float(s);
        const glm::vec3 step = samples[std::min(i + 1, samples.size() - 1)].pos - samples[i > 0 ? i - 1 : 0].pos;
        const float run = glm::length(flat(step)), heading = glm::length(flat(samples[i].dir));
        if (run < 0.000001f || heading < 0.00001f) continue;
        samples[i].dir = glm::normalize(flat(samples[i].dir) * (run / heading) + glm::vec3(0, step.y, 0));
    }
    curve.length = samples.back().s;
}

void flatten(Curve& curve, const Meeting& a, const Meeting& b) {
    if (!hasApproaches(curve)) return;
    const float length = curve.length;
    const LevelApproach atA = approachTo(a, b, curve, false), atB = approachTo(b, a, curve, true);
    if (!atA.level && !atB.level) return;

    std::vector<float> stations = sampleStations(curve);
    for (int i = 0; atA.level && i <= atA.reach(); ++i) stations.push_back(float(i));
    for (int i = 0; atB.level && i <= atB.reach(); ++i) stations.push_back(length - i);
    stations = tidyStations(std::move(stations));

    curve.samples = samplesAt(curve, stations);
    for (CurveSample& sample : curve.samples) {
        if (atA.level) sample.pos.y = atA.heightAt(sample.s, sample.pos.y);
        if (atB.level) sample.pos.y = atB.heightAt(length - sample.s, sample.pos.y);
    }
    restation(curve);
}

// The cross slope that carries half of the sideways pull in a bend, within the road's limit: its inside lies lower.
float bendSlope(const Road& road, float curvature) {
    const float speed = designSpeed(road) / kKmhPerMs, limit = std::max(road.bankMax, 0.0f) / 100;
    return -std::clamp(curvature * speed * speed / kTwiceGravity, -limit, limit);
}

float fixedSlope(const Road& road) { return std::clamp(road.bank, -kMaxFixedBank, kMaxFixedBank) / 100; }

// The mean of what the samples within so many metres have.
float meanAround(const std::vector<CurveSample>& samples, const std::vector<float>& values, int at, float reach) {
    const int last = int(samples.size()) - 1;
    int from = at, to = at;
    while (from > 0 && samples[at].s - samples[from - 1].s <= reach) --from;
    while (to < last && samples[to + 1].s - samples[at].s <= reach) ++to;
    return std::accumulate(values.begin() + from, values.begin() + to + 1, 0.f) / float(to - from + 1);
}

std::vector<float> bendSlopes(const Road& road, const std::vector<CurveSample>& samples) {
    const int last = int(samples.size()) - 1;
    std::vector<float> curvature(samples.size(), 0), turning(samples.size(), 0), slopes(samples.size());
    for (int i = 0; i <= last; ++i) {
        const CurveSample &from = samples[std::max(i, 1) - 1], &to = samples[std::min(i + 1, last)];
        if (to.s - from.s >= 0.001f) curvature[i] = turnAngle(inPlan(from.dir), inPlan(to.dir)) / (to.s - from.s);
        turning[i] = std::abs(curvature[i]);
    }
    const float widest = std::max(kBankWindow, kBankWindowTime * designSpeed(road) / kKmhPerMs);
    for (int i = 0; i <= last; ++i) {
        // Of a winding road so long a way would hold several bends, and tip the road out of this one. What turns to one side and
        // back again tells how fast people drive there. A kink in a motorway turns too little to count.
        const float toAndFro = meanAround(samples, turning, i, widest) - std::abs(meanAround(samples, curvature, i, widest));
        const float speed = std::sqrt(kBendAcceleration / std::max(toAndFro, 1e-6f));
        const float window = std::clamp(kBankWindowTime * speed, kBankWindow, widest);
        slopes[i] = bendSlope(road, meanAround(samples, curvature, i, window));
    }
    return slopes;
}

// The bend that two roads make at the node between them.
float bendAtNode(const glm::vec3& before, const glm::vec3& node, const glm::vec3& after) {
    const glm::vec2 in = inPlan(node - before), out = inPlan(after - node);
    const float inLength = glm::length(in), outLength = glm::length(out);
    if (inLength <= 0.001f || outLength <= 0.001f) return 0;
    return turnAngle(in, out) / ((inLength + outLength) / 2);
}

// The cross slope at a road's end: what both roads agree on where one continues the other, else level.
float slopeAtEnd(const Network& map, const Road& road, const Meeting& at, bool endB) {
    int ends = 0;
    for (const Road* r : at.roads) ends += (r->a == at.id) + (r->b == at.id);
    const Road* other = at.other(road);
    if (!at.node || at.node->split || ends != 2 || !other || other->bankMode != road.bankMode) return 0;

    if (road.bankMode == Road::Bank::Fixed) {
        const bool sameWay = endB ? other->a == at.id : other->b == at.id;
        const float theirs = sameWay ? other->bank : -other->bank;  // their slope as seen along this road
        return std::abs(theirs - road.bank) < 0.001f ? fixedSlope(road) : 0;
    }
    const bool alike = std::abs(designSpeed(*other) - designSpeed(road)) <= 0.0036f &&
                       std::abs(std::max(other->bankMax, 0.0f) - std::max(road.bankMax, 0.0f)) <= 0.0001f;
    if (!alike) return 0;
    const std::vector<glm::vec3> points = map.roadPoints(road);
    const glm::vec3 own = endB ? points[points.size() - 2] : points[1], beyond = pointNextTo(map, *other, at.id);
    return bendSlope(road, endB ? bendAtNode(own, at.node->pos, beyond) : bendAtNode(beyond, at.node->pos, own));
}

void bank(const Network& map, Curve& curve, const Road& road, const Meeting& a, const Meeting& b) {
    const float length = curve.length;
    if (road.bankMode == Road::Bank::Level || curve.samples.size() < 2 || length < 1) return;

    std::vector<float> stations = sampleStations(curve);
    for (int i = 0; i < kMaxBankStations && i * kBankStep < length; ++i) stations.push_back(i * kBankStep);
    std::vector<CurveSample> samples = samplesAt(curve, tidyStations(std::move(stations)));
    std::vector<float> slopes =
        road.bankMode == Road::Bank::Fixed ? std::vector<float>(samples.size(), fixedSlope(road)) : bendSlopes(road, samples);

    const float blend = std::min(0.4f * length, kBankBlend);
    for (const bool endB : {false, true}) {
        const float target = slopeAtEnd(map, road, endB ? b : a, endB);
        for (size_t i = 0; i < samples.size(); ++i) {
            const float t = (endB ? length - samples[i].s : samples[i].s) / blend;
            if (t < 1) slopes[i] = target + (slopes[i] - target) * t * t * (3 - 2 * t);
        }
    }
    for (float& slope : slopes) slope = std::atan(slope);
    curve.samples = std::move(samples);
    curve.setRoll(slopes);
}

}  // namespace

bool Network::splitFrame(const Node& node, glm::vec3& dir, glm::vec3& side) const {
    const Road* trunk = node.split ? road(node.trunk) : nullptr;
    if (!trunk || (trunk->a != node.id && trunk->b != node.id)) return false;

    const glm::vec3 axis = flat(alongTrunk(*this, node, *trunk));
    const float length = glm::length(axis);
    if (length < 0.0001f) return false;
    dir = axis / length;
    side = sideVector(dir, 0);
    return true;
}

std::vector<glm::vec3> Network::roadPoints(const Road& road) const {
    std::vector<glm::vec3> points;
    points.reserve(road.ctrl.size() + 2);
    points.push_back(endPoint(*this, road.a, road.offA));
    points.insert(points.end(), road.ctrl.begin(), road.ctrl.end());
    points.push_back(endPoint(*this, road.b, road.offB));
    return points;
}

Curve Network::roadCurve(const Road& road) const {
    const Meeting a = meetingAt(*this, road.a), b = meetingAt(*this, road.b);
    const std::optional<glm::vec3> before = phantomPoint(*this, road, a), after = phantomPoint(*this, road, b);

    std::vector<glm::vec3> points = roadPoints(road);
    if (const auto lead = splitLeadIn(*this, road, a.node, points[0], points[1])) points.insert(points.begin() + 1, *lead);
    if (const auto lead = splitLeadIn(*this, road, b.node, points.back(), points.end()[-2]))
        points.insert(points.end() - 1, *lead);

    Curve curve = buildCurve(points, before ? &*before : nullptr, after ? &*after : nullptr);
    flatten(curve, a, b);
    bank(*this, curve, road, a, b);
    return curve;
}

void Network::flattenApproaches(Curve& curve, const Road& road) const {
    flatten(curve, meetingAt(*this, road.a), meetingAt(*this, road.b));
}

void Network::bankCurve(Curve& curve, const Road& road) const {
    bank(*this, curve, road, meetingAt(*this, road.a), meetingAt(*this, road.b));
}
