// Paint where a road meets a junction: crosswalk, stop or give-way line, STOP text and turn arrows.

#include <algorithm>
#include <array>
#include <cmath>
#include <glm/common.hpp>
#include <optional>
#include <tuple>
#include <utility>
#include <vector>

#include "geometry/decal_mesh.h"
#include "geometry/paint_quad.h"
#include "geometry/road_mesh.h"
#include "model/decal_size.h"
#include "model/lane_type.h"

namespace {

constexpr float kCrosswalkDepth = 3;         // m along the road
constexpr float kLineDepth = 0.44f;          // m, of a stop or give-way line
constexpr float kArrowsNeedRoad = 30;        // m, shorter roads have no arrows
constexpr float kShortestPainted = 4;        // m, between two junctions; on less they are one to a driver
constexpr float kNarrowestCrosswalk = 0.5f;  // m

// What a control type paints for traffic that arrives.
struct ControlMarks {
    bool line, giveWay, stopText, arrows;
};
constexpr ControlMarks kControlMarks[] = {
    {true, false, false, true},    // Priority
    {true, false, false, true},    // Signals
    {true, false, true, false},    // AllWayStop
    {true, true, false, true},     // Yield
    {false, false, false, false},  // Uncontrolled
    {true, true, false, false},    // Roundabout
};
static_assert(std::size(kControlMarks) == kJunctionControlCount);

// The rule for what arrives at one end of the road; `None` where nothing does.
Node::Rule ruleAt(const RoadBuild& build, bool atA) {
    const auto node = build.cache.nodes.find(atA ? build.road.a : build.road.b);
    if (node == build.cache.nodes.end()) return Node::Rule::None;
    for (const ArrivingLane& each : node->second.arriving)
        if (each.road == build.road.id && each.end == (atA ? 0 : 1)) return each.rule;
    return Node::Rule::None;
}

RoadEndLayout layoutOf(const RoadBuild& build, bool atA) {
    const auto [kind, nodeId, crosswalk, stopLine] =
        atA ? std::tuple(build.kindStart, build.road.a, build.road.crosswalkA, build.road.stopLineA)
            : std::tuple(build.kindEnd, build.road.b, build.road.crosswalkB, build.road.stopLineB);
    // m from the end of the surface, but for `kBehindLine`
    constexpr float kCrosswalk = 0.6f, kLine = 0.9f, kLineBehindCrosswalk = 4.2f;
    constexpr float kSetback = 0.5f, kSetbackBehindCrosswalk = 3.9f, kPlainSetback = 0.3f, kBehindLine = 0.35f;
    RoadEndLayout layout;
    if (kind == EndKind::Closed || kind == EndKind::Transition) layout.setback = kPlainSetback;
    if (kind != EndKind::Junction) return layout;

    const Node* node = build.map.node(nodeId);
    const int control = node ? static_cast<int>(node->control) : 0;
    ControlMarks marks = kControlMarks[std::clamp(control, 0, kJunctionControlCount - 1)];
    if (control == static_cast<int>(JunctionControl::Priority)) {  // each approach has a rule of its own
        const Node::Rule rule = ruleAt(build, atA);
        marks.line = rule != Node::Rule::Priority;
        marks.giveWay = rule == Node::Rule::GiveWay;
    }
    layout.crosswalk = crosswalk;
    layout.transverseLine = marks.line && stopLine;
    layout.giveWay = marks.giveWay && stopLine;
    layout.stopText = marks.stopText && stopLine;
    layout.arrows = marks.arrows;
    layout.crosswalkOffset = kCrosswalk;
    layout.lineOffset = crosswalk ? kLineBehindCrosswalk : kLine;
    layout.setback = crosswalk ? kSetbackBehindCrosswalk : kSetback;
    if (layout.transverseLine) layout.setback = layout.lineOffset + kBehindLine;
    return layout;
}

// Moves what is painted across the road past the place where a neighbour runs into it.
void movePast(RoadEndLayout& layout, float shared, bool through, const glm::vec2& bare) {
    constexpr float kBeforeCrosswalk = 0.3f;  // m
    if (shared <= 0) return;
    layout.openLeft = bare.x > 0;
    layout.openRight = bare.y > 0;
    const bool painted = layout.crosswalk || layout.transverseLine;
    if (through) layout.linesTo = painted ? shared + kBeforeCrosswalk : shared;
    layout.crosswalkOffset += shared;
    layout.lineOffset += shared;
    layout.setback = painted ? layout.setback + shared : shared;
}

// Of two ends that would paint over each other only the lane lines remain.
void shorten(RoadEndLayout& layout, float length) {
    layout.crosswalk = layout.transverseLine = layout.giveWay = layout.stopText = false;
    layout.setback = std::min(layout.setback, length / 4);
}

// One end of the road as its painters see it.
struct EndPainter {
    RoadBuild& build;
    const RoadEndLayout& layout;
    const Profile& section;
    bool atA;
    float end;      // station
    float inwards;  // +1 where stations grow into the road

