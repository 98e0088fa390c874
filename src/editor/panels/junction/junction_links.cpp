#include <imgui.h>

#include <algorithm>
#include <cstdio>

#include "editor/panels/fields.h"
#include "editor/panels/junction/junction_editor.h"
#include "ui/theme.h"
#include "ui/widgets.h"

namespace {

void makeLinksManual(const Editor& editor, Node& node) {
    if (node.manualLinks) return;
    node.links = autoLinks(editor.network, editor.geoCache, node.id);
    node.manualLinks = true;
}

void sourceOfLinks(Editor& editor, JunctionView& view) {
    const bool manual = editor.network.node(view.node)->manualLinks;
    if (ImGui::RadioButton("Automatic", !manual) && manual)
        editJunction(editor, view, [](Node& node) { node.manualLinks = false; });
    ui::tip("From the geometry, each lane's position and turn permissions, and the movement table.");
    ImGui::SameLine();
    if (ImGui::RadioButton("Manual", manual) && !manual)
        editJunction(editor, view, [&](Node& node) { makeLinksManual(editor, node); });
    ui::tip(
        "Exactly the connections listed (starting from the automatic ones). Pick an arriving lane, then a leaving lane, in the "
        "plan.");
}

void manualTools(Editor& editor, JunctionView& view) {
    if (!editor.network.node(view.node)->manualLinks) {
        note("Pick lanes in the plan to connect them by hand.");
        return;
    }
    if (ImGui::Button("Generate automatically again"))
        editJunction(editor, view, [&](Node& node) { node.links = autoLinks(editor.network, editor.geoCache, view.node); });
    ImGui::SameLine();
    if (ImGui::Button("Clear")) editJunction(editor, view, [](Node& node) { node.links.clear(); });
}

// Always as high, or the list below would move away under the click that selects.
void selectedLink(Editor& editor, JunctionView& view) {
    const int selected = editor.work->junctionEditor->selected;
    if (selected < 0 || selected >= int(view.moves.size()))
        return ImGui::Dummy(ImVec2(0, ImGui::GetTextLineHeightWithSpacing() + ImGui::GetFrameHeight()));
    const LaneMove& move = view.moves[selected];
    ImGui::Text("Road %u lane %d -> road %u lane %d (%s)", move.fromRoad, move.fromLane + 1, move.toRoad, move.toLane + 1,
                turnName(move.kind));
    if (ImGui::Button("Remove this connection")) removeLaneLink(editor, view, linkOf(move));
}

void linkList(JunctionEditor& junction, JunctionView& view) {
    const float px = ui::dpi();
    const float height = std::min(170.f, 22.f * view.legal.size() + 8) * px;
    if (!view.planHovered) junction.hover = -1;
    ImGui::BeginChild("##links", ImVec2(0, height), true);
    for (size_t j = 0; j < view.legal.size(); ++j) {
        const LaneMove& move = view.legal[j];
        const int index = view.legalIndex[j];
        char label[96];
        std::snprintf(label, sizeof label, "%u.%d -> %u.%d  %s##m%zu", move.fromRoad, move.fromLane + 1, move.toRoad,
                      move.toLane + 1, turnName(move.kind), j);
        if (ImGui::Selectable(label, index == junction.selected)) junction.selected = index;
        if (ImGui::IsItemHovered()) junction.hover = index;
    }
    ImGui::EndChild();
}

}  // namespace

void toggleLaneLink(Editor& editor, JunctionView& view, const Node::LaneLink& link) {
    editJunction(editor, view, [&](Node& node) {
        makeLinksManual(editor, node);
        if (!std::erase(node.links, link)) node.links.push_back(link);
    });
}

void removeLaneLink(Editor& editor, JunctionView& view, const Node::LaneLink& link) {
    editJunction(editor, view, [&](Node& node) {
        makeLinksManual(editor, node);
        std::erase(node.links, link);
    });
    editor.work->junctionEditor->selected = -1;
}

void laneLinkSection(Editor& editor, JunctionView& view) {
    ui::separatorText("Lane connections");
    sourceOfLinks(editor, view);
    manualTools(editor, view);
    selectedLink(editor, view);
    linkList(*editor.work->junctionEditor, view);
}
