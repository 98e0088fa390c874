#include "editor/tools/outline.h"

#include <imgui.h>

#include <algorithm>
#include <glm/geometric.hpp>

#include "editor/editor.h"
#include "model/plane.h"

namespace {

constexpr float kClickReach = 4;        // px; a pointer that stayed nearer has clicked
constexpr float kClosestPoints = 0.5f;  // m, or half a terrain cell

void extend(std::vector<glm::vec2>& outline, const glm::vec2& press, const glm::vec2& cursor, bool freehand, float cell) {
    if (!freehand)
        outline = {press, {cursor.x, press.y}, cursor, {press.x, cursor.y}};
    else if (outline.empty() || glm::distance(outline.back(), cursor) > std::max(0.5f * cell, kClosestPoints))
        outline.push_back(cursor);
}

}  // namespace

void drawOutline(const Editor& editor, OutlineDrag drag, const glm::vec3* ground, bool freehand) {
    if (ground && ImGui::IsMouseClicked(0)) {
        drag.active = true;
        drag.pressPos = editor.mousePos;
        drag.pressPoint = *ground;
        drag.outline = {inPlan(*ground)};
    }
    if (drag.active && ground)
        extend(drag.outline, inPlan(drag.pressPoint), inPlan(*ground), freehand, editor.network.terrain.cell);
}

bool outlineDrawn(const Editor& editor, const OutlineDrag& drag, bool freehand) {
    if (glm::distance(editor.mousePos, drag.pressPos) >= kClickReach) return true;
    // A freehand line may well come back to where it began.
    const Terrain& terrain = editor.network.terrain;
    return freehand && std::any_of(drag.outline.begin(), drag.outline.end(), [&](const glm::vec2& p) {
               glm::vec2 px;
               return editor.project({p.x, terrain.heightAt(p.x, p.y), p.y}, px) &&
                      glm::distance(px, drag.pressPos) >= 2 * kClickReach;
           });
}