    float station(float distance) const { return end + inwards * distance; }
    float heading() const { return atA ? 180 : 0; }  // of arriving traffic, as a decal's
    float width(int lane) const { return section.laneLeft(lane + 1) - section.laneLeft(lane); }
    float centre(int lane) const { return (section.laneLeft(lane) + section.laneLeft(lane + 1)) / 2; }

    bool arriving(int lane) const {
        const Lane& l = section.lanes[lane];
        return l.dir == (atA ? -1 : 1) && laneInfo(l.type).traffic && laneOpen(width(lane));
    }
    bool carriesText(int lane) const { return arriving(lane) && motorLane(section.lanes[lane].type); }
    bool crossable(int lane) const {
        const Lane& l = section.lanes[lane];
        return l.height < kRaisedLaneHeight && l.crosswalk;
    }

    // Neighbouring lanes that share one painted band, as (first, last). A lane that begins or ends elsewhere parts no others.
    template <class Wanted>
    std::vector<std::pair<int, int>> runs(const Wanted& wanted) const {
        constexpr float kClosed = 0.05f;  // m
        std::vector<std::pair<int, int>> found;
        int before = -1;
        for (int lane = 0; lane < build.lanes; ++lane) {
            if (!(width(lane) > kClosed)) continue;
            if (wanted(lane)) {
                if (found.empty() || found.back().second != before) found.push_back({lane, lane});
                found.back().second = lane;
            }
            before = lane;
        }
        return found;
    }

    // A band across the road from `near` to `far` metres into it, with its tag.
    void band(MarkTag tag, std::pair<int, int> run, float near, float far, float inset, const glm::vec4& rect,
              const glm::vec4& params) const {
        constexpr float kPiece = 1;  // m, so that a long band lies on a road that bends up or down
        const float t0 = section.laneLeft(run.first) + inset, t1 = section.laneLeft(run.second + 1) - inset;
        tag.s0 = std::min(station(near), station(far));
        tag.s1 = std::max(station(near), station(far));
        TagScope scope(build.mesh, tag);
        scope.tag.lane = static_cast<int16_t>(run.first == run.second ? run.first : -1);
        const int pieces = std::max(1, int(std::ceil((far - near) / kPiece)));
        for (int i = 0; i < pieces; ++i) {
            const float from = float(i) / pieces, to = float(i + 1) / pieces;
            const float sN = station(glm::mix(near, far, from)), sF = station(glm::mix(near, far, to));
            markQuadST(build.mesh, build.curve, build.road.profile, {{{sN, t0}, {sF, t0}, {sF, t1}, {sN, t1}}},
                       {{{0, from}, {0, to}, {t1 - t0, to}, {t1 - t0, from}}}, rect, params);
        }
    }

