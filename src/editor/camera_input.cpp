// Moving the camera, framing things with it, and handing the picture to the renderer.

#include <epoxy/gl.h>
// After epoxy, or GLFW would bring the system's OpenGL header.
#include <GLFW/glfw3.h>
#include <imgui.h>

#include <algorithm>
#include <cmath>
#include <glm/geometric.hpp>

#include "editor/commands.h"
#include "editor/scenario_light.h"
#include "editor/tools/scenario_tool.h"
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
            if (const Decal* decal = map.decal(sel.id); decal && editor.decalFrame(*decal, pos, forward, side, width))
                return {pos, 20};
            break;
        case SelKind::Prop:
            if (const Prop* prop = map.prop(sel.id)) return {prop->pos, 25};
            break;
        case SelKind::Sign:
            if (const Sign* sign = map.sign(sel.id); sign && editor.signFrame(*sign, pos, forward)) return {pos, 15};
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
    const bool drawsRoads = editor.tool == Tool::Roads && editor.roadsMode == 0;
    if (hover.kind == SelKind::Road) highlight.hoverRoad = hover.id;
    if (hover.kind == SelKind::Node && !drawsRoads) highlight.hoverNode = hover.id;
    if (hover.kind == SelKind::Prop) highlight.hoverProp = hover.id;
    return highlight;
}

}  // namespace

void Editor::render(int width, int height) {
    if (mode == EditorMode::Project) return clearToPaper(renderer, width, height);
    RenderSettings settings = viewSettings;
    settings.grid = viewSettings.grid && mode == EditorMode::Edit;
    settings.gridSpacing = gridSize;
    settings.time = glfwGetTime();
    settings.linework = linework;
    settings.blueprintDark = app && app->settings.blueprintDark;
    settings.semantic = semanticLook;
    settings.view2D = view2D;
    settings.levelCeiling = levelCeiling;
    applyScenarioLight(*this, settings);
    renderer.render(camera, width, height, network, geoCache, settings, highlightOf(*this),
                    toolPreviewShown ? &toolPreview : nullptr);
}

void Editor::cameraInput(float dt) {
    const bool leftOrbits = mode == EditorMode::View || spaceHeld;
    contextClick = false;
    if (!mouseOverUi && camDrag < 0 && !drag.active) {
        startCameraDrag(leftOrbits);
        wheelZoom();
    }
    if (leftOrbits && ImGui::IsMouseClicked(0)) camPressPos = mousePos;
    if (camDrag >= 0 && ImGui::IsMouseDown(camDrag)) dragCamera(leftOrbits);
    if (camDrag >= 0 && !ImGui::IsMouseDown(camDrag)) {
        contextClick = !camDragMoved && camDrag == 1 && !leftOrbits;
        camDrag = -1;
    }
    const ImGuiIO& io = ImGui::GetIO();
    if (!typing && !io.KeyCtrl && !io.KeySuper) cameraKeys(dt);
}

void Editor::startCameraDrag(bool leftOrbits) {
    const int order[] = {0, 1, 2};
    for (const int button : order) {
        if (button == 0 && !leftOrbits) continue;
        if (!ImGui::IsMouseClicked(button)) continue;
        camDrag = button;
        camDragMoved = false;
        camPressPos = mousePos;
        glm::vec3 grabbed;
        camPivotValid = cursorSurface(mouseRay(), grabbed);
        if (camPivotValid) camPivotY = grabbed.y;
        return;
    }
}

// Zooms towards what lies under the pointer, which stays where it is in the window.
void Editor::wheelZoom() {
    const ImGuiIO& io = ImGui::GetIO();
    const float turn = wheelSetsSpeed(*this) ? 0 : io.MouseWheel;
    if (turn != 0 && view2D) {
        glm::vec3 before, after;
        const bool had = rayPlane(mouseRay(), camera.target.y, before);
        camera.halfHeight = std::clamp(camera.halfHeight * std::pow(kWheelStep, turn), kMinHalfHeight, kMaxHalfHeight);
        if (had && rayPlane(mouseRay(), camera.target.y, after)) camera.target += before - after;
    } else if (turn != 0) {
        const float distance = std::clamp(camera.distance * std::pow(kWheelStep, turn), kMinDistance, kMaxDistance);
        const float reach = 8 * camera.distance;
        const auto near = [&](const glm::vec3& p) { return glm::distance(p, camera.target) < reach; };
        glm::vec3 centre;
        const Ray ray = mouseRay();
        if ((cursorSurface(ray, centre) && near(centre)) || (rayPlane(ray, camera.target.y, centre) && near(centre)))
            camera.target = centre + (camera.target - centre) * (distance / camera.distance);
        camera.distance = distance;
    }
    if (!view2D) camera.yaw += 0.06f * io.MouseWheelH;
}

void Editor::dragCamera(bool leftOrbits) {
    if (glm::distance(mousePos, camPressPos) > kDragThreshold) camDragMoved = true;
    if (!camDragMoved) return;
    if (camDrag == (leftOrbits ? 0 : 1) && !view2D) {
        camera.yaw -= kOrbitPerPixel * (mousePos.x - prevMousePos.x);
        camera.pitch = std::clamp(camera.pitch + kOrbitPerPixel * (mousePos.y - prevMousePos.y), kMinPitch, kMaxPitch);
    } else {
        panCamera();
    }
}

