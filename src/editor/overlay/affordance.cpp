// Hints at the tool that fits: an element that the active tool does not edit is outlined, and an intersection offers its editor.

#include <imgui.h>

#include <algorithm>
#include <cmath>
#include <glm/geometric.hpp>
#include <vector>

#include "editor/editor.h"
#include "editor/overlay/affordance.h"
#include "editor/overlay/callouts.h"
#include "editor/panels/junction/junction_editor.h"
#include "editor/picking.h"
#include "editor/tool_table.h"
#include "editor/tools/lanes_tool.h"
#include "ui/icons.h"
#include "ui/theme.h"

namespace {

constexpr double kBadgeTime = 0.9;  // s that an intersection's badge outlives the pointer
constexpr float kLift = 0.3f;       // m of marks above the road
constexpr float kStep = 2;          // m

bool isIntersection(const Editor& editor, uint32_t id) {
    const Node* node = id ? editor.network.node(id) : nullptr;
    return node && node->isIntersection(editor.network);
}

struct Dashes {
    float dash, gap;  // px
};

// A line on the screen as dashes of even length, whatever its corners.
void dashed(ImDrawList* list, const std::vector<glm::vec2>& points, ImU32 colour, float thickness, const Dashes& pattern) {
    constexpr float kNothing = 1e-3f;  // px
    bool drawn = true;
    float left = pattern.dash;
    for (size_t i = 1; i < points.size(); ++i) {
        const float length = glm::distance(points[i - 1], points[i]);
        for (float at = 0; length - at > kNothing;) {
            const float to = std::min(length, at + left);
            const glm::vec2 a = glm::mix(points[i - 1], points[i], at / length),
                            b = glm::mix(points[i - 1], points[i], to / length);
            if (drawn) list->AddLine(ImVec2(a.x, a.y), ImVec2(b.x, b.y), colour, thickness);
            left -= to - at;
            at = to;
            if (left > kNothing) continue;
            drawn = !drawn;
            left = drawn ? pattern.dash : pattern.gap;
        }
    }
}

std::vector<glm::vec2> roadOnScreen(const Editor& editor, const RoadGeo& geo) {
    std::vector<glm::vec2> points;
    const float end = geo.curve.length - geo.trimEnd;
    for (float s = geo.trimStart;; s += kStep) {
        glm::vec2 px;
        if (editor.project(geo.curve.at(std::min(s, end)).pos + glm::vec3(0, kLift, 0), px)) points.push_back(px);
        if (s >= end) return points;
    }
}

std::vector<glm::vec2> ringOnScreen(const Editor& editor, const Hit& hit) {
    constexpr int kCorners = 40;
    const Node* node = hit.kind == SelKind::Node ? editor.network.node(hit.id) : nullptr;
    std::vector<glm::vec2> points;
    glm::vec2 centre;
    if (!editor.project((node ? node->pos : hit.point) + glm::vec3(0, kLift, 0), centre)) return points;
    const float radius = (node ? 26 : 15) * ui::dpi();
    for (int i = 0; i <= kCorners; ++i) {
        const float angle = 2 * float(M_PI) * i / kCorners;
        points.push_back(centre + radius * glm::vec2(std::cos(angle), std::sin(angle)));
    }
    return points;
}

void outlineAffordance(const Editor& editor, ImDrawList* list) {
    const Hit& hit = editor.work->affordance->hit;
    const float s = ui::dpi();
    const bool onRoad = hit.kind == SelKind::Road || hit.kind == SelKind::CurvePoint;
    const RoadGeo* road = onRoad ? editor.geoCache.road(hit.id) : nullptr;
    if (onRoad && !road) return;
    const std::vector<glm::vec2> outline = road ? roadOnScreen(editor, *road) : ringOnScreen(editor, hit);
    const Dashes pattern = road ? Dashes{7 * s, 6 * s} : Dashes{6 * s, 5 * s};
    dashed(list, outline, IM_COL32(12, 12, 14, 160), 4 * s, pattern);
    dashed(list, outline, ui::packed(ui::kTextDim, 0.9f), 2 * s, pattern);
    ui::drawIcon(list, ui::Icon::NotAllowed, ImVec2(editor.mousePos.x + 16 * s, editor.mousePos.y + 16 * s), 14 * s,
                 ui::badColour(1), 1.8f * s);
}

}  // namespace

bool toolActsOn(Tool tool, SelKind kind) {
    const std::vector<SelKind>& kinds = toolInfo(tool).actsOn;
    return kinds.empty() || std::ranges::count(kinds, kind);
}

Tool toolFor(SelKind kind) {
    switch (kind) {
        case SelKind::Node:
            return Tool::Traffic;
        case SelKind::Decal:
        case SelKind::Sign:
            return Tool::Roads;
        case SelKind::Prop:
            return Tool::Prop;
        case SelKind::Lane:
        case SelKind::Area:
            return Tool::Lanes;
        case SelKind::Pier:
            return Tool::Piers;
        case SelKind::Tunnel:
            return Tool::Tunnels;
        case SelKind::Barrier:
            return Tool::Barriers;
        case SelKind::None:
        case SelKind::Road:
        case SelKind::CurvePoint:
            break;
    }
    return Tool::Select;
}

void affordanceInput(Editor& editor) {
    Affordance& affordance = *editor.work->affordance;
    affordance.hit = {};
    if (editor.mode != EditorMode::Edit || editor.mouseOverUi || editor.drag.active) return;
    uint32_t junction = pickJunction(editor, editor.mouseRay()).id;
    if (!junction && editor.hover.kind == SelKind::Node && isIntersection(editor, editor.hover.id)) junction = editor.hover.id;
    if (junction) {
        affordance.junctionHover = junction;
        affordance.junctionHoverTime = ImGui::GetTime();
    }

    if (toolInfo(editor.tool).actsOn.empty()) return;
    const Hit hit = pickAny(editor, editor.mousePos);
    if (hit.kind == SelKind::None || toolActsOn(editor.tool, hit.kind)) return;
    if (editor.tool == Tool::Lanes && laneUnderPointer(editor)) return;
    if (hit.kind == SelKind::Node && !isIntersection(editor, hit.id)) return;
    affordance.hit = hit;
    affordance.tool = toolFor(hit.kind);
    affordance.time = ImGui::GetTime();
    ImGui::SetMouseCursor(ImGuiMouseCursor_NotAllowed);
}

uint32_t junctionBadgeNode(const Editor& editor) {
    if (editor.sel.kind == SelKind::Node && isIntersection(editor, editor.sel.id)) return editor.sel.id;
    return ImGui::GetTime() - editor.work->affordance->junctionHoverTime < kBadgeTime ? editor.work->affordance->junctionHover
                                                                                      : 0;
}

void overlayAffordance(Editor& editor, ImDrawList* list) {
    if (editor.work->affordance->hit.kind != SelKind::None) outlineAffordance(editor, list);
    const uint32_t id = junctionBadgeNode(editor);
    if (editor.mode != EditorMode::Edit || id == editor.work->junctionEditor->node || !isIntersection(editor, id)) return;
    glm::vec2 px;
    if (!editor.project(editor.network.node(id)->pos + glm::vec3(0, 0.5f, 0), px)) return;
    MapCallout badge;
    badge.key = "jbadge";
    badge.anchor = px;
    badge.badge = true;
    badge.node = id;
    addCallout(editor, std::move(badge));
}
