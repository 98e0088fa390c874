#include "formats/openstreetmap/osm_heights.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <queue>
#include <utility>

namespace {

constexpr float kSame = 0.001f;       // m
constexpr float kLevelGrade = 0.03f;  // gentler slopes are level on purpose

}  // namespace

int OsmHeights::addPoint() {
    heights_.push_back(0);
    slopesAt_.emplace_back();
    stepsAt_.emplace_back();
    return static_cast<int>(heights_.size()) - 1;
}

void OsmHeights::addSlope(int a, int b, float length, float steepest) {
    for (const int end : {a, b}) slopesAt_[end].push_back(static_cast<int>(slopes_.size()));
    slopes_.push_back({a, b, length, steepest});
    fromSteepened_.clear();
}

void OsmHeights::addStep(int below, int above, float gap, bool sinks) {
    for (const int end : {below, above}) stepsAt_[end].push_back(static_cast<int>(steps_.size()));
    steps_.push_back({below, above, gap, sinks});
}

bool OsmHeights::push(int point, float height, bool up, std::vector<int>& open) {
    if (up ? heights_[point] >= height - kSame : heights_[point] <= height + kSame) return false;
    undo_.emplace_back(point, heights_[point]);
    heights_[point] = height;
    open.push_back(point);
    return true;
}

// Moves the neighbours of the open points up, or down, until every rule holds again, and says whether they do. There is no end to
// it when that moves `watched`, or when it goes on for longer than any row of points: then a ring of rules lifts itself. In a
// tangle where every rule moves all the roads, no more are tried after a while; towns take a few moves for each point.
bool OsmHeights::settle(std::vector<int> open, bool up, int watched) {
    constexpr size_t kMostMoves = 300;  // for each point
    std::vector<int> next;
    for (size_t round = 0; !open.empty(); ++round) {
        if (round > heights_.size() || (watched >= 0 && moves_ > kMostMoves * heights_.size())) return false;
        moves_ += open.size();
        next.clear();
        for (const int point : open) {
            const float height = heights_[point];
            const auto move = [&](int other, float to) { return push(other, to, up, next) && other == watched; };
            for (const int i : slopesAt_[point]) {
                const Slope& slope = slopes_[i];
                const float rise = slope.length * slope.steepest;
                if (move(slope.a == point ? slope.b : slope.a, up ? height - rise : height + rise)) return false;
            }
            for (const int i : stepsAt_[point]) {
                const Step& step = steps_[i];
                if (up && step.below == point && move(step.above, height + step.gap)) return false;
                if (!up && step.sinks && step.above == point && move(step.below, height - step.gap)) return false;
            }
        }
        std::swap(open, next);
    }
    return true;
}

void OsmHeights::takeBack() {
    for (size_t i = undo_.size(); i-- > 0;) heights_[undo_[i].first] = undo_[i].second;
}

bool OsmHeights::addLevel(int a, int b, float tolerance) {
    if (a == b) return true;
    addSlope(a, b, tolerance, 1);
    undo_.clear();
    const int higher = heights_[a] > heights_[b] ? a : b;
    if (settle({higher}, true, higher)) return true;
    takeBack();
    for (const int end : {a, b}) slopesAt_[end].pop_back();
    slopes_.pop_back();
    return false;
}

bool OsmHeights::addCrossing(const std::vector<int>& below, const std::vector<int>& above, float gap, float tunnelDepth) {
    const int middle = addPoint();
    const size_t firstStep = steps_.size();
    for (const int point : below) addStep(point, middle, 0, tunnelDepth > 0);
    for (const int point : above) addStep(middle, point, gap, tunnelDepth > 0);
    for (const int point : below) heights_[middle] = std::max(heights_[middle], heights_[point]);

    undo_.clear();
    if (settle({middle}, true, middle)) {
        crossings_.push_back({middle, below, tunnelDepth, firstStep, steps_.size()});
        return true;
    }
    takeBack();
    while (steps_.size() > firstStep) {
        for (const int end : {steps_.back().below, steps_.back().above}) stepsAt_[end].pop_back();
        steps_.pop_back();
    }
    heights_.pop_back();
    slopesAt_.pop_back();
    stepsAt_.pop_back();
    return false;
}

