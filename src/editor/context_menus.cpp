// The menu at a right click: the most common edits of what was clicked.

#include <GLFW/glfw3.h>
#include <imgui.h>

#include <cstdio>

#include "editor/context_menus.h"
#include "editor/delete.h"
#include "editor/edit_points.h"
#include "editor/editor.h"
#include "editor/selection.h"
#include "editor/tools/road_tool.h"
#include "editor/touch.h"
#include "model/sign_catalogue.h"
#include "ui/fonts.h"

namespace {

bool item(const char* label, const char* shortcut = nullptr, bool enabled = true) {
    return ImGui::MenuItem(label, shortcut, false, enabled);
}

// The same, for an edit that leaves its undo step to the caller.
bool edit(Editor& editor, const char* label, const char* shortcut = nullptr, bool enabled = true) {
    if (!item(label, shortcut, enabled)) return false;
    editor.pushUndo();
    return true;
}

void deleteItem(Editor& editor, const char* label) {
    if (item(label, "Del")) deleteHit(editor, editor.work->contextMenu->contextHit);
}

void pointsMenu(Editor& editor) {
    using Op = BulkOp;
    ImGui::TextDisabled("%d points selected", int(editor.selectedPoints.size()));
    ImGui::Separator();
    char raise[32], lower[32];
    std::snprintf(raise, sizeof raise, "Raise %.2f m", editor.pointEdits->bulkStep);
    std::snprintf(lower, sizeof lower, "Lower %.2f m", editor.pointEdits->bulkStep);
    const struct {
        const char* label;
        Op op;
        float amount = 0;
    } operations[] = {
        {raise, Op::Raise, editor.pointEdits->bulkStep},
        {lower, Op::Raise, -editor.pointEdits->bulkStep},
        {"Level to average height", Op::Level},
        {"Even grade (first to last)", Op::EvenGrade},
        {"Smooth heights", Op::Smooth},
        {"Snap to terrain", Op::OnTerrain},
        {"Straighten (align to first-last line)", Op::Straighten},
    };
    for (const auto& [label, op, amount] : operations) {
        if (item(label)) bulkOp(editor, op, amount);
    }
    ImGui::Separator();
    if (edit(editor, "Delete selected points", "Del")) deletePoints(editor, editor.selectedPoints);
    if (item("Deselect")) editor.clearSelection();
}

void controlMenu(Editor& editor, Node& node) {
    if (!ImGui::BeginMenu("Control")) return;
    for (int i = 0; i < kJunctionControlCount; ++i) {
        const auto control = JunctionControl(i);
        if (!ImGui::MenuItem(junctionControlName(control), nullptr, node.control == control)) continue;
        editor.pushUndo();
        node.control = control;
        touchRoadsAt(editor, node.id);
    }
    ImGui::EndMenu();
}

void dissolve(Editor& editor, uint32_t node) {
    if (!dissolveNode(editor, node)) {
        editor.dropUndo();
        editor.toast("These two roads cannot become one", 3);
    }
    editor.clearSelection();
}

void nodeMenu(Editor& editor) {
    Node* node = editor.network.node(editor.work->contextMenu->contextHit.id);
    if (!node) return ImGui::CloseCurrentPopup();
    const uint32_t id = node->id;
    const int degree = editor.network.degree(id);
    ImGui::TextDisabled(degree < 3 ? "Road point #%u  (%d roads)" : "Intersection #%u  (%d roads)", id, degree);
    ImGui::Separator();
    if (degree > 2) controlMenu(editor, *node);
    if (degree == 2 && edit(editor, "Dissolve (join roads)")) return dissolve(editor, id);
    if (edit(editor, "Detach roads", nullptr, degree > 1)) return detachNode(editor, id);
    if (edit(editor, "Snap to terrain")) {
        node->pos.y = editor.network.terrain.heightAt(node->pos.x, node->pos.z);
        editor.touchNode(id);
        keepPlaces(editor);
    }
    deleteItem(editor, degree > 2 ? "Delete intersection" : "Delete point");
}

void splitRoad(Editor& editor, const Hit& hit) {
    const uint32_t node = editor.network.splitRoad(hit.id, hit.s);
    touchRoadsAt(editor, node);
    selectOnly(editor, {SelKind::Node, node, -1});
}

void roadMenu(Editor& editor) {
    const Hit& hit = editor.work->contextMenu->contextHit;
    Road* road = editor.network.road(hit.id);
    if (!road) return ImGui::CloseCurrentPopup();
    needGlyphs(road->profile.name);
    ImGui::TextDisabled("Road #%u  %s", road->id, road->profile.name.c_str());
    ImGui::Separator();
    if (edit(editor, "Split here")) return splitRoad(editor, hit);
    if (edit(editor, "Add curve point here", "dbl-click")) {
        selectOnly(editor, {SelKind::CurvePoint, hit.id, editor.network.insertCtrl(hit.id, hit.s)});
        editor.touchRoad(hit.id);
    }
    if (edit(editor, "Straighten", nullptr, !road->ctrl.empty())) {
        road->ctrl.clear();
        editor.touchRoad(hit.id);
    }
    if (edit(editor, "Reverse direction")) reverseRoad(editor, hit.id);
    if (edit(editor, "Apply draw profile")) {
        road->profile = editor.roadTool->drawProfile;
        editor.touchRoad(hit.id);
    }
    if (item("Use as draw profile")) editor.roadTool->drawProfile = road->profile;
    deleteItem(editor, "Delete road");
}

void decalMenu(Editor& editor) {
    Decal* decal = editor.network.decal(editor.work->contextMenu->contextHit.id);
    if (!decal) return ImGui::CloseCurrentPopup();
    if (edit(editor, "Rotate 180")) {
        decal->rot += 180;
        editor.geoCache.decalsDirty = true;
    }
    deleteItem(editor, "Delete decal");
}

void propMenu(Editor& editor) {
    Prop* prop = editor.network.prop(editor.work->contextMenu->contextHit.id);
    if (!prop) return ImGui::CloseCurrentPopup();
    if (edit(editor, "Rotate 90")) {
        prop->yaw += 90;
        editor.geoCache.decalsDirty = true;
    }
    deleteItem(editor, "Delete prop");
}

void signMenu(Editor& editor) {
    Sign* sign = editor.network.sign(editor.work->contextMenu->contextHit.id);
    if (!sign) return ImGui::CloseCurrentPopup();
    const std::vector<SignDef>& kinds = signCatalogue();
    if (sign->kind >= 0 && sign->kind < int(kinds.size())) ImGui::TextDisabled("%s", kinds[sign->kind].label.c_str());
    const bool turn = edit(editor, "Face the other direction", "R");
    const bool cross = edit(editor, "Move to the other side");
    if (turn || cross) {
        sign->facing = -sign->facing;
        if (cross) sign->lateral = -sign->lateral;
        editor.touchRoad(sign->road);
    }
    deleteItem(editor, "Delete sign");
}

void menuFor(Editor& editor) {
    const Hit& hit = editor.work->contextMenu->contextHit;
    if (editor.selectedPoints.size() > 1 && pointSelected(editor, hit.sel())) return pointsMenu(editor);
    switch (hit.kind) {
        case SelKind::Node:
            return nodeMenu(editor);
        case SelKind::Road:
            return roadMenu(editor);
        case SelKind::CurvePoint:
            return deleteItem(editor, "Delete curve point");
        case SelKind::Decal:
            return decalMenu(editor);
        case SelKind::Prop:
            return propMenu(editor);
        case SelKind::Sign:
            return signMenu(editor);
        default:
            return ImGui::CloseCurrentPopup();
    }
}

}  // namespace

void contextMenus(Editor& editor) {
    if (editor.work->contextMenu->contextPending) ImGui::OpenPopup("##ctx");
    editor.work->contextMenu->contextPending = false;
    if (!ImGui::BeginPopup("##ctx")) return;
    if (ImGui::IsKeyPressed(GLFW_KEY_ESCAPE))
        ImGui::CloseCurrentPopup();
    else
        menuFor(editor);
    ImGui::EndPopup();
}
