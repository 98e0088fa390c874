// Outlines of areas and lanes, and the arrows that show which way a lane runs.

#include <algorithm>
#include <cmath>
#include <glm/trigonometric.hpp>

#include "editor/overlay/lane_previews.h"
#include "editor/overlay/map_overlay.h"
#include "editor/overlay/map_pen.h"
#include "editor/overlay/point_marks.h"
#include "ui/theme.h"

namespace {

void outlineArea(const MapPen& pen, const Sel& which) {
    constexpr float kWidth = 3;
    const Area* area = which.kind == SelKind::Area ? pen.editor.network.area(which.id) : nullptr;
    if (!area) return;
    const bool selected = pen.editor.sel.kind == SelKind::Area && pen.editor.sel.id == area->id;
    const ImU32 colour = selected ? kSelectedMark : hoverColour(pen.editor);
    pen.outlineRoadPoints(area->road, area->pts, true, {colour, kWidth});
}

void outlineSelectedLanes(const MapPen& pen) {
    const Editor& editor = pen.editor;
    if (editor.sel.kind == SelKind::Lane) pen.outlineLane(editor.sel.id, editor.sel.index, {kSelectedMark, 3});
    for (const Sel& lane : editor.selectedLanes)
        if (lane != editor.sel) pen.outlineLane(lane.id, lane.index, {kSelectedMark, 2});
}

// The camera's distance, or the one from which a view straight down would show as much.
float viewDistance(const Camera& camera) {
    return camera.topDown ? camera.halfHeight / std::tan(camera.fov / 2) : camera.distance;
}

struct LanePlace {
    CurveSample sample;
    glm::vec3 middle;
    int dir;
    float halfWidth;  // m, of the chevron
};

void drawChevron(const MapPen& pen, const LanePlace& at, const Stroke& stroke) {
    constexpr float kLongest = 1.2f;  // m
    const glm::vec3 ahead = at.sample.dir * (float(at.dir) * std::min(1.4f * at.halfWidth, kLongest));
    const glm::vec3 aside = at.sample.side * at.halfWidth, back = at.middle - 0.7f * ahead;
    glm::vec2 tip, right, left;
    const Editor& editor = pen.editor;
    if (!editor.project(at.middle + ahead, tip) || !editor.project(back + aside, right) || !editor.project(back - aside, left))
        return;
    for (const glm::vec2& wing : {right, left})
        pen.list->AddLine(ImVec2(wing.x, wing.y), ImVec2(tip.x, tip.y), stroke.colour, stroke.width * ui::dpi());
}

}  // namespace

void overlayLanes(Editor& editor, ImDrawList* list) {
    const MapPen pen{editor, list};
    outlineArea(pen, editor.hover.sel());
    outlineArea(pen, editor.sel);
    if (editor.tool == Tool::Lanes) drawAreaDraft(pen);
    if (editor.tool == Tool::Lanes || editor.sel.kind == SelKind::Lane) {
        outlineSelectedLanes(pen);
        if (editor.tool == Tool::Lanes) drawLanePreviews(pen);
        drawJoinMark(pen);
    }
}

void drawLaneArrows(const Editor& editor, ImDrawList* list, uint32_t id, int lane, float s0, float s1, uint32_t colour,
                    float thickness) {
    constexpr float kClosest = 6, kWidest = 1.1f, kNarrowest = 0.2f, kLift = 0.12f;  // m
    const RoadGeo* geo = editor.geoCache.road(id);
    const Road* road = editor.network.road(id);
    if (!geo || !road || lane < 0 || lane >= laneCount(road->profile)) return;
    const Profile& profile = road->profile;
    const MapPen pen{editor, list};

    const RoadSpan span = drivableSpan(*geo);
    const float step = std::max(0.05f * viewDistance(editor.camera), kClosest);
    // Those of neighbouring lanes interleave.
    const float first = std::max(span.s0, s0) + (lane % 2 ? 0.25f : 0.75f) * step, end = std::min(span.s1, s1);
    for (int i = 0; first + i * step < end; ++i) {
        const float s = first + i * step;
        const float left = profile.edge(lane, s), right = profile.edge(lane + 1, s), middle = (left + right) / 2;
        const float halfWidth = std::min(0.32f * (right - left), kWidest);
        if (halfWidth < kNarrowest) continue;
        const glm::vec3 place = surfacePlace(*geo, profile, s, middle, kLift);
        if (const int dir = profile.lanes[lane].dir)
            drawChevron(pen, {geo->curve.at(s), place, dir, halfWidth}, {colour, thickness});
        else
            pen.dot(place, thickness + 0.5f, colour);
    }
}