// The grabbed ground follows the pointer; near the horizon, where that would jump, the view slides by pixels.
void Editor::panCamera() {
    const float limit = view2D ? 2 * camera.halfHeight : 0.5f * camera.distance;
    const float planes[] = {camPivotValid ? camPivotY : camera.target.y, camera.target.y};
    for (const float y : planes) {
        glm::vec3 from, to;
        if (!rayPlane(rayAt(prevMousePos), y, from) || !rayPlane(mouseRay(), y, to)) continue;
        if (glm::distance(from, to) > limit) continue;
        camera.target += from - to;
        return;
    }
    const glm::vec2 moved = mousePos - prevMousePos;
    const float scale = (view2D ? 2 * camera.halfHeight : camera.distance) / std::max(viewportSize.y, 1.f);
    camera.target.x -= (std::cos(camera.yaw) * moved.x + std::sin(camera.yaw) * moved.y) * scale;
    camera.target.z += (std::sin(camera.yaw) * moved.x - std::cos(camera.yaw) * moved.y) * scale;
}

void Editor::cameraKeys(float dt) {
    const ImGuiIO& io = ImGui::GetIO();
    const bool arrows = !arrowsMoveSelection(*this);
    const auto held = [&](int key, int arrow = 0) { return float(io.KeysDown[key] || (arrow && arrows && io.KeysDown[arrow])); };
    const float fast = io.KeyShift ? 3.f : 1.f;
    const float right = held(GLFW_KEY_D, GLFW_KEY_RIGHT) - held(GLFW_KEY_A, GLFW_KEY_LEFT);

    if (view2D) {
        const float step = camera.halfHeight * 1.2f * dt * fast;
        camera.target.x += right * step;
        camera.target.z += (held(GLFW_KEY_S) - held(GLFW_KEY_W)) * step;
        if (arrows && ImGui::IsKeyPressed(GLFW_KEY_UP)) levelCeiling = std::min(levelCeiling + kLevelStep, topLevel() + 50);
        if (arrows && ImGui::IsKeyPressed(GLFW_KEY_DOWN))
            levelCeiling = std::max(levelCeiling - kLevelStep, std::floor(network.terrain.minH / kLevelStep) * kLevelStep - 10);
        return;
    }
    const float step = camera.distance * 0.9f * dt * fast;
    const float ahead = held(GLFW_KEY_W, GLFW_KEY_UP) - held(GLFW_KEY_S, GLFW_KEY_DOWN);
    const glm::vec3 forward(-std::sin(camera.yaw), 0, -std::cos(camera.yaw));
    const glm::vec3 sideways(std::cos(camera.yaw), 0, -std::sin(camera.yaw));
    camera.target += (forward * ahead + sideways * right) * step;
    camera.yaw += 1.6f * dt * (held(GLFW_KEY_Q) - held(GLFW_KEY_E));
    if (mode == EditorMode::View) {
        const float zoom = 1 + 1.5f * dt * (held(GLFW_KEY_X) - held(GLFW_KEY_Z));
        camera.distance = std::clamp(camera.distance * zoom, kMinDistance, kMaxDistance);
    }
}

void Editor::frameSelection() {
    const Framing framing = frameOf(*this, sel);
    if (framing.base <= 0) return;
    camera.target = framing.target;
    camera.distance = 1.6f * framing.base;
    if (view2D) camera.halfHeight = std::max(10.f, std::tan(camera.fov / 2) * camera.distance);
    camera.distance = std::min(camera.distance, kMaxDistance);  // from farther away, nothing of a large map would be drawn
}

void Editor::set2D(bool on) {
    if (on == view2D) return;
    view2D = camera.topDown = on;
    const float slope = std::tan(camera.fov / 2);
    if (on) {
        savedYaw = camera.yaw;
        savedPitch = camera.pitch;
        camera.halfHeight = std::max(10.f, slope * camera.distance);
        camera.yaw = 0;
        levelCeiling = topLevel();
        toast("2D view: WASD pans, Up/Down arrows change the level (5 m), B returns to 3D", 4);
    } else {
        camera.yaw = savedYaw;
        camera.pitch = savedPitch;
        camera.distance = std::max(10.f, camera.halfHeight / slope);
        toast("3D view", 4);
    }
}

float Editor::topLevel() const {
    float top = std::max(0.f, network.terrain.maxH);
    for (const NeighborWorld& next : neighbours) top = std::max(top, next.network->terrain.maxH);
    for (const Node& node : network.nodes) top = std::max(top, node.pos.y);
    for (const Road& road : network.roads)
        for (const glm::vec3& point : road.ctrl) top = std::max(top, point.y);
    for (const Prop& prop : network.props) top = std::max(top, prop.pos.y + 10);
    return std::ceil(top / kLevelStep) * kLevelStep + kLevelStep;
}
