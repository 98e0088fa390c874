// Shaping the ground: with a brush, inside a drawn outline, and along a road.

#include <imgui.h>

#include <algorithm>
#include <unordered_set>

#include "editor/editor.h"
#include "editor/tools/outline.h"
#include "model/plane.h"

namespace {

constexpr float kBlendRate = 1.5f;    // how much faster flattening and smoothing work than raising
constexpr float kRoadMargin = 0.5f;   // m of ground beside a road that follows it in full
constexpr float kJunctionMargin = 4;  // m around changed ground in which junctions are rebuilt
constexpr int kSmoothPasses = 6;
constexpr float kSmoothStrength = 0.8f;

enum Target : int { kBrush, kArea, kRoad };

SculptMode exchanged(SculptMode mode) {
    if (mode == SculptMode::Raise) return SculptMode::Lower;
    return mode == SculptMode::Lower ? SculptMode::Raise : mode;
}

bool shiftHeld() { return ImGui::GetIO().KeyShift; }

void brushInput(Editor& editor, float dt) {
    if (ImGui::IsMouseClicked(0) && editor.groundCursorValid) {
        editor.pushUndo();
        editor.brushActive = true;
        editor.strokeHeight = editor.groundCursor.y;
    }
    if (editor.brushActive && !ImGui::IsMouseDown(0)) {
        editor.brushActive = false;
        editor.geoCache.decalsDirty = true;  // so that tunnels, which wait for the button, fit the new ground now
    }
    if (!editor.brushActive || !editor.groundCursorValid) return;

    const bool blends = editor.sculptMode == SculptMode::Flatten || editor.sculptMode == SculptMode::Smooth;
    const float metres = dt * editor.brushRate;
    editor.applyTerrain(sculptBrush(editor.network.terrain, inPlan(editor.groundCursor), editor.brushRadius,
                                    shiftHeld() ? exchanged(editor.sculptMode) : editor.sculptMode,
                                    blends ? std::min(kBlendRate * metres, 1.f) : metres, editor.strokeHeight));
}

// A click inside the outline works on it, one outside drops it.
void clickArea(Editor& editor) {
    if (polygonDistance(editor.terrainArea, inPlan(editor.terrainPressPoint)) <= 0)
        editor.terrainOnArea(editor.sculptMode, shiftHeld());
    else
        editor.terrainArea.clear();
}

void finishOutline(Editor& editor) {
    if (editor.terrainStroke.size() < 3) return;
    editor.terrainArea = editor.terrainStroke;
    glm::vec2 middle(0);
    for (const glm::vec2& corner : editor.terrainArea) middle += corner / float(editor.terrainArea.size());
    editor.flattenHeight = editor.network.terrain.heightAt(middle.x, middle.y);
}

void areaInput(Editor& editor) {
    const OutlineStep step =
        drawOutline(editor, {editor.terrainDragging, editor.terrainPressPos, editor.terrainPressPoint, editor.terrainStroke},
                    editor.groundCursorValid ? &editor.groundCursor : nullptr, editor.terrainLasso);
    if (step == OutlineStep::None) return;
    step == OutlineStep::Clicked ? clickArea(editor) : finishOutline(editor);
    editor.terrainStroke.clear();
}

void roadInput(Editor& editor) {
    if (editor.mouseOverUi) return;
    editor.hover = editor.pickRoad(editor.mouseRay(), 0);
    if (!ImGui::IsMouseClicked(0) || editor.hover.kind != SelKind::Road) return;
    editor.sel = editor.hover.sel();
    const bool conform = ImGui::GetIO().KeyAlt;
    editor.terrainOnRoad(editor.sel.id, conform       ? RoadTerrainOp::Conform
                                        : shiftHeld() ? RoadTerrainOp::Lower
                                                      : RoadTerrainOp::Raise);
}

bool holds(const TerrainRegion& region, const glm::vec3& p, float margin) {
    return p.x > region.minX - margin && p.x < region.maxX + margin && p.z > region.minZ - margin && p.z < region.maxZ + margin;
}

}  // namespace

void Editor::terrainToolInput(float dt) {
    groundCursorValid = !mouseOverUi && rayTerrain(mouseRay(), groundCursor);
    switch (terrainTarget) {
        case kBrush:
            return brushInput(*this, dt);
        case kArea:
            return areaInput(*this);
        case kRoad:
            return roadInput(*this);
    }
}

void Editor::terrainOnRoad(uint32_t id, RoadTerrainOp op) {
    const Road* road = network.road(id);
    if (!road || !geoCache.road(id)) return;
    const float halfWidth = road->profile.width() / 2 + kRoadMargin;
    pushUndo();
    for (const Curve& piece : openParts(id))
        applyTerrain(sculptRoad(network.terrain, piece, halfWidth, edgeFalloff, op, terrainStep));
}

void Editor::terrainOnArea(SculptMode sculpt, bool invert) {
    if (terrainArea.size() < 3) return;
    pushUndo();
    if (invert) sculpt = exchanged(sculpt);
    if (sculpt == SculptMode::Smooth) {
        for (int i = 0; i < kSmoothPasses; ++i)
            applyTerrain(sculptArea(network.terrain, terrainArea, edgeFalloff, sculpt, kSmoothStrength, 0));
        return;
    }
    const float amount = sculpt == SculptMode::Flatten ? 1 : terrainStep;
    applyTerrain(sculptArea(network.terrain, terrainArea, edgeFalloff, sculpt, amount, flattenHeight));
}

// What stands on the ground follows it: the piers of bridges, and the slopes beside junctions.
void Editor::applyTerrain(const TerrainRegion& changed) {
    if (!changed.changed) return;
    geoCache.invalidateTerrainRect(network.terrain, changed.minX, changed.minZ, changed.maxX, changed.maxZ);

    std::unordered_set<uint32_t> onPiers;
    for (const Pier& pier : network.piers) onPiers.insert(pier.road);
    for (const uint32_t id : onPiers) {
        const Road* road = network.road(id);
        const RoadGeo* geo = geoCache.road(id);
        if (!road || !geo) continue;
        const auto& samples = geo->curve.samples;
        const float margin = road->profile.width();
        if (std::any_of(samples.begin(), samples.end(), [&](const CurveSample& at) { return holds(changed, at.pos, margin); }))
            touchRoad(id);
    }
    for (const Node& node : network.nodes)
        if (holds(changed, node.pos, kJunctionMargin)) touchNode(node.id);
    dirty = true;
}
