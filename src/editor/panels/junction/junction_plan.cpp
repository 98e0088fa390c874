// The node seen from above: its lanes, which leads into which, and where their ways meet.

#include <imgui.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <glm/geometric.hpp>
#include <optional>
#include <string>

#include "editor/overlay/screen_view.h"
#include "editor/panels/junction/junction_editor.h"
#include "editor/panels/junction/signal_preview.h"
#include "geometry/polygon_mesh.h"
#include "model/lane_type.h"
#include "model/plane.h"
#include "scenario/signal_groups.h"
#include "ui/theme.h"

namespace {

constexpr float kApproach = 40;        // m of each road that are shown
constexpr float kSmallestExtent = 20;  // m from the node to the nearer edge of the plan, at a zoom of 1
constexpr float kLeastZoom = 0.3f, kMostZoom = 6, kZoomStep = 1.15f;
constexpr float kHandleHalf = 4.5f;                                    // px, of a leaving lane's square
constexpr float kLinkReach = 6, kConflictReach = 6, kHandleReach = 8;  // px from the pointer

constexpr ImU32 kBackground = IM_COL32(24, 26, 30, 255);
constexpr ImU32 kSurface = IM_COL32(60, 62, 68, 255), kOutline = IM_COL32(110, 112, 120, 255);
constexpr ImU32 kTrafficLane = IM_COL32(72, 76, 86, 255), kSidewalk = IM_COL32(95, 95, 100, 255);
constexpr ImU32 kOtherLane = IM_COL32(64, 84, 64, 255);
constexpr ImU32 kLaneEdge = IM_COL32(110, 112, 120, 255);
constexpr ImU32 kLabel = IM_COL32(220, 220, 225, 255), kLabelBox = IM_COL32(24, 26, 30, 200);
constexpr ImU32 kLegend = IM_COL32(160, 160, 170, 255);
constexpr ImU32 kChosen = IM_COL32(255, 210, 90, 255);
constexpr ImU32 kLegal = IM_COL32(255, 255, 255, 220), kIllegal = IM_COL32(255, 90, 80, 110);
constexpr ImU32 kCrossing = IM_COL32(255, 90, 80, 255), kMerging = IM_COL32(255, 170, 60, 255);
constexpr ImU32 kDiverging = IM_COL32(120, 200, 255, 255);
constexpr ImU32 kArriving = IM_COL32(120, 255, 140, 255), kLeaving = IM_COL32(120, 200, 255, 255);

// The end of a lane, where connections start and arrive.
struct Handle {
    uint32_t road;
    int lane;
    bool arriving;
    glm::vec2 at;
};

struct Plan {
    ImDrawList* list;
    glm::vec2 from, to;  // the canvas
    glm::vec2 pointer;
    float px;  // of the interface scale
    glm::vec2 centre;
    glm::vec3 origin;
    float scale;  // px per m

