// Moving the camera, framing things with it, and handing the picture to the renderer.

#include <epoxy/gl.h>
// After epoxy, or GLFW would bring the system's OpenGL header.
#include <GLFW/glfw3.h>
#include <imgui.h>

#include <algorithm>
#include <cmath>
#include <glm/geometric.hpp>

#include "editor/camera_input.h"
#include "editor/commands.h"
#include "editor/drive/drive.h"
#include "editor/editor.h"
#include "editor/neighbours.h"
#include "editor/picking.h"
#include "editor/scenario_light.h"
#include "editor/tools/road_tool.h"
#include "editor/tools/scenario_tool.h"
#include "editor/tools/tool_preview.h"
#include "services/app_context.h"
#include "ui/theme.h"

namespace {

constexpr float kMinDistance = 2, kMaxDistance = 3000;      // m
constexpr float kMinHalfHeight = 3, kMaxHalfHeight = 3000;  // m
constexpr float kMinPitch = 0.034906585f, kMaxPitch = 1.553343f;
constexpr float kDragThreshold = 3;       // px before a press becomes a drag
constexpr float kOrbitPerPixel = 0.006f;  // rad
constexpr float kWheelStep = 0.88f;       // of the distance, per notch
constexpr float kLevelStep = 5;           // m

struct Framing {
    glm::vec3 target{0};
    float base = 0;  // m; 0 = there is nothing to frame
};

Framing frameNodes(const Network& map) {
    if (map.nodes.empty()) return {};
    glm::vec3 low = map.nodes.front().pos, high = low;
    for (const Node& node : map.nodes) {
        low = glm::min(low, node.pos);
        high = glm::max(high, node.pos);
    }
    return {(low + high) * 0.5f, std::max(60.f, 0.6f * glm::length(high - low))};
}

glm::vec3 middleOf(const Area& area, const Curve& curve) {
    glm::vec2 sum(0);
    for (const glm::vec2& p : area.pts) sum += p;
    const glm::vec2 middle = area.pts.empty() ? sum : sum / float(area.pts.size());
    const CurveSample at = curve.at(middle.x);
    return at.pos + at.side * middle.y;
}

// Where the selected element is, and how much around it to show.
Framing frameOf(Editor& editor, const Sel& sel) {
    Network& map = editor.network;
    const auto roadOf = [&](uint32_t id) { return editor.geoCache.road(id); };
    glm::vec3 pos, forward, side;
    float width;
    switch (sel.kind) {
        case SelKind::Node:
            if (const Node* node = map.node(sel.id)) return {node->pos, 40};
            break;
        case SelKind::Road:
        case SelKind::CurvePoint:
        case SelKind::Lane:
            if (const RoadGeo* road = roadOf(sel.id))
                return {road->curve.at(road->curve.length / 2).pos, std::max(30.f, 0.7f * road->curve.length)};
            break;
        case SelKind::Decal:
            if (const Decal* decal = map.decal(sel.id); decal && decalFrame(editor, *decal, pos, forward, side, width))
                return {pos, 20};
            break;
        case SelKind::Prop:
            if (const Prop* prop = map.prop(sel.id)) return {prop->pos, 25};
            break;
        case SelKind::Sign:
            if (const Sign* sign = map.sign(sel.id); sign && signFrame(editor, *sign, pos, forward)) return {pos, 15};
            break;
        case SelKind::Area:
            if (const Area* area = map.area(sel.id))
                if (const RoadGeo* road = roadOf(area->road)) return {middleOf(*area, road->curve), 25};
            break;
        default:
            break;
    }
    return frameNodes(map);
}

// The project view lies over the whole picture.
void clearToPaper(Renderer& renderer, int width, int height) {
    const ImVec4& paper = ui::blueprint().paper;
    glViewport(0, 0, width, height);
    glClearColor(paper.x, paper.y, paper.z, 1);
    glClear(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT);
    renderer.stats = {.reused = true};
}

Highlight highlightOf(Editor& editor) {
    Highlight highlight;
    const Sel& sel = editor.sel;
    if (sel.kind == SelKind::Road || sel.kind == SelKind::CurvePoint) highlight.road = sel.id;
    if (sel.kind == SelKind::Node) highlight.node = sel.id;
    if (sel.kind == SelKind::Prop) highlight.prop = sel.id;
    if (sel.kind == SelKind::Pier)
        if (const Pier* pier = editor.network.pier(sel.id)) highlight.road = pier->road;

    if (editor.mode != EditorMode::Edit) return highlight;
    const Hit& hover = editor.hover;
    const bool drawsRoads = editor.tool == Tool::Roads && editor.roadTool->roadsMode == RoadsMode::Roads;
    if (hover.kind == SelKind::Road) highlight.hoverRoad = hover.id;
    if (hover.kind == SelKind::Node && !drawsRoads) highlight.hoverNode = hover.id;
    if (hover.kind == SelKind::Prop) highlight.hoverProp = hover.id;
    return highlight;
}

void startCameraDrag(Editor& editor, bool leftOrbits) {
    const int order[] = {0, 1, 2};
    for (const int button : order) {
        if (button == 0 && !leftOrbits) continue;
        if (!ImGui::IsMouseClicked(button)) continue;
        editor.cameraDrag->camDrag = button;
        editor.cameraDrag->camDragMoved = false;
        editor.cameraDrag->camPressPos = editor.mousePos;
        glm::vec3 grabbed;
        editor.cameraDrag->camPivotValid = cursorSurface(editor, editor.mouseRay(), grabbed);
        if (editor.cameraDrag->camPivotValid) editor.cameraDrag->camPivotY = grabbed.y;
        return;
    }
}

// Zooms towards what lies under the pointer, which stays where it is in the window.
void wheelZoom(Editor& editor) {
    const ImGuiIO& io = ImGui::GetIO();
    const float turn = wheelSetsSpeed(editor) ? 0 : io.MouseWheel;
    if (turn != 0 && editor.view2D) {
        glm::vec3 before, after;
        const bool had = Editor::rayPlane(editor.mouseRay(), editor.camera.target.y, before);
        editor.camera.halfHeight =
            std::clamp(editor.camera.halfHeight * std::pow(kWheelStep, turn), kMinHalfHeight, kMaxHalfHeight);
        if (had && Editor::rayPlane(editor.mouseRay(), editor.camera.target.y, after)) editor.camera.target += before - after;
    } else if (turn != 0) {
        const float distance = std::clamp(editor.camera.distance * std::pow(kWheelStep, turn), kMinDistance, kMaxDistance);
        const float reach = 8 * editor.camera.distance;
        const auto near = [&](const glm::vec3& p) { return glm::distance(p, editor.camera.target) < reach; };
        glm::vec3 centre;
        const Ray ray = editor.mouseRay();
        if ((cursorSurface(editor, ray, centre) && near(centre)) ||
            (Editor::rayPlane(ray, editor.camera.target.y, centre) && near(centre)))
            editor.camera.target = centre + (editor.camera.target - centre) * (distance / editor.camera.distance);
        editor.camera.distance = distance;
    }
    if (!editor.view2D) editor.camera.yaw += 0.06f * io.MouseWheelH;
}

// The grabbed ground follows the pointer; near the horizon, where that would jump, the view slides by pixels.
void panCamera(Editor& editor) {
    const float limit = editor.view2D ? 2 * editor.camera.halfHeight : 0.5f * editor.camera.distance;
    const float planes[] = {editor.cameraDrag->camPivotValid ? editor.cameraDrag->camPivotY : editor.camera.target.y,
                            editor.camera.target.y};
    for (const float y : planes) {
        glm::vec3 from, to;
        if (!Editor::rayPlane(editor.rayAt(editor.prevMousePos), y, from) || !Editor::rayPlane(editor.mouseRay(), y, to))
            continue;
        if (glm::distance(from, to) > limit) continue;
        editor.camera.target += from - to;
        return;
    }
    const glm::vec2 moved = editor.mousePos - editor.prevMousePos;
    const float scale =
        (editor.view2D ? 2 * editor.camera.halfHeight : editor.camera.distance) / std::max(editor.viewportSize.y, 1.f);
    editor.camera.target.x -= (std::cos(editor.camera.yaw) * moved.x + std::sin(editor.camera.yaw) * moved.y) * scale;
    editor.camera.target.z += (std::sin(editor.camera.yaw) * moved.x - std::cos(editor.camera.yaw) * moved.y) * scale;
}

void dragCamera(Editor& editor, bool leftOrbits) {
    if (glm::distance(editor.mousePos, editor.cameraDrag->camPressPos) > kDragThreshold) editor.cameraDrag->camDragMoved = true;
    if (!editor.cameraDrag->camDragMoved) return;
    if (editor.cameraDrag->camDrag == (leftOrbits ? 0 : 1) && !editor.view2D) {
        editor.camera.yaw -= kOrbitPerPixel * (editor.mousePos.x - editor.prevMousePos.x);
        editor.camera.pitch =
            std::clamp(editor.camera.pitch + kOrbitPerPixel * (editor.mousePos.y - editor.prevMousePos.y), kMinPitch, kMaxPitch);
    } else {
        panCamera(editor);
    }
}

void cameraKeys(Editor& editor, float dt) {
    const ImGuiIO& io = ImGui::GetIO();
    const bool arrows = !arrowsMoveSelection(editor);
    const auto held = [&](int key, int arrow = 0) { return float(io.KeysDown[key] || (arrow && arrows && io.KeysDown[arrow])); };
    const float fast = io.KeyShift ? 3.f : 1.f;
    const float right = held(GLFW_KEY_D, GLFW_KEY_RIGHT) - held(GLFW_KEY_A, GLFW_KEY_LEFT);

    if (editor.view2D) {
        const float step = editor.camera.halfHeight * 1.2f * dt * fast;
        editor.camera.target.x += right * step;
        editor.camera.target.z += (held(GLFW_KEY_S) - held(GLFW_KEY_W)) * step;
        if (arrows && ImGui::IsKeyPressed(GLFW_KEY_UP))
            editor.levelCeiling = std::min(editor.levelCeiling + kLevelStep, topLevel(editor) + 50);
        if (arrows && ImGui::IsKeyPressed(GLFW_KEY_DOWN))
            editor.levelCeiling = std::max(editor.levelCeiling - kLevelStep,
                                           std::floor(editor.network.terrain.minH / kLevelStep) * kLevelStep - 10);
        return;
    }
    const float step = editor.camera.distance * 0.9f * dt * fast;
    const float ahead = held(GLFW_KEY_W, GLFW_KEY_UP) - held(GLFW_KEY_S, GLFW_KEY_DOWN);
    const glm::vec3 forward(-std::sin(editor.camera.yaw), 0, -std::cos(editor.camera.yaw));
    const glm::vec3 sideways(std::cos(editor.camera.yaw), 0, -std::sin(editor.camera.yaw));
    editor.camera.target += (forward * ahead + sideways * right) * step;
    editor.camera.yaw += 1.6f * dt * (held(GLFW_KEY_Q) - held(GLFW_KEY_E));
    if (editor.mode == EditorMode::View) {
        const float zoom = 1 + 1.5f * dt * (held(GLFW_KEY_X) - held(GLFW_KEY_Z));
        editor.camera.distance = std::clamp(editor.camera.distance * zoom, kMinDistance, kMaxDistance);
    }
}

}  // namespace