// A tangle of roads asks for this at thousands of points beside each other: what lies nearer to an earlier one is steep already.
void OsmHeights::steepen(int point) {
    constexpr float kSteepest = 0.085f, kReach = 150;  // m
    using Far = std::pair<float, int>;
    std::priority_queue<Far, std::vector<Far>, std::greater<Far>> open;
    fromSteepened_.resize(heights_.size(), INFINITY);
    const auto reach = [&](int there, float distance) {
        if (distance > kReach || distance >= fromSteepened_[there]) return;
        fromSteepened_[there] = distance;
        open.push({distance, there});
    };
    reach(point, 0);
    while (!open.empty()) {
        const auto [distance, here] = open.top();
        open.pop();
        if (distance > fromSteepened_[here]) continue;
        for (const int i : slopesAt_[here]) {
            Slope& slope = slopes_[i];
            if (slope.steepest > kLevelGrade) slope.steepest = std::max(slope.steepest, kSteepest);
            reach(slope.a == here ? slope.b : slope.a, distance + slope.length);
        }
    }
}

void OsmHeights::solve() {
    do settleAll();
    while (raiseShallow());
    roundOff();
}

// Under a road that is high above the ground anyway, the lower one would only dip a little. It stays up, and no tunnel is needed.
bool OsmHeights::raiseShallow() {
    bool found = false;
    for (Crossing& crossing : crossings_) {
        const auto shallow = [&](int point) { return heights_[point] > -crossing.tunnelDepth; };
        if (crossing.tunnelDepth == 0 || std::ranges::none_of(crossing.below, shallow)) continue;
        crossing.tunnelDepth = 0;
        for (size_t i = crossing.firstStep; i < crossing.endStep; ++i) steps_[i].sinks = false;
        found = true;
    }
    return found;
}

// First everything that sinks goes as deep as it must, then the rest rises as high as it must.
void OsmHeights::settleAll() {
    std::fill(heights_.begin(), heights_.end(), 0.f);
    std::vector<int> open, middles;
    for (const Step& step : steps_)
        if (step.sinks && step.gap > 0) open.push_back(step.above);
    settle(std::move(open), false, -1);
    levelTunnels();

    for (const Crossing& crossing : crossings_) {
        float& middle = heights_[crossing.middle];
        for (const int point : crossing.below)
            middle = &point == crossing.below.data() ? heights_[point] : std::max(middle, heights_[point]);
        middles.push_back(crossing.middle);
    }
    settle(std::move(middles), true, -1);
    levelDecks();
}

// The heights of points in a row if it did not turn back between two high places, or low ones for a `side` of -1.
std::vector<float> OsmHeights::held(const std::vector<int>& row, float side) const {
    std::vector<float> heights(row.size());
    float before = 0, after = 0;
    for (size_t i = 0; i < row.size(); ++i) heights[i] = before = std::max(before, side * heights_[row[i]]);
    for (size_t i = row.size(); i-- > 0;) {
        after = std::max(after, side * heights_[row[i]]);
        heights[i] = side * std::min(heights[i], after);
    }
    return heights;
}

void OsmHeights::levelTunnels() {
    constexpr float kNearlyCovered = 0.9f;  // of what it takes
    std::vector<int> open;
    for (const auto& [tunnel, cover] : tunnels_) {
        const std::vector<float> level = held(tunnel, -1);
        for (size_t i = 0; i < tunnel.size(); ++i)
            push(tunnel[i], level[i] < -kNearlyCovered * cover ? std::min(level[i], -cover) : level[i], false, open);
    }
    settle(std::move(open), false, -1);
}

void OsmHeights::levelDecks() {
    std::vector<int> open;
    for (const std::vector<int>& deck : decks_) {
        const std::vector<float> level = held(deck, 1);
        for (size_t i = 0; i < deck.size(); ++i) push(deck[i], level[i], true, open);
    }
    settle(std::move(open), true, -1);
}

// Grades change gently: half-way to the straight line between a point's neighbours.
void OsmHeights::roundOff() {
    std::vector<float> round = heights_;
    for (size_t i = 0; i < heights_.size(); ++i) {
        if (slopesAt_[i].size() != 2) continue;
        const Slope &before = slopes_[slopesAt_[i][0]], &after = slopes_[slopesAt_[i][1]];
        if (std::min(before.steepest, after.steepest) <= kLevelGrade) continue;
        const float a = heights_[before.a + before.b - i], b = heights_[after.a + after.b - i];
        const float straight = a + (b - a) * before.length / (before.length + after.length);
        round[i] = (heights_[i] + straight) / 2;
    }
    heights_ = std::move(round);
}
