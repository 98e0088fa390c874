// Measuring: distances, heights and radii between clicked points, and how far a driver sees along a lane.

#include <GLFW/glfw3.h>
#include <imgui.h>

#include <cmath>

#include "editor/editor.h"
#include "editor/layout.h"
#include "model/design_rules.h"
#include "ui/theme.h"
#include "ui/widgets.h"

namespace {

constexpr float kFarthestSight = 500;  // m
constexpr int kRuler = 0, kSight = 1;

void clearSight(Editor& editor) {
    editor.sightValid = false;
    editor.sightRoad = 0;
    editor.sightS = editor.sightLateral = editor.sightSpeed = editor.sightDistance = editor.stoppingDistance = 0;
    editor.sightDir = 1;
}

void lookAlong(Editor& editor, const Hit& lane) {
    clearSight(editor);
    const Road* road = lane.kind == SelKind::Lane ? editor.network.road(lane.id) : nullptr;
    const RoadGeo* geo = road ? editor.geoCache.road(lane.id) : nullptr;
    if (!geo || lane.index < 0 || lane.index >= int(road->profile.lanes.size())) return;

    const Lane& driven = road->profile.lanes[lane.index];
    editor.sightValid = true;
    editor.sightRoad = lane.id;
    editor.sightS = lane.s;
    editor.sightLateral = (road->profile.edge(lane.index, lane.s) + road->profile.edge(lane.index + 1, lane.s)) / 2;
    editor.sightDir = driven.dir < 0 ? -1 : 1;
    editor.sightSpeed = driven.speed > 0 ? driven.speed : designSpeed(*road);
    editor.sightDistance =
        design::sightDistance(editor.network, geo->curve, lane.s, editor.sightLateral, editor.sightDir, kFarthestSight);

    const glm::vec3 dir = geo->curve.at(lane.s).dir;
    const float level = std::hypot(dir.x, dir.z);
    const float grade = level > 1e-4f ? editor.sightDir * dir.y / level : 0;
    editor.stoppingDistance = design::stoppingSight(editor.sightSpeed, grade);
}

}  // namespace

void Editor::startMeasure() {
    measuring = !measuring;
    measureStartFrame = ImGui::GetFrameCount();
    measurePoints.clear();
    clearSight(*this);
    if (!measuring) return;
    endDraw();
    toast("Measuring: click points (3 for a radius); Backspace removes the last, Esc stops", 5);
}

void Editor::measureInput() {
    const ImGuiIO& io = ImGui::GetIO();
    if (!typing) {
        // The key that started measuring is still down in its own frame.
        const bool again = ImGui::IsKeyPressed(GLFW_KEY_M, false) && !io.KeyCtrl && ImGui::GetFrameCount() != measureStartFrame;
        if (again || ImGui::IsKeyPressed(GLFW_KEY_ESCAPE)) {
            measuring = false;
            return;
        }
        if (ImGui::IsKeyPressed(GLFW_KEY_BACKSPACE) && !measurePoints.empty()) measurePoints.pop_back();
    }
    measureHover = {};
    if (mouseOverUi) return;

    const Ray ray = mouseRay();
    const Hit lane = pickLane(ray);
    measureHover = lane.kind == SelKind::Lane ? lane : pickRoad(ray, 0);
    measureCursor = surfacePoint(ray, 0);
    if (!ImGui::IsMouseClicked(0)) return;
    if (measureMode == kSight)
        lookAlong(*this, lane);
    else
        measurePoints.push_back(measureCursor);
}

void Editor::uiMeasure() {
    if (!measuring) return;
    const float top = editorToolbarHeight() + ImGui::GetFrameHeight() + 8 * ui::dpi();
    ImGui::SetNextWindowPos(ImVec2(viewportSize.x / 2, top), ImGuiCond_Always, ImVec2(0.5f, 0));
    ImGui::SetNextWindowBgAlpha(0.95f);
    ImGui::Begin("##measurebar", nullptr,
                 ImGuiWindowFlags_NoDecoration | ImGuiWindowFlags_NoSavedSettings | ImGuiWindowFlags_NoFocusOnAppearing |
                     ImGuiWindowFlags_AlwaysAutoResize);
    if (ui::iconButton("ruler", ui::Icon::Ruler, "Distance, grade, radius", {}, measureMode == kRuler, "Click points on the map"))
        measureMode = kRuler;
    ImGui::SameLine();
    if (ui::iconButton(
            "sight", ui::Icon::Eye, "Sight distance", {}, measureMode == kSight,
            "Click a lane: how far a driver there sees along it (eye 1.08 m, an object 0.6 m high), against the stopping "
            "distance its speed needs")) {
        measureMode = kSight;
        measurePoints.clear();
    }
    ImGui::SameLine();
    if (ui::iconButton("clear", ui::Icon::Delete, nullptr, {}, false, "Clear the points")) {
        measurePoints.clear();
        clearSight(*this);
    }
    ImGui::SameLine();
    if (ui::iconButton("done", ui::Icon::Tick, "Done", {}, false, "Stop measuring (Esc)")) measuring = false;
    ImGui::End();
}
