// Measuring: distances, heights and radii between clicked points, and how far a driver sees along a lane.

#include <GLFW/glfw3.h>
#include <imgui.h>

#include <cmath>
#include <glm/geometric.hpp>

#include "editor/camera_input.h"
#include "editor/editor.h"
#include "editor/layout.h"
#include "editor/panels/screen.h"
#include "editor/picking.h"
#include "editor/tools/lanes_tool.h"
#include "editor/tools/measure_tool.h"
#include "editor/tools/road_tool.h"
#include "model/design_rules.h"
#include "ui/theme.h"
#include "ui/widgets.h"

namespace {

constexpr float kFarthestSight = 500;  // m

void clearSight(Measured& measured) {
    measured.sightValid = false;
    measured.sightRoad = 0;
    measured.sightS = measured.sightLateral = measured.sightSpeed = measured.sightDistance = measured.stoppingDistance = 0;
    measured.sightDir = 1;
}

void lookAlong(Editor& editor, const Hit& lane) {
    Measured& measured = *editor.work->measured;
    clearSight(measured);
    const Road* road = lane.kind == SelKind::Lane ? editor.network.road(lane.id) : nullptr;
    const RoadGeo* geo = road ? editor.geoCache.road(lane.id) : nullptr;
    if (!geo || lane.index < 0 || lane.index >= int(road->profile.lanes.size())) return;

    const Lane& driven = road->profile.lanes[lane.index];
    measured.sightValid = true;
    measured.sightRoad = lane.id;
    measured.sightS = lane.s;
    measured.sightLateral = road->profile.laneMiddle(lane.index, lane.s);
    measured.sightDir = driven.dir < 0 ? -1 : 1;
    measured.sightSpeed = driven.speed > 0 ? driven.speed : designSpeed(*road);
    measured.sightDistance =
        design::sightDistance(editor.network, geo->curve, lane.s, measured.sightLateral, measured.sightDir, kFarthestSight);

    const glm::vec3 dir = geo->curve.at(lane.s).dir;
    const float level = std::hypot(dir.x, dir.z);
    const float grade = level > 1e-4f ? measured.sightDir * dir.y / level : 0;
    measured.stoppingDistance = design::stoppingSight(measured.sightSpeed, grade);
}

bool clicked(const Editor& editor) {
    if (editor.spaceHeld) return false;
    return editor.mode == EditorMode::View ? clickedInView(editor) : ImGui::IsMouseClicked(0);
}

}  // namespace

void startMeasure(Editor& editor) {
    MeasureTool& tool = *editor.measureTool;
    tool.measuring = !tool.measuring;
    Measured& measured = *editor.work->measured;
    measured.startFrame = ImGui::GetFrameCount();
    measured.points.clear();
    clearSight(measured);
    if (!tool.measuring) return;
    endDraw(editor);
    editor.toast("Measuring: click points (3 for a radius); Backspace removes the last, Esc stops", 5);
}

void measureInput(Editor& editor) {
    const ImGuiIO& io = ImGui::GetIO();
    Measured& measured = *editor.work->measured;
    if (!editor.typing) {
        // The key that started measuring is still down in its own frame.
        const bool again = ImGui::IsKeyPressed(GLFW_KEY_M, false) && !io.KeyCtrl && ImGui::GetFrameCount() != measured.startFrame;
        if (again || ImGui::IsKeyPressed(GLFW_KEY_ESCAPE)) {
            editor.measureTool->measuring = false;
            return;
        }
        if (ImGui::IsKeyPressed(GLFW_KEY_BACKSPACE) && !measured.points.empty()) measured.points.pop_back();
    }
    measured.hover = {};
    if (editor.mouseOverUi) return;

    const Ray ray = editor.mouseRay();
    const Hit lane = pickLane(editor, ray);
    measured.hover = lane.kind == SelKind::Lane ? lane : pickRoad(editor, ray, 0);
    measured.cursor = surfacePoint(editor, ray, 0);
    if (!clicked(editor)) return;
    if (editor.measureTool->mode == MeasureMode::Sight)
        lookAlong(editor, lane);
    else
        measured.points.push_back(measured.cursor);
}

void uiMeasure(Editor& editor) {
    MeasureTool& tool = *editor.measureTool;
    if (!tool.measuring) return;
    Measured& measured = *editor.work->measured;
    const float top = editorToolbarHeight() + ImGui::GetFrameHeight() + 8 * ui::dpi();
    ImGui::SetNextWindowPos(ImVec2(editor.viewportSize.x / 2, top), ImGuiCond_Always, ImVec2(0.5f, 0));
    ImGui::SetNextWindowBgAlpha(0.95f);
    ImGui::Begin("##measurebar", nullptr,
                 ImGuiWindowFlags_NoDecoration | ImGuiWindowFlags_NoSavedSettings | ImGuiWindowFlags_NoFocusOnAppearing |
                     ImGuiWindowFlags_AlwaysAutoResize);
    if (ui::iconButton("ruler", ui::Icon::Ruler, "Distance, grade, radius", {}, tool.mode == MeasureMode::Ruler,
                       "Click points on the map"))
        tool.mode = MeasureMode::Ruler;
    ImGui::SameLine();
    if (ui::iconButton(
            "sight", ui::Icon::Eye, "Sight distance", {}, tool.mode == MeasureMode::Sight,
            "Click a lane: how far a driver there sees along it (eye 1.08 m, an object 0.6 m high), against the stopping "
            "distance its speed needs")) {
        tool.mode = MeasureMode::Sight;
        measured.points.clear();
    }
    ImGui::SameLine();
    if (ui::iconButton("clear", ui::Icon::Delete, nullptr, {}, false, "Clear the points")) {
        measured.points.clear();
        clearSight(measured);
    }
    ImGui::SameLine();
    if (ui::iconButton("done", ui::Icon::Tick, "Done", {}, false, "Stop measuring (Esc)")) tool.measuring = false;
    ImGui::End();
}
