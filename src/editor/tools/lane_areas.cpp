// Painted areas and raised islands, outlined point by point on one road.

#include <GLFW/glfw3.h>
#include <imgui.h>

#include <algorithm>
#include <glm/geometric.hpp>
#include <string>
#include <utility>

#include "editor/editor.h"
#include "editor/tools/lanes_modes.h"

namespace {

void editOutlineByKeys(Editor& editor) {
    Editor::AreaDraft& draft = editor.areaDraft;
    if (ImGui::IsKeyPressed(GLFW_KEY_ESCAPE, false)) draft = {};
    if (!editor.typing && !draft.pts.empty() && ImGui::IsKeyPressed(GLFW_KEY_BACKSPACE)) {
        draft.pts.pop_back();
        if (draft.pts.empty()) draft.road = 0;
    }
}

bool enterPressed() { return ImGui::IsKeyPressed(GLFW_KEY_ENTER, false) || ImGui::IsKeyPressed(GLFW_KEY_KP_ENTER, false); }

// Whether the pointer is on the outline's first point, which closes it.
bool onFirstPoint(const Editor& editor, const Profile& profile) {
    constexpr float kReach = 12;  // px
    const Editor::AreaDraft& draft = editor.areaDraft;
    const RoadGeo* geo = editor.geoCache.road(draft.road);
    if (!geo || draft.pts.size() < 3) return false;
    const glm::vec2 first = draft.pts.front();
    glm::vec2 px;
    return editor.project(geo->curve.pointAt(first.x, first.y, profile.heightAt(first.x, first.y)), px) &&
           glm::distance(px, editor.mousePos) < kReach;
}

}  // namespace

void areaInput(Editor& editor, const Ray& ray, bool clicked) {
    Editor::AreaDraft& draft = editor.areaDraft;
    editOutlineByKeys(editor);
    if (!editor.typing && draft.pts.size() >= 3 && enterPressed()) return editor.finishArea();

    if (draft.pts.empty()) {
        const Hit area = editor.pickArea(ray);
        if (area.kind == SelKind::Area) {
            editor.hover = area;
            if (clicked) editor.sel = {SelKind::Area, area.id, -1};
            return;
        }
    }
    const Hit hit = editor.pickRoad(ray, 0);
    const Road* road = hit.kind == SelKind::Road ? editor.network.road(hit.id) : nullptr;
    if (!road || road->profile.lanes.empty() || (!draft.pts.empty() && draft.road != road->id)) return;
    const Profile& profile = road->profile;
    draft.hover = {hit.s, std::clamp(hit.t, profile.edge(0, hit.s), profile.edge(laneCount(profile), hit.s))};
    draft.hoverValid = true;
    if (!clicked) return;
    if (onFirstPoint(editor, profile)) return editor.finishArea();
    draft.road = road->id;
    draft.pts.push_back(draft.hover);
}

void Editor::finishArea() {
    if (areaDraft.pts.size() < 3 || !network.road(areaDraft.road)) return;
    pushUndo();
    const AreaDraft draft = std::exchange(areaDraft, {});
    Area area;
    area.id = network.nextId++;
    area.road = draft.road;
    area.kind = areaKind;
    area.pts = draft.pts;
    network.areas.push_back(area);
    touchRoad(area.road);
    dirty = true;
    sel = {SelKind::Area, area.id, -1};
    toast(std::string(areaKindName(areaKind)) + " added", 3);
}