    // Text and arrows are read by arriving traffic. `aside`: to its right, in lengths of the symbol.
    void symbol(DecalKind kind, int lane, float distance, float widthShare, float longest, float aside = 0) const {
        const TagContext context(build.road.id, lane);
        Decal decal;
        decal.kind = kind;
        decal.s = station(distance);
        decal.rot = heading();
        decal.length = std::min(widthShare * width(lane) / decalAspect(kind), longest);
        decal.t = centre(lane) - inwards * aside * decal.length;
        emitDecal(build.mesh, &build.curve, &build.road.profile, decal);
    }
};

// Grass and sidewalks can lie as low as the carriageway. Only between paved lanes does a crosswalk run over them.
std::pair<int, int> pavedPart(const EndPainter& end, std::pair<int, int> run) {
    const auto bare = [&](int lane) { return laneInfo(end.section.lanes[lane].type).surface != kMaterialPaved; };
    while (run.first <= run.second && bare(run.first)) ++run.first;
    while (run.first <= run.second && bare(run.second)) --run.second;
    return run;
}

// Whole stripes from kerb to kerb: they are as much wider or narrower than usual as it takes.
void paintCrosswalk(const EndPainter& end) {
    constexpr float kStripe = 0.55f, kGap = 0.6f, kInset = 0.3f;  // m
    const float near = end.layout.crosswalkOffset;
    for (const auto& low : end.runs([&](int lane) { return end.crossable(lane); })) {
        const auto run = pavedPart(end, low);
        const float width = end.section.laneLeft(run.second + 1) - end.section.laneLeft(run.first);
        if (width < kNarrowestCrosswalk) continue;
        const float inset = std::min(kInset, width / 4), painted = width - 2 * inset;
        const float stripes = std::max(1.f, std::round((painted + kGap) / (kStripe + kGap)));
        const float scale = painted / (stripes * (kStripe + kGap) - kGap);
        MarkTag tag;
        tag.kind = static_cast<uint8_t>(MarkKind::Crosswalk);
        tag.width = kCrosswalkDepth;
        tag.dash = scale * kStripe;
        tag.gap = scale * kGap;
        end.band(tag, run, near, near + kCrosswalkDepth, inset, kRectStripe, {0, tag.dash, tag.gap, 0});
    }
}

void paintTransverseLine(const EndPainter& end) {
    constexpr float kDash = 0.6f, kGap = 0.45f;  // m, of a give-way line
    const bool giveWay = end.layout.giveWay;
    MarkTag tag;
    tag.kind = static_cast<uint8_t>(giveWay ? MarkKind::YieldLine : MarkKind::StopLine);
    tag.width = kLineDepth;
    tag.heading = end.heading();
    if (giveWay) {
        tag.dash = kDash;
        tag.gap = kGap;
    }
    const glm::vec4 params = giveWay ? glm::vec4(0, kDash, kGap, 0) : kSolidPaint;
    const float middle = end.layout.lineOffset;
    for (const auto& run : end.runs([&](int lane) { return end.arriving(lane) && end.section.lanes[lane].stopLine; }))
        end.band(tag, run, middle - kLineDepth / 2, middle + kLineDepth / 2, 0.1f, kRectWhite, params);
}

// What the user set for a lane. There is no arrow that turns back.
DecalKind arrowSetByHand(uint8_t turns) {
    const bool left = turns & kTurnLeft, straight = turns & kTurnStraight, right = turns & kTurnRight;
    if (left && straight) return DecalKind::ArrowStraightLeft;
    if (right && straight) return DecalKind::ArrowStraightRight;
    if (left) return DecalKind::ArrowLeft;
    return right ? DecalKind::ArrowRight : DecalKind::ArrowStraight;
}

// The arrow for exactly these turns, if there is one.
std::optional<DecalKind> arrowOfTurns(uint8_t turns) {
    switch (turns) {
        case kTurnLeft:
        case kTurnStraight:
        case kTurnRight:
        case kTurnLeft | kTurnStraight:
        case kTurnStraight | kTurnRight:
            return arrowSetByHand(turns);
        default:
            return {};
    }
}

// Two arrows that share their shaft.
void paintArrowEveryWay(const EndPainter& end, int lane) {
    constexpr float kShaftAside = 41 / 296.f;  // from the middle of the picture, in its lengths
    constexpr float kWidthShare = 0.55f;       // of each
    const float distance = end.layout.setback + 4;
    end.symbol(DecalKind::ArrowStraightLeft, lane, distance, kWidthShare, 5, -kShaftAside);
    end.symbol(DecalKind::ArrowStraightRight, lane, distance, kWidthShare, 5, kShaftAside);
}

void paintArrows(const EndPainter& end, uint32_t nodeId) {
    const auto node = end.build.cache.nodes.find(nodeId);
    const auto turnsOf = [&](int lane) -> uint8_t {
        if (node == end.build.cache.nodes.end()) return 0;
        for (const ArrivingLane& each : node->second.arriving)
            if (each.road == end.build.road.id && each.end == (end.atA ? 0 : 1) && each.lane == lane) return each.turns;
        return 0;
    };
    int arriving = 0;
    for (int i = 0; i < end.build.lanes; ++i) arriving += end.carriesText(i);
    for (int i = 0; i < end.build.lanes; ++i) {
        const Lane& lane = end.section.lanes[i];
        if (!end.carriesText(i) || !lane.arrows) continue;
        const std::optional<DecalKind> kind =
            lane.turns == kTurnAuto ? arrowOfTurns(turnsOf(i)) : std::optional(arrowSetByHand(lane.turns));
        if (kind) end.symbol(*kind, i, end.layout.setback + 4, 0.7f, 5);
        // Where there is only one lane to take, nobody has to be told that it leads everywhere.
        const bool everyWay = !kind && (turnsOf(i) & ~kTurnU) == (kTurnLeft | kTurnStraight | kTurnRight);
        if (everyWay && arriving > 1) paintArrowEveryWay(end, i);
    }
}

}  // namespace