    glm::vec2 at(const glm::vec3& p) const { return centre + scale * (inPlan(p) - inPlan(origin)); }
};

Plan planOf(const Editor& editor, const JunctionView& view) {
    const ImVec2 from = ImGui::GetItemRectMin(), to = ImGui::GetItemRectMax(), pointer = ImGui::GetMousePos();
    const glm::vec3 origin = editor.network.node(view.node)->pos;
    float extent = view.ends.empty() ? kSmallestExtent : 0;
    for (const RoadEnd& end : view.ends) extent = std::max(extent, glm::distance(inPlan(end.pos), inPlan(origin)) + kApproach);
    Plan plan{ImGui::GetWindowDrawList(), {from.x, from.y}, {to.x, to.y}, {pointer.x, pointer.y}, ui::dpi(), {}, origin, 1};
    const glm::vec2 size = plan.to - plan.from;
    plan.centre = plan.from + size / 2.f;
    plan.scale = std::min(size.x, size.y) / 2 / std::max(extent, kSmallestExtent) * editor.work->junctionEditor->zoom;
    return plan;
}

void zoom(JunctionEditor& junction) {
    const float turned = ImGui::GetIO().MouseWheel;
    if (turned == 0) return;
    junction.zoom = std::clamp(junction.zoom * std::pow(kZoomStep, turned), kLeastZoom, kMostZoom);
}

void drawSurface(const Plan& plan, const NodeGeo* geo) {
    if (!geo || geo->outline.size() < 3) return;
    MeshData fill;
    fillOutline(fill, plan.origin, geo->outline, kUp, glm::vec3(1), kMaterialPaved);
    const auto corner = [&](size_t i) { return im(plan.at(fill.surfVerts[fill.surfIndices[i]].pos)); };
    for (size_t i = 0; i + 2 < fill.surfIndices.size(); i += 3)
        plan.list->AddTriangleFilled(corner(i), corner(i + 1), corner(i + 2), kSurface);

    std::vector<ImVec2> outline;
    for (const glm::vec3& p : geo->outline) outline.push_back(im(plan.at(p)));
    plan.list->AddPolyline(outline.data(), int(outline.size()), kOutline, ImDrawFlags_Closed, plan.px);
    if (geo->islandRadius <= 0) return;
    const ImVec2 middle = im(plan.at(plan.origin));
    plan.list->AddCircleFilled(middle, geo->islandRadius * plan.scale, kOtherLane);
    plan.list->AddCircle(middle, geo->islandRadius * plan.scale, kOutline, 0, plan.px);
}

// The stretch of an approach that is shown, from the node outwards.
struct Stretch {
    float near, far;
};

Stretch approachOf(const RoadEnd& end, const RoadGeo& geo) {
    if (end.end == 0) return {end.s, std::min(end.s + kApproach, geo.curve.length - geo.trimEnd)};
    return {end.s, std::max(end.s - kApproach, geo.trimStart)};
}

ImU32 planLaneColour(const Lane& lane) {
    if (trafficLane(lane)) return kTrafficLane;
    return laneUse(lane.type) == LaneUse::Walking ? kSidewalk : kOtherLane;
}

void drawLanes(const Plan& plan, const Profile& profile, const Curve& curve, const Stretch& stretch) {
    constexpr float kStep = 2;  // m
    const float low = std::min(stretch.near, stretch.far), high = std::max(stretch.near, stretch.far);
    if (high - low < 0.01f) return;
    const int steps = int(std::ceil((high - low) / kStep));
    std::vector<std::vector<ImVec2>> lines(profile.lanes.size() + 1);  // along each lane boundary
    std::vector<float> edges;
    for (int i = 0; i <= steps; ++i) {
        const CurveSample sample = curve.at(std::min(low + i * kStep, high));
        edgesAt(profile, sample.s, edges);
        for (size_t k = 0; k < lines.size(); ++k) lines[k].push_back(im(plan.at(sample.pos + sample.side * edges[k])));
    }
    for (size_t lane = 0; lane < profile.lanes.size(); ++lane)
        for (int i = 0; i < steps; ++i)
            plan.list->AddQuadFilled(lines[lane][i], lines[lane + 1][i], lines[lane + 1][i + 1], lines[lane][i + 1],
                                     planLaneColour(profile.lanes[lane]));
    for (const auto& line : lines) plan.list->AddPolyline(line.data(), int(line.size()), kLaneEdge, 0, plan.px);
}

void drawGround(const Plan& plan, const Editor& editor, const JunctionView& view) {
    plan.list->AddRectFilled(im(plan.from), im(plan.to), kBackground, ImGui::GetStyle().ChildRounding);
    // Neighbouring pieces must not show their seams; lines drawn over the edges smooth them.
    const ImDrawListFlags flags = plan.list->Flags;
    plan.list->Flags &= ~ImDrawListFlags_AntiAliasedFill;
    const auto surface = editor.geoCache.nodes.find(view.node);
    drawSurface(plan, surface == editor.geoCache.nodes.end() ? nullptr : &surface->second);
    for (const RoadEnd& end : view.ends) {
        const Road* road = editor.network.road(end.road);
        const RoadGeo* geo = editor.geoCache.road(end.road);
        if (road && geo) drawLanes(plan, road->profile, geo->curve, approachOf(end, *geo));
    }
    plan.list->Flags = flags;
}

std::string approachText(const Editor& editor, const JunctionView& view, size_t i) {
    const RoadEnd& end = view.ends[i];
    std::string text = "road " + std::to_string(end.road) + "  " + std::to_string(end.inLanes.size()) + " in / " +
                       std::to_string(end.outLanes.size()) + " out";
    if (editor.network.node(view.node)->control == JunctionControl::Signals) return text + "  signal";
    if (end.inLanes.empty()) return text;
    return view.rules[i] == Node::Rule::None ? text : text + "  " + ruleName(view.rules[i]);
}

struct Box {
    glm::vec2 from, to;
    bool overlaps(const Box& other) const {
        return from.x < other.to.x && other.from.x < to.x && from.y < other.to.y && other.from.y < to.y;
    }
    bool inside(const Box& other) const {
        return from.x >= other.from.x && from.y >= other.from.y && to.x <= other.to.x && to.y <= other.to.y;
    }
};

// As far out on the approach as the label fits into the canvas and stands clear of what is there, on the road or beside it.
std::optional<Box> labelPlace(const Plan& plan, const RoadGeo& geo, const Stretch& stretch, const glm::vec2& size,
                              const std::vector<Box>& taken) {
    constexpr int kTries = 40;
    // In sizes of the label.
    static const glm::vec2 kShifts[] = {{0, 0},    {0, -1}, {0, 1}, {-0.6f, 0}, {0.6f, 0}, {-0.6f, -1}, {0.6f, -1}, {-0.6f, 1},
                                        {0.6f, 1}, {0, -2}, {0, 2}, {0, -3},    {0, 3},    {0, -4},     {0, 4}};
    const Box canvas{plan.from, plan.to};
    const glm::vec2 room = glm::max(plan.to - plan.from - size, 0.f);
    for (int i = 0; i <= kTries; ++i) {
        const glm::vec2 road = plan.at(geo.curve.at(stretch.near + (stretch.far - stretch.near) * (kTries - i) / kTries).pos);
        if (!Box{road, road}.inside(canvas)) continue;
        for (const glm::vec2& shift : kShifts) {
            const glm::vec2 from = glm::clamp(road + (shift - 0.5f) * size, plan.from, plan.from + room);
            const Box box{glm::round(from), glm::round(from + size)};
            const auto overlaps = [&](const Box& other) { return box.overlaps(other); };
            if (std::none_of(taken.begin(), taken.end(), overlaps)) return box;
        }
    }
    return {};
}

void drawLabels(const Plan& plan, const Editor& editor, const JunctionView& view, std::vector<Box> taken) {
    const glm::vec2 pad = glm::vec2(6, 2) * plan.px;
    for (size_t i = 0; i < view.ends.size(); ++i) {
        const RoadEnd& end = view.ends[i];
        const RoadGeo* geo = editor.geoCache.road(end.road);
        if (!geo) continue;
        const std::string text = approachText(editor, view, i);
        const ImVec2 size = ImGui::CalcTextSize(text.c_str());
        const auto box = labelPlace(plan, *geo, approachOf(end, *geo), glm::vec2(size.x, size.y) + 2.f * pad, taken);
        if (!box) continue;
        taken.push_back(*box);
        plan.list->AddRectFilled(im(box->from), im(box->to), kLabelBox, 4 * plan.px);
        plan.list->AddText(im(box->from + pad), kLabel, text.c_str());
    }
}

using Line = std::vector<ImVec2>;

std::vector<Line> linesOf(const Plan& plan, const JunctionView& view) {
    std::vector<Line> lines;
    for (const LaneMove& move : view.moves) {
        lines.emplace_back();
        for (const glm::vec3& p : move.path) lines.back().push_back(im(plan.at(p)));
    }
    return lines;
}

float distanceTo(const Line& line, const glm::vec2& p) {
    float nearest = INFINITY;
    for (size_t i = 1; i < line.size(); ++i)
        nearest = std::min(nearest, nearestOnSegment({line[i - 1].x, line[i - 1].y}, {line[i].x, line[i].y}, p).distance);
    return nearest;
}

// The nearest of `count` things within reach of the pointer, or -1.
int nearest(int count, float reach, const std::function<float(int)>& distance) {
    int best = -1;
    for (int i = 0; i < count; ++i) {
        const float d = distance(i);
        if (d >= reach) continue;
        reach = d;
        best = i;
    }
    return best;
}

void drawLink(const Plan& plan, const Line& line, ImU32 colour, float width) {
    if (line.size() < 2) return;
    plan.list->AddPolyline(line.data(), int(line.size()), colour, 0, width * plan.px);
    const glm::vec2 end(line.back().x, line.back().y), before(line[line.size() - 2].x, line[line.size() - 2].y);
    if (glm::distance(end, before) < 0.001f) return;
    const glm::vec2 u = glm::normalize(end - before) * plan.px, n(-u.y, u.x);
    const glm::vec2 tip = end - (kHandleHalf + 1) * u;  // in front of the leaving lane's handle
    plan.list->AddTriangleFilled(im(tip), im(tip - 10.f * u + 4.f * n), im(tip - 10.f * u - 4.f * n), colour);
}

void drawLinks(const Plan& plan, const JunctionEditor& junction, const JunctionView& view, const std::vector<Line>& lines) {
    for (const bool legal : {false, true})
        for (size_t i = 0; i < lines.size(); ++i)
            if (view.moves[i].legal == legal) drawLink(plan, lines[i], legal ? kLegal : kIllegal, legal ? 1.8f : 1.2f);
    for (const int chosen : {junction.selected, junction.hover})
        if (chosen >= 0 && chosen < int(lines.size())) drawLink(plan, lines[chosen], kChosen, 3.5f);
}

// Crossings lie close together: where the whole junction is small, full marks would hide the connections.
void drawCrossings(const Plan& plan, const JunctionView& view) {
    const float arm = std::clamp(0.4f * plan.scale / plan.px, 1.8f, 4.f) * plan.px;
    for (const ConflictPoint& conflict : view.conflicts) {
        if (conflict.kind != ConflictPoint::Kind::Crossing) continue;
        const glm::vec2 p = plan.at(conflict.pos);
        plan.list->AddLine(im(p - arm), im(p + arm), kCrossing, arm / 2);
        plan.list->AddLine(im(p + glm::vec2(-arm, arm)), im(p + glm::vec2(arm, -arm)), kCrossing, arm / 2);
    }
}

// Most ways meet and part at the ends of lanes: the dots stand in the handles there.
void drawMerges(const Plan& plan, const JunctionView& view) {
    for (const ConflictPoint& conflict : view.conflicts)
        if (conflict.kind != ConflictPoint::Kind::Crossing)
            plan.list->AddCircleFilled(im(plan.at(conflict.pos)), 2.5f * plan.px,
                                       conflict.kind == ConflictPoint::Kind::Merging ? kMerging : kDiverging);
}

std::vector<Handle> handlesOf(const Plan& plan, const Editor& editor, const JunctionView& view) {
    std::vector<Handle> handles;
    for (const RoadEnd& end : view.ends)
        for (const bool arriving : {true, false})
            for (const int lane : arriving ? end.inLanes : end.outLanes)
                handles.push_back({end.road, lane, arriving, plan.at(laneEndPoint(editor.network, editor.geoCache, end, lane))});
    return handles;
}

void drawHandles(const Plan& plan, const JunctionEditor& junction, const std::vector<Handle>& handles, int hovered) {
    for (const Handle& handle : handles) {
        const bool picked = handle.arriving && handle.road == junction.pickRoad && handle.lane == junction.pickLane;
        const bool chosen = picked || &handle - handles.data() == hovered;
        if (picked) plan.list->AddLine(im(handle.at), im(plan.pointer), kChosen, 1.5f * plan.px);
        if (handle.arriving) {
            const float radius = (picked ? 7 : 5) * plan.px;
            plan.list->AddCircleFilled(im(handle.at), radius, kBackground);
            plan.list->AddCircle(im(handle.at), radius, chosen ? kChosen : kArriving, 0, 2 * plan.px);
        } else {
            const glm::vec2 half(kHandleHalf * plan.px);
            plan.list->AddRectFilled(im(handle.at - half), im(handle.at + half), kBackground);
            plan.list->AddRect(im(handle.at - half), im(handle.at + half), chosen ? kChosen : kLeaving, 0, 0, 2 * plan.px);
        }
    }
}

void handleTooltip(const JunctionEditor& junction, const Handle& handle) {
    const bool picking = junction.pickRoad != 0;
    const char* hint = "";
    if (handle.arriving && !picking) hint = "\nClick, then click a leaving lane to connect them";
    if (!handle.arriving && picking) hint = "\nClick to connect (or disconnect)";
    ImGui::SetTooltip("%s lane %d of road %u%s", handle.arriving ? "Arriving" : "Leaving", handle.lane + 1, handle.road, hint);
}

void conflictTooltip(const JunctionView& view, const ConflictPoint& conflict) {
    static const char* const kKinds[] = {"Crossing", "Merging", "Diverging"};
    const LaneMove &a = view.legal[conflict.moveA], &b = view.legal[conflict.moveB];
    ImGui::SetTooltip("%s: road %u -> %u (%s) and road %u -> %u (%s)", kKinds[int(conflict.kind)], a.fromRoad, a.toRoad,
                      turnName(a.kind), b.fromRoad, b.toRoad, turnName(b.kind));
}

void tooltip(const JunctionEditor& junction, const JunctionView& view, const Handle* handle) {
    if (handle) return handleTooltip(junction, *handle);
    if (junction.hover >= 0) {
        const LaneMove& move = view.moves[junction.hover];
        ImGui::SetTooltip("Road %u lane %d -> road %u lane %d: %s\nClick to select, right-click to remove", move.fromRoad,
                          move.fromLane + 1, move.toRoad, move.toLane + 1, turnName(move.kind));
    } else if (junction.hoverConflict >= 0) {
        conflictTooltip(view, view.conflicts[junction.hoverConflict]);
    }
}

void clearPick(JunctionEditor& junction) {
    junction.pickRoad = 0;
    junction.pickLane = -1;
}

void clickHandle(Editor& editor, JunctionView& view, const Handle& handle) {
    JunctionEditor& junction = *editor.work->junctionEditor;
    if (handle.arriving) {
        junction.pickRoad = handle.road;
        junction.pickLane = handle.lane;
    } else if (junction.pickRoad) {
        toggleLaneLink(editor, view, {junction.pickRoad, handle.road, junction.pickLane, handle.lane});
        clearPick(junction);
    }
}

void clicks(Editor& editor, JunctionView& view, const Handle* handle) {
    JunctionEditor& junction = *editor.work->junctionEditor;
    const int hovered = junction.hover;
    if (ImGui::IsMouseClicked(0)) {
        if (handle) {
            clickHandle(editor, view, *handle);
        } else {
            junction.selected = hovered;
            if (hovered < 0) clearPick(junction);
        }
    }
    if (ImGui::IsMouseClicked(1) && hovered >= 0) removeLaneLink(editor, view, linkOf(view.moves[hovered]));
}

// The end of an approach, where signal heads and crossings are drawn.
Box signalRoom(const Plan& plan, const Editor& editor, const SignalProgram& program, const RoadEnd& end) {
    const bool crossed = std::any_of(program.groups.begin(), program.groups.end(),
                                     [&](const SignalGroup& group) { return groupControlsCrossing(group, end.road); });
    const float length = crossed ? 9 : 5;  // m
    const Road* road = editor.network.road(end.road);
    const glm::vec3 half = (road ? road->profile.width() / 2 : 0) * end.side, back = length * end.dir;
    Box box{plan.at(end.pos), plan.at(end.pos)};
    for (const glm::vec3& corner : {end.pos - half, end.pos + half, end.pos - half - back, end.pos + half - back})
        box = {glm::min(box.from, plan.at(corner)), glm::max(box.to, plan.at(corner))};
    return box;
}

// Where no label may stand: on the handles, the connections, the signals and the legend.
std::vector<Box> occupied(const Plan& plan, const Editor& editor, const JunctionView& view, const std::vector<Handle>& handles,
                          const std::vector<Line>& lines, const Box& legend) {
    std::vector<Box> boxes{legend};
    const Node& node = *editor.network.node(view.node);
    if (node.control == JunctionControl::Signals && node.program.enabled)
        for (const RoadEnd& end : view.ends) boxes.push_back(signalRoom(plan, editor, node.program, end));
    for (const Handle& handle : handles)
        boxes.push_back({handle.at - kHandleReach * plan.px, handle.at + kHandleReach * plan.px});
    for (const Line& line : lines)
        for (const ImVec2& p : line) boxes.push_back({glm::vec2(p.x, p.y) - plan.px, glm::vec2(p.x, p.y) + plan.px});
    return boxes;
}

// The legend in as many lines as the canvas needs, upwards from its lower edge. Returns the room it takes.
Box legendBox(const Plan& plan, std::vector<std::string>& lines) {
    static const char* const kParts[] = {"circles: arriving lanes", "squares: leaving lanes", "X: crossing",
                                         "dots: merge / diverge", "wheel: zoom"};
    const glm::vec2 pad = glm::vec2(8, 6) * plan.px;
    for (const char* part : kParts) {
        const std::string longer = lines.empty() ? part : lines.back() + "   " + part;
        if (!lines.empty() && ImGui::CalcTextSize(longer.c_str()).x <= plan.to.x - plan.from.x - 2 * pad.x)
            lines.back() = longer;
        else
            lines.push_back(part);
    }
    float width = 0;
    for (const std::string& line : lines) width = std::max(width, ImGui::CalcTextSize(line.c_str()).x);
    const float height = lines.size() * ImGui::GetTextLineHeight();
    return {{plan.from.x, plan.to.y - height - 2 * pad.y}, {plan.from.x + width + 2 * pad.x, plan.to.y}};
}

void drawLegend(const Plan& plan, const Box& box, const std::vector<std::string>& lines) {
    plan.list->AddRectFilled(im(box.from), im(box.to), kLabelBox, ImGui::GetStyle().ChildRounding,
                             ImDrawFlags_RoundCornersBottomLeft);
    glm::vec2 at = glm::round(box.from + glm::vec2(8, 6) * plan.px);
    for (const std::string& line : lines) {
        plan.list->AddText(im(at), kLegend, line.c_str());
        at.y += ImGui::GetTextLineHeight();
    }
}

// What lies under the pointer. Returns the handle, -1 for none.
int hitTests(JunctionEditor& junction, const JunctionView& view, const Plan& plan, const std::vector<Line>& lines,
             const std::vector<Handle>& handles) {
    junction.hoverConflict = -1;
    // While the pointer is elsewhere, the row of the connection list under it decides.
    if (!view.planHovered) return -1;
    junction.hover = nearest(int(lines.size()), kLinkReach * plan.px,
                             [&](int i) { return view.moves[i].legal ? distanceTo(lines[i], plan.pointer) : INFINITY; });
    junction.hoverConflict = nearest(int(view.conflicts.size()), kConflictReach * plan.px,
                                     [&](int i) { return glm::distance(plan.at(view.conflicts[i].pos), plan.pointer); });
    return nearest(int(handles.size()), kHandleReach * plan.px,
                   [&](int i) { return glm::distance(handles[i].at, plan.pointer); });
}

}  // namespace