void Editor::render(int width, int height) {
    if (mode == EditorMode::Project) return clearToPaper(renderer, width, height);
    RenderSettings settings = viewSettings;
    const Drive* drive = work->driving->drive.get();
    settings.grid = viewSettings.grid && mode == EditorMode::Edit && !drive;
    settings.gridSpacing = roadTool->gridSize;
    settings.time = glfwGetTime();
    settings.linework = linework;
    settings.blueprintDark = app && app->settings.blueprintDark;
    settings.semantic = semanticLook;
    settings.view2D = view2D;
    settings.levelCeiling = levelCeiling;
    applyScenarioLight(*this, settings);
    renderer.render(camera, width, height, network, geoCache, settings, highlightOf(*this),
                    drive                             ? &drive->scene.boxes
                    : work->preview->toolPreviewShown ? &work->preview->toolPreview
                                                      : nullptr);
}

void cameraInput(Editor& editor, float dt) {
    const bool leftOrbits = editor.mode == EditorMode::View || editor.spaceHeld;
    editor.contextClick = false;
    if (!editor.mouseOverUi && editor.cameraDrag->camDrag < 0 && !editor.drag.active) {
        startCameraDrag(editor, leftOrbits);
        wheelZoom(editor);
    }
    if (leftOrbits && ImGui::IsMouseClicked(0)) editor.cameraDrag->camPressPos = editor.mousePos;
    if (editor.cameraDrag->camDrag >= 0 && ImGui::IsMouseDown(editor.cameraDrag->camDrag)) dragCamera(editor, leftOrbits);
    if (editor.cameraDrag->camDrag >= 0 && !ImGui::IsMouseDown(editor.cameraDrag->camDrag)) {
        editor.contextClick = !editor.cameraDrag->camDragMoved && editor.cameraDrag->camDrag == 1 && !leftOrbits;
        editor.cameraDrag->camDrag = -1;
    }
    const ImGuiIO& io = ImGui::GetIO();
    if (!editor.typing && !io.KeyCtrl && !io.KeySuper) cameraKeys(editor, dt);
}

