// What the OpenDRIVE inspector points at, where a simulator that reads the export would put it.

#include <algorithm>

#include "editor/overlay/map_overlay.h"
#include "editor/overlay/map_pen.h"
#include "editor/panels/windows/odr_inspector.h"

namespace {

constexpr ImU32 kPicked = IM_COL32(120, 200, 255, 230);
constexpr ImU32 kHighlight = IM_COL32(255, 210, 90, 255), kLaneBorder = IM_COL32(255, 210, 90, 140);
constexpr double kLift = 0.15, kPointLift = 0.5;  // m

glm::vec3 mapPoint(const OdrRoad& road, double s, double t, double h) {
    const glm::dvec3 p = road.point(s, t, h);
    return {p.x, p.z, -p.y};
}

// One point per metre of the road, at the `t` that `across` gives for each `s`.
template <class Across>
void strokeAlong(const MapPen& pen, const OdrRoad& road, double from, double to, const Across& across, const Stroke& stroke) {
    const int pieces = std::max(int(to - from) + 1, 2);
    std::vector<glm::vec3> line;
    for (int i = 0; i <= pieces; ++i) {
        const double s = from + i * (to - from) / pieces;
        line.push_back(mapPoint(road, s, across(s), kLift));
    }
    pen.polyline(line, stroke);
}

void highlightLane(const MapPen& pen, const OdrRoad& road, const OdrInspector::Hover& hover) {
    const OdrLaneSection* section = road.section(hover.s0);
    if (!section || !section->lane(hover.lane)) return;
    const int inner = hover.lane > 0 ? hover.lane - 1 : hover.lane + 1;
    const auto stroke = [&](const auto& across, const Stroke& look) { strokeAlong(pen, road, hover.s0, hover.s1, across, look); };
    stroke([&](double s) { return road.laneMiddle(*section, hover.lane, s); }, {kHighlight, 6});
    for (const int border : {hover.lane, inner})
        stroke([&](double s) { return road.border(*section, border, s); }, {kLaneBorder, 1.5f});
}

void highlight(const MapPen& pen, const OdrRoad& road, const OdrInspector::Hover& hover) {
    switch (hover.kind) {
        case OdrInspector::Hover::WholeRoad:
            return strokeAlong(pen, road, 0, road.length, [](double) { return 0; }, {kHighlight, 4});
        case OdrInspector::Hover::Stretch:
            return strokeAlong(pen, road, hover.s0, hover.s1, [&](double) { return hover.t; }, {kHighlight, 5});
        case OdrInspector::Hover::Lane:
            return highlightLane(pen, road, hover);
        case OdrInspector::Hover::Point: {
            const glm::vec3 place = mapPoint(road, hover.s0, hover.t, kPointLift);
            pen.ring(place, 10, {kHighlight, 3});
            pen.dot(place, 4, kHighlight);
        }
    }
}

}  // namespace

void overlayOdr(Editor& editor, ImDrawList* list) {
    if (!editor.odrWindow->open || !editor.work->odrInspector || !editor.work->odrInspector->parsed ||
        editor.mode == EditorMode::Project)
        return;
    const MapPen pen{editor, list};
    const OdrInspector& inspector = *editor.work->odrInspector;
    if (const OdrRoad* road = inspector.parsed->road(inspector.pickedRoad))
        strokeAlong(pen, *road, 0, road->length, [](double) { return 0; }, {kPicked, 2.5f});
    if (const OdrRoad* road = inspector.parsed->road(inspector.hover.road)) highlight(pen, *road, inspector.hover);
}
