// Joining a free road end to another road: first the end is chosen, then the place where it joins.

#include <GLFW/glfw3.h>
#include <imgui.h>

#include <string>

#include "editor/editor.h"
#include "editor/picking.h"
#include "editor/tools/lanes_modes.h"
#include "editor/tools/lanes_tool.h"
#include "model/number_text.h"
#include "topology/branches.h"

namespace {

void forgetEnd(LanesWork& lanes) {
    lanes.joinRoad = 0;
    lanes.joinEndB = true;
}

void chooseEnd(Editor& editor, bool clicked) {
    const Hit handle = pickHandle(editor, editor.mousePos, 0);
    if (handle.kind != SelKind::Node || editor.network.degree(handle.id) != 1) return;
    editor.hover = handle;
    if (!clicked) return;
    LanesWork& lanes = *editor.work->lanes;
    lanes.joinRoad = editor.network.roadsAt(handle.id).front();
    lanes.joinEndB = editor.network.road(lanes.joinRoad)->b == handle.id;
}

// The joined lanes run to the end of the road. Where it divides there, nothing goes on from them.
std::string joined(const Network& map, uint32_t split) {
    const std::string done = "The road now joins as lanes";
    const Road* trunk = map.road(map.node(split)->trunk);
    const Node* far = trunk ? map.node(otherEnd(*trunk, split)) : nullptr;
    if (!far || !far->split) return done;
    return done + ": they end at the lane split " + fixedNumber(map.roadCurve(*trunk).length, 0) + " m further on";
}

void joinRoads(Editor& editor, const Hit& target) {
    LanesWork& lanes = *editor.work->lanes;
    uint32_t node = 0;
    std::string error;
    edit(editor, [&](Network& map) {
        node = mergeRoadInto(map, lanes.joinRoad, lanes.joinEndB, target.id, target.s, &error);
        if (node) map.openTunnelJunctions(node);
        return node != 0;
    });
    editor.toast(node ? joined(editor.network, node) : error, 5);
    forgetEnd(lanes);
}

}  // namespace

bool choosingRoadEnd(const Editor& editor) {
    return editor.tool == Tool::Lanes && editor.lanesTool->mode == LanesMode::Join && !editor.work->lanes->joinRoad;
}

void roadJoinInput(Editor& editor, const Ray& ray) {
    LanesWork& lanes = *editor.work->lanes;
    if (ImGui::IsKeyPressed(GLFW_KEY_ESCAPE, false)) forgetEnd(lanes);
    if (editor.mouseOverUi) return;
    const bool clicked = ImGui::IsMouseClicked(0);
    if (!lanes.joinRoad) return chooseEnd(editor, clicked);
    if (!clicked) return;
    const Hit target = pickRoad(editor, ray, lanes.joinRoad);
    if (target.kind == SelKind::Road) joinRoads(editor, target);
}
