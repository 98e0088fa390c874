// Dropping the car: until the click, it is shown where it would stand.

#include <GLFW/glfw3.h>
#include <imgui.h>

#include <algorithm>
#include <cmath>
#include <glm/trigonometric.hpp>
#include <optional>

#include "editor/drive/drive.h"
#include "editor/editor.h"
#include "editor/overlay/map_pen.h"
#include "editor/picking.h"
#include "editor/tool_table.h"
#include "editor/tools/tool_preview.h"
#include "model/plane.h"
#include "model/terrain_grid.h"
#include "ui/theme.h"

namespace {

struct CarPlace {
    glm::vec3 at{0};
    float heading = 0;
    glm::vec2 slope{0};  // rise per metre ahead and to the right
};

// The lane nearest to a place across the road, of those that `wanted` accepts; -1 = none.
template <class Wanted>
int nearestLane(const Profile& profile, float s, float t, const Wanted& wanted) {
    int nearest = -1;
    float least = INFINITY;
    for (int i = 0; i < laneCount(profile); ++i) {
        const float away = std::max({profile.edge(i, s) - t, t - profile.edge(i + 1, s), 0.f});
        if (away >= least || !wanted(i)) continue;
        nearest = i;
        least = away;
    }
    return nearest;
}

// In the middle of the lane that was hit, or of the next one that has room for a car, facing the way of its traffic.
CarPlace onLane(const Profile& profile, const Curve& curve, const Hit& hit) {
    constexpr float kRoom = 2.2f;  // m
    const auto hasRoom = [&](int i) {
        const Lane& lane = profile.lanes[i];
        return trafficLane(lane) || (lane.type != LaneType::Barrier && profile.laneWidthAt(i, hit.s) >= kRoom);
    };
    const int lane = nearestLane(profile, hit.s, hit.t, hasRoom);
    const float t = lane < 0 ? hit.t : profile.laneMiddle(lane, hit.s);
    const int directed = nearestLane(profile, hit.s, t, [&](int i) { return profile.lanes[i].dir != 0; });
    const float dir = directed < 0 ? 1 : float(profile.lanes[directed].dir);

    const auto surface = [&](float s, float aside) { return curve.pointAt(s, aside, profile.heightAt(s, aside)); };
    const glm::vec3 ahead = surface(hit.s + 1, t) - surface(hit.s - 1, t),
                    right = surface(hit.s, t + 0.5f) - surface(hit.s, t - 0.5f);
    return {surface(hit.s, t), headingAlong(dir * curve.at(hit.s).dir),
            dir * glm::vec2(ahead.y / glm::length(inPlan(ahead)), right.y)};
}

CarPlace onGround(const Terrain& terrain, const glm::vec3& at, float heading) {
    const CarPose car{at, heading};
    const auto rise = [&](const glm::vec2& way) {
        return terrain.heightAt(at.x + way.x / 2, at.z + way.y / 2) - terrain.heightAt(at.x - way.x / 2, at.z - way.y / 2);
    };
    return {at, heading, {rise(car.forward()), rise(car.right())}};
}

std::optional<CarPlace> placeUnderPointer(const Editor& editor) {
    constexpr float kSameSurface = 1;  // m
    const Ray ray = editor.mouseRay();
    glm::vec3 at;
    if (!cursorSurface(editor, ray, at) || !onTerrain(editor.network.terrain, at)) return {};
    // A hill may hide a road.
    const Hit hit = pickRoad(editor, ray, 0);
    const Road* road =
        hit.kind == SelKind::Road && glm::distance(hit.point, at) < kSameSurface ? editor.network.road(hit.id) : nullptr;
    if (road) return onLane(road->profile, editor.geoCache.road(road->id)->curve, hit);
    return onGround(editor.network.terrain, at, editor.camera.topDown ? 0 : -editor.camera.yaw);
}

void showCar(ToolPreview& preview, const CarPlace& place) {
    Car car;
    car.pos = place.at + kRideHeight * kUp;
    car.heading = place.heading;
    CarBodyPose pose;
    pose.ground = glm::atan(place.slope);
    DriveScene scene;
    scene.addCar(findCarModels(), place.slope, car, pose);
    preview.mesh = std::move(scene.boxes);
    preview.mesh.instances = std::move(scene.models);
    preview.shown = true;
}

}  // namespace

void beginDropCar(Editor& editor) {
    stopTool(editor);
    editor.work->driving->dropping = true;
    if (editor.mode == EditorMode::View) editor.mode = EditorMode::Edit;
    editor.toast("Click a spot on the map to drop the car (Esc cancels)", 5);
}

void dropCarInput(Editor& editor) {
    if (ImGui::IsKeyPressed(GLFW_KEY_ESCAPE, false)) {
        editor.work->driving->dropping = false;
        editor.toastSeconds = 0;  // it still asks for a click
        return;
    }
    if (editor.mouseOverUi || editor.spaceHeld) return;
    const std::optional<CarPlace> place = placeUnderPointer(editor);
    if (place) showCar(*editor.work->preview, *place);
    if (!ImGui::IsMouseClicked(0)) return;
    if (!place) return editor.toast("Drop the car on the map", 2);
    editor.toastSeconds = 0;
    startDrive(editor, place->at, place->heading, 0);
}

void overlayDropCar(Editor& editor, ImDrawList* list) {
    if (!editor.work->driving->dropping || editor.mouseOverUi) return;
    const float s = ui::dpi();
    const bool fits = editor.work->preview->shown;
    MapPen{editor, list}.drawLabel(ImVec2(editor.mousePos.x + 16 * s, editor.mousePos.y + 12 * s), fits ? kGoMark : kStopMark,
                                   fits ? "Click to drop the car (Esc cancels)" : "Drop the car on the map (Esc cancels)");
}