void junctionPlan(Editor& editor, JunctionView& view) {
    JunctionEditor& junction = *editor.work->junctionEditor;
    const ImVec2 room = ImGui::GetContentRegionAvail();
    ImGui::InvisibleButton("##canvas", ImVec2(std::max(room.x, 1.f), std::max(room.y, 1.f)),
                           ImGuiButtonFlags_MouseButtonLeft | ImGuiButtonFlags_MouseButtonRight);
    view.planHovered = ImGui::IsItemHovered();
    if (view.planHovered) zoom(junction);

    const Plan plan = planOf(editor, view);
    const std::vector<Line> lines = linesOf(plan, view);
    const std::vector<Handle> handles = handlesOf(plan, editor, view);
    const int hovered = hitTests(junction, view, plan, lines, handles);
    const Handle* handle = hovered < 0 ? nullptr : &handles[hovered];
    std::vector<std::string> legend;
    const Box legendRoom = legendBox(plan, legend);

    plan.list->PushClipRect(im(plan.from), im(plan.to), true);
    drawGround(plan, editor, view);
    drawLabels(plan, editor, view, occupied(plan, editor, view, handles, lines, legendRoom));
    drawLinks(plan, junction, view, lines);
    drawCrossings(plan, view);
    drawHandles(plan, junction, handles, hovered);
    drawMerges(plan, view);
    if (view.planHovered) {
        tooltip(junction, view, handle);
        clicks(editor, view, handle);
    }
    if (editor.network.node(view.node)->control == JunctionControl::Signals) {
        const bool interactive = view.planHovered && !handle && junction.hover < 0;
        drawSignalPlan(
            editor, plan.list, view.node, view.ends, [&](const glm::vec3& p) { return im(plan.at(p)); }, interactive);
    }
    drawLegend(plan, legendRoom, legend);
    plan.list->PopClipRect();
}