void placeCameraFromEnvironment(Editor& editor) {
    const char* text = std::getenv("KORVANTIS_CAM");
    float x, y, z, yaw, pitch, distance;
    if (!text || std::sscanf(text, "%f,%f,%f,%f,%f,%f", &x, &y, &z, &yaw, &pitch, &distance) != 6) return;
    constexpr float kDegree = 0.017453292f;
    editor.camera.target = {x, y, z};
    editor.camera.yaw = yaw * kDegree;
    editor.camera.pitch = pitch * kDegree;
    editor.camera.distance = distance;
}

void frameSelection(Editor& editor) {
    const Framing framing = frameOf(editor, editor.sel);
    if (framing.base <= 0) return;
    editor.camera.target = framing.target;
    editor.camera.distance = 1.6f * framing.base;
    if (editor.view2D) editor.camera.halfHeight = std::max(10.f, std::tan(editor.camera.fov / 2) * editor.camera.distance);
    editor.camera.distance =
        std::min(editor.camera.distance, kMaxDistance);  // from farther away, nothing of a large map would be drawn
}

void set2D(Editor& editor, bool on) {
    if (on == editor.view2D) return;
    editor.view2D = editor.camera.topDown = on;
    const float slope = std::tan(editor.camera.fov / 2);
    if (on) {
        editor.cameraDrag->savedYaw = editor.camera.yaw;
        editor.cameraDrag->savedPitch = editor.camera.pitch;
        editor.camera.halfHeight = std::max(10.f, slope * editor.camera.distance);
        editor.camera.yaw = 0;
        editor.levelCeiling = topLevel(editor);
        editor.toast("2D view: WASD pans, Up/Down arrows change the level (5 m), B returns to 3D", 4);
    } else {
        editor.camera.yaw = editor.cameraDrag->savedYaw;
        editor.camera.pitch = editor.cameraDrag->savedPitch;
        editor.camera.distance = std::max(10.f, editor.camera.halfHeight / slope);
        editor.toast("3D view", 4);
    }
}

float topLevel(const Editor& editor) {
    float top = std::max(0.f, editor.network.terrain.maxH);
    for (const NeighborWorld& next : editor.work->neighbours->neighbours) top = std::max(top, next.network->terrain.maxH);
    for (const Node& node : editor.network.nodes) top = std::max(top, node.pos.y);
    for (const Road& road : editor.network.roads)
        for (const glm::vec3& point : road.ctrl) top = std::max(top, point.y);
    for (const Prop& prop : editor.network.props) top = std::max(top, prop.pos.y + 10);
    return std::ceil(top / kLevelStep) * kLevelStep + kLevelStep;
}
