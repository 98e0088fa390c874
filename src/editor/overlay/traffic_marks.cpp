// What the Traffic tool has selected, and what the row under the pointer in its inspector stands for.

#include <algorithm>
#include <cmath>
#include <glm/geometric.hpp>
#include <optional>

#include "editor/overlay/map_overlay.h"
#include "editor/overlay/map_pen.h"
#include "editor/tools/traffic_tool.h"
#include "ui/theme.h"

namespace {

constexpr float kLift = 0.3f;                  // m above the road's line
constexpr float kEverywhere = 1e9f;            // m of station
constexpr float kApproachShown = 45;           // m next to the node
constexpr float kOutline = 2.5f, kArrows = 3;  // px

void markLane(const MapPen& pen, uint32_t road, int lane, ImU32 colour, float from = -kEverywhere, float to = kEverywhere) {
    pen.outlineLane(road, lane, {colour, kOutline});
    drawLaneArrows(pen.editor, pen.list, road, lane, from, to, colour, kArrows);
}

// One end of a road at the node that the inspector's row is about.
struct End {
    const Road& road;
    const RoadGeo& geo;
    bool atB;

    int dirInto() const { return atB ? 1 : -1; }  // of lanes that lead into the node
    float station() const { return atB ? geo.curve.length - geo.trimEnd : geo.trimStart; }
};

std::optional<End> endOf(const Editor& editor, uint32_t id) {
    const Road* road = editor.network.road(id);
    const RoadGeo* geo = editor.geoCache.road(id);
    if (!road || !geo) return {};
    return End{*road, *geo, road->b == editor.work->traffic->hover.node};
}

bool carries(const Lane& lane, int dir) { return lane.dir == dir && laneInfo(lane.type).traffic; }

void markApproach(const MapPen& pen, const End& end, ImU32 colour) {
    const float near = end.station(), far = near - end.dirInto() * kApproachShown;
    for (int i = 0; i < laneCount(end.road.profile); ++i)
        if (carries(end.road.profile.lanes[i], end.dirInto()))
            markLane(pen, end.road.id, i, colour, std::min(near, far), std::max(near, far));
}

struct Place {
    glm::vec3 pos, dir;
};

// Where the traffic of a road meets the node, and its heading there.
std::optional<Place> approachEnd(const Editor& editor, uint32_t road, bool incoming) {
    const auto end = endOf(editor, road);
    if (!end) return {};
    const float s = end->station();
    const Profile& profile = end->road.profile;
    float low = kEverywhere, high = -kEverywhere;
    for (int i = 0; i < laneCount(profile); ++i) {
        if (!carries(profile.lanes[i], incoming ? end->dirInto() : -end->dirInto())) continue;
        low = std::min(low, profile.edge(i, s));
        high = std::max(high, profile.edge(i + 1, s));
    }
    if (low > high) return {};
    const CurveSample at = end->geo.curve.at(s);
    const float along = float(incoming ? end->dirInto() : -end->dirInto());
    return Place{at.pos + at.side * ((low + high) / 2) + kUp * kLift, at.dir * along};
}

std::vector<ImVec2> movementLine(const Editor& editor, const Place& from, const Place& to) {
    constexpr int kSteps = 24;
    const float reach = std::max(4.f, glm::distance(from.pos, to.pos) / 2);
    const glm::vec3 p1 = from.pos + from.dir * reach, p2 = to.pos - to.dir * reach;
    std::vector<ImVec2> line;
    for (int i = 0; i <= kSteps; ++i) {
        const float t = float(i) / kSteps, u = 1 - t;
        const glm::vec3 p = u * u * u * from.pos + 3 * u * u * t * p1 + 3 * u * t * t * p2 + t * t * t * to.pos;
        glm::vec2 px;
        if (editor.project(p, px)) line.emplace_back(px.x, px.y);
    }
    return line;
}

void arrowhead(const MapPen& pen, const ImVec2& before, const ImVec2& end, ImU32 colour) {
    const glm::vec2 step(end.x - before.x, end.y - before.y);
    if (glm::length(step) < 0.001f) return;
    const glm::vec2 u = glm::normalize(step) * ui::dpi(), n(-u.y, u.x), q(end.x, end.y);
    const glm::vec2 tip = q + 4.f * u, left = q - 10.f * u + 7.f * n, right = q - 10.f * u - 7.f * n;
    pen.list->AddTriangleFilled({tip.x, tip.y}, {left.x, left.y}, {right.x, right.y}, colour);
}

void markMovement(const MapPen& pen, ImU32 colour, bool allowed) {
    const TrafficHover& row = pen.editor.work->traffic->hover;
    const auto from = approachEnd(pen.editor, row.from, true), to = approachEnd(pen.editor, row.to, false);
    if (!from || !to) return;
    const std::vector<ImVec2> line = movementLine(pen.editor, *from, *to);
    if (line.size() < 2) return;
    const float px = ui::dpi();
    pen.list->AddPolyline(line.data(), int(line.size()), colour, 0, 4 * px);
    arrowhead(pen, line[line.size() - 2], line.back(), colour);
    const ImVec2& middle = line[line.size() / 2];
    pen.drawLabel(ImVec2(middle.x + 8 * px, middle.y - 18 * px), colour, allowed ? "allowed" : "not allowed");
}

void markRow(const MapPen& pen) {
    const Editor& editor = pen.editor;
    const TrafficHover& row = editor.work->traffic->hover;
    if (row.kind == TrafficHover::Lane) markLane(pen, row.from, row.lane, kGoMark);
    if (row.kind == TrafficHover::Road)
        if (const Road* road = editor.network.road(row.from))
            for (int i = 0; i < laneCount(road->profile); ++i)
                if (laneInfo(road->profile.lanes[i].type).traffic) markLane(pen, row.from, i, kGoMark);
    if (row.kind != TrafficHover::Approach && row.kind != TrafficHover::Movement) return;

    const Node* node = editor.network.node(row.node);
    const bool allowed = !node || row.kind == TrafficHover::Approach || node->allows(row.from, row.to);
    const ImU32 colour = allowed ? kGoMark : kStopMark;
    if (const auto end = endOf(editor, row.from)) markApproach(pen, *end, colour);
    if (node && row.kind == TrafficHover::Movement) markMovement(pen, colour, allowed);
}

}  // namespace

void drawTrafficMarks(const MapPen& pen) {
    markRow(pen);
    for (const uint32_t id : pen.editor.trafficJunctions)
        if (const Node* node = pen.editor.network.node(id)) pen.ring(node->pos, 16, {kSelectedMark, 3});
    for (const uint32_t id : pen.editor.trafficRoads)
        if (const RoadGeo* geo = pen.editor.geoCache.road(id)) {
            std::vector<glm::vec3> line;
            for (const CurveSample& sample : geo->curve.samples) line.push_back(sample.pos + kUp * kLift);
            pen.polyline(line, {kSelectedMark, 4});
        }
}