void layOutRoadEnds(RoadBuild& build, const RoadGeo& entry) {
    build.endA = layoutOf(build, true);
    build.endB = layoutOf(build, false);
    movePast(build.endA, entry.sharedStart, entry.throughStart, entry.bareStart);
    movePast(build.endB, entry.sharedEnd, entry.throughEnd, entry.bareEnd);
    const float length = build.s1 - build.s0;
    build.endA.linesTo = std::min(build.endA.linesTo, length);
    build.endB.linesTo = std::min(build.endB.linesTo, length);
    if (length < kShortestPainted && build.kindStart == EndKind::Junction && build.kindEnd == EndKind::Junction) {
        build.endA = build.endB = {.arrows = false, .setback = length / 2};
        return;
    }
    if (length >= build.endA.setback + build.endB.setback) return;
    shorten(build.endA, length);
    shorten(build.endB, length);
}

void paintRoadEnd(RoadBuild& build, bool atA) {
    const EndPainter end{build, atA ? build.endA : build.endB, atA ? build.sectionA : build.sectionB,
                         atA,   atA ? build.s0 : build.s1,     atA ? 1.f : -1.f};
    if (end.layout.crosswalk) paintCrosswalk(end);
    if (end.layout.transverseLine) paintTransverseLine(end);
    if (end.layout.stopText) {
        for (int lane = 0; lane < build.lanes; ++lane)
            if (end.carriesText(lane)) end.symbol(DecalKind::Stop, lane, end.layout.lineOffset + 2.6f, 0.8f, 2.4f);
    }
    if (build.road.arrows && end.layout.arrows && build.s1 - build.s0 > kArrowsNeedRoad)
        paintArrows(end, atA ? build.road.a : build.road.b);
}
