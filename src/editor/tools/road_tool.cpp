// Drawing roads: every click ends a segment, and the next one starts there.
//
// The segment in progress is a real road of the map from its first click on, so that junctions and markings show what will
// come of it. Its free end follows the pointer until a click fixes it.

#include <GLFW/glfw3.h>
#include <imgui.h>

#include <algorithm>
#include <cmath>
#include <glm/common.hpp>
#include <glm/geometric.hpp>
#include <utility>

#include "document/map_diff.h"
#include "editor/editor.h"
#include "editor/touch.h"
#include "model/plane.h"
#include "model/terrain_grid.h"

namespace {

constexpr float kGhostReach = 14;           // px
constexpr float kRoadEndReach = 3;          // m from a road's end that still mean its node
constexpr float kMapEdgeReach = 3;          // m
constexpr float kAngleStep = 0.261799388f;  // 15 degrees
constexpr float kShortestAim = 0.1f;        // m; a nearer pointer gives no direction
constexpr float kSamePlace = 0.5f;          // m

float heightFor(const Editor& editor, const glm::vec3& p) {
    return editor.drawHeight + (editor.drawOnTerrain ? editor.network.terrain.heightAt(p.x, p.z) : 0);
}

// Where the part of the segment that follows the pointer begins.
glm::vec3 anchorOf(const Editor& editor) {
    if (!editor.drawBends.empty()) return editor.drawBends.back();
    const Node* from = editor.network.node(editor.drawFrom);
    return from ? from->pos : editor.drawCursor;
}

glm::vec3 snapAngle(const Editor& editor, const glm::vec3& anchor, const glm::vec3& p) {
    const float dx = p.x - anchor.x, dz = p.z - anchor.z;
    float length = std::hypot(dx, dz);
    if (length <= kShortestAim) return p;
    const float angle = std::round(std::atan2(dz, dx) / kAngleStep) * kAngleStep;
    const float grid = editor.gridSize;
    if (editor.snapGrid && grid > 0) length = std::max(std::round(length / grid) * grid, grid);
    return {anchor.x + length * std::cos(angle), p.y, anchor.z + length * std::sin(angle)};
}

glm::vec3 keepOnMap(const Terrain& terrain, const glm::vec3& p) {
    const Extent map = extentOf(terrain);
    const glm::vec2 place = snapToBoundary(terrain, glm::clamp(inPlan(p), map.min, map.max), kMapEdgeReach);
    return {place.x, p.y, place.y};
}

// The place under the pointer where there is no node or road, moved to what the snapping options offer.
glm::vec3 freePoint(Editor& editor) {
    glm::vec3 point = editor.drawCursor;  // stays where the pointer looks into the sky
    if (editor.drawOnTerrain)
        editor.rayTerrain(editor.mouseRay(), point);
    else
        Editor::rayPlane(editor.mouseRay(), editor.drawHeight, point);
    point = editor.snapXZ(point);
    point.y = heightFor(editor, point);
    if (editor.drawing && !ImGui::GetIO().KeyAlt) {
        // Guides first: most roads don't run in steps of 15 degrees, and could never be continued otherwise.
        const glm::vec3 anchor = anchorOf(editor);
        if (!editor.drawGuides(anchor, point) && editor.snapAngle) point = snapAngle(editor, anchor, point);
    }
    point = keepOnMap(editor.network.terrain, point);
    point.y = heightFor(editor, point);
    return point;
}

Hit nodeHit(const Network& map, uint32_t id) {
    Hit hit;
    const Node* node = map.node(id);
    if (node) hit = {SelKind::Node, id, -1, node->pos};
    return hit;
}

// What a click would join: a node, or a road between its ends.
Hit pickJoint(const Editor& editor) {
    const Hit handle = editor.pickHandle(editor.mousePos, editor.drawNode);
    if (handle.kind == SelKind::Node) return handle;
    Hit hit = editor.pickRoad(editor.mouseRay(), editor.drawRoad);
    const RoadGeo* geo = hit.kind == SelKind::Road ? editor.geoCache.road(hit.id) : nullptr;
    const Road* road = geo ? editor.network.road(hit.id) : nullptr;
    if (!road) return {};
    if (hit.s < kRoadEndReach) return nodeHit(editor.network, road->a);
    if (hit.s > geo->curve.length - kRoadEndReach) return nodeHit(editor.network, road->b);
    hit.point = geo->curve.at(hit.s).pos;
    return hit;
}

void aim(Editor& editor) {
    editor.guideActive = false;
    editor.hoveredGhost = editor.mouseOverUi ? -1 : editor.ghostAt(editor.mousePos, kGhostReach);
    Hit hit;
    if (editor.hoveredGhost >= 0) {
        editor.drawCursor = editor.ghosts[editor.hoveredGhost].pos;
    } else {
        hit = pickJoint(editor);
        editor.drawCursor = hit.kind != SelKind::None ? hit.point : freePoint(editor);
    }
    if (editor.mouseOverUi) hit = {};
    editor.drawHit = editor.hover = hit;
}

// A pointer at rest must not keep the junctions around it rebuilding.
void movePreview(Editor& editor) {
    Node* end = editor.network.node(editor.drawNode);
    Road* road = editor.network.road(editor.drawRoad);
    if (!end || !road) return;
    Road next = *road;
    next.ctrl = editor.drawBends;
    next.profile = editor.drawProfile;
    next.profile.fixup();
    if (end->pos == editor.drawCursor && sameRoad(*road, next)) return;
    end->pos = editor.drawCursor;
    *road = std::move(next);
    editor.touchRoad(road->id);
}

// The node that a click joins: the one it hit, or a new one that divides a road. 0 on free ground.
uint32_t jointNode(Editor& editor) {
    const Hit& hit = editor.drawHit;
    if (hit.kind == SelKind::Node) return hit.id;
    if (hit.kind != SelKind::Road) return 0;
    const uint32_t node = editor.network.splitRoad(hit.id, hit.s);
    touchRoadsAt(editor, node);
    return node;
}

void startSegment(Editor& editor, uint32_t from) {
    Network& map = editor.network;
    editor.drawing = true;
    editor.drawFrom = from;
    editor.drawBends.clear();
    editor.drawNode = map.addNode(editor.drawCursor);
    Road road = editor.drawTemplate;
    road.id = editor.drawRoad = map.nextId++;
    road.a = from;
    road.b = editor.drawNode;
    road.ctrl.clear();
    road.profile.fixup();
    map.roads.push_back(std::move(road));
    editor.touchRoad(editor.drawRoad);
}

void startRoad(Editor& editor) {
    editor.pushUndo();
    uint32_t from = jointNode(editor);
    if (!from) from = editor.network.addNode(editor.drawCursor);
    if (const int ghost = editor.hoveredGhost; ghost >= 0) {
        editor.bindNode(from, ghost);
        editor.drawProfile = continuationProfile(editor.ghosts[ghost].point, true);
        editor.toast("Continuing " + editor.ghosts[ghost].worldName + "'s road (profile matched)", 4);
    }
    startSegment(editor, from);
}

bool clickedStart(const Editor& editor) {
    if (editor.drawHit.kind == SelKind::Node && editor.drawHit.id == editor.drawFrom) return true;
    const Node* from = editor.network.node(editor.drawFrom);
    return editor.drawBends.empty() && from && glm::distance(from->pos, editor.drawCursor) <= kSamePlace;
}

// Gives the segment its end. `joined` tells whether it met something that was there before.
uint32_t fixEnd(Editor& editor, bool& joined) {
    Network& map = editor.network;
    const uint32_t joint = jointNode(editor);
    joined = joint || editor.hoveredGhost >= 0;
    if (joint) {
        map.road(editor.drawRoad)->b = joint;
        map.removeNode(editor.drawNode);
        return joint;
    }
    if (editor.hoveredGhost >= 0) {
        editor.bindNode(editor.drawNode, editor.hoveredGhost);
        map.road(editor.drawRoad)->profile = continuationProfile(editor.ghosts[editor.hoveredGhost].point, false);
    }
    return editor.drawNode;
}

void finishSegment(Editor& editor) {
    if (!editor.network.road(editor.drawRoad)) return editor.endDraw();
    editor.pushUndo();
    bool joined = false;
    const uint32_t end = fixEnd(editor, joined);
    for (const uint32_t node : {end, editor.drawFrom})
        if (editor.network.openTunnelJunctions(node) > 0) touchRoadsAt(editor, node);
    editor.touchRoad(editor.drawRoad);
    editor.sel = {SelKind::Road, editor.drawRoad, -1};

    editor.drawing = false;
    editor.drawFrom = editor.drawNode = editor.drawRoad = 0;
    editor.drawBends.clear();
    const ImGuiIO& io = ImGui::GetIO();
    if (!joined || io.KeyCtrl || io.KeySuper) startSegment(editor, end);
}

void click(Editor& editor) {
    if (!editor.drawing) return startRoad(editor);
    const bool bendIsDue = editor.drawCurve && editor.drawBends.empty();
    if (ImGui::GetIO().KeyShift || bendIsDue) return editor.drawBends.push_back(editor.drawCursor);
    if (clickedStart(editor)) return editor.endDraw();
    finishSegment(editor);
}

}  // namespace

void Editor::drawToolInput() {
    if (mouseOverUi && !drawing) {
        drawHit = {};
        return;
    }
    aim(*this);
    if (drawing) movePreview(*this);
    if (mouseOverUi) return;

    if (ImGui::IsMouseClicked(0)) click(*this);
    if (!drawing) return;
    if (!typing && ImGui::IsKeyPressed(GLFW_KEY_BACKSPACE) && !drawBends.empty()) drawBends.pop_back();
    if (contextClick || (!typing && ImGui::IsKeyPressed(GLFW_KEY_ENTER))) endDraw();
}

void Editor::endDraw() {
    if (!drawing) return;
    touchRoad(drawRoad);
    network.removeRoad(drawRoad, true);
    if (network.node(drawNode) && network.degree(drawNode) == 0) network.removeNode(drawNode);
    if (network.node(drawFrom)) touchNode(drawFrom);
    drawing = false;
    drawFrom = drawNode = drawRoad = 0;
    drawBends.clear();
}
