#include "editor/panels/junction/junction_editor.h"

#include <imgui.h>

#include <algorithm>
#include <cstdio>

#include "editor/panels/junction/signal_preview.h"
#include "editor/panels/screen.h"
#include "editor/touch.h"
#include "editor/traffic_findings.h"
#include "geometry/approach_rule.h"
#include "ui/theme.h"
#include "ui/widgets.h"

namespace {

constexpr float kWindowWidth = 940, kWindowHeight = 620;  // px
constexpr float kControlsWidth = 400, kProgramWidth = 520;
constexpr float kNarrowestPlan = 300;

JunctionView viewOf(const Editor& editor, uint32_t node) {
    const Network& map = editor.network;
    const GeoCache& geo = editor.geoCache;
    JunctionView view;
    view.node = node;
    view.ends = roadEnds(map, geo, node);
    for (const RoadEnd& end : view.ends) view.rules.push_back(approachRule(map, geo, node, end.road));
    view.moves =
        nodeMoves(map, geo, *map.node(node), view.ends, map.node(node)->manualLinks ? MoveSet::Legal : MoveSet::WithIllegal);
    for (size_t i = 0; i < view.moves.size(); ++i)
        if (view.moves[i].legal) {
            view.legal.push_back(view.moves[i]);
            view.legalIndex.push_back(int(i));
        }
    view.conflicts = conflictPoints(view.legal);
    return view;
}

void controls(Editor& editor, JunctionView& view) {
    junctionSummary(view);
    junctionControlSection(editor, view);
    approachSection(editor, view);
    laneLinkSection(editor, view);
    allowedMovesSection(editor, view);
    junctionSignalSection(editor, view);
}

// Edits change the list of connections; the selected one is found again in it.
void keepSelectedLink(Editor& editor, const JunctionView& view) {
    int& selected = editor.work->junctionEditor->selected;
    if (selected < 0 || selected >= int(view.moves.size())) return;
    const Node::LaneLink link = linkOf(view.moves[selected]);
    const bool automatic = !editor.network.node(view.node)->manualLinks;
    const std::vector<LaneMove> moves =
        nodeMoves(editor.network, editor.geoCache, view.node, automatic ? MoveSet::WithIllegal : MoveSet::Legal);
    const auto found = std::find_if(moves.begin(), moves.end(), [&](const LaneMove& move) { return linkOf(move) == link; });
    selected = found == moves.end() ? -1 : int(found - moves.begin());
}

void commit(Editor& editor, const JunctionView& view) {
    keepSelectedLink(editor, view);
    editor.touchNode(view.node);
    touchRoadsAt(editor, view.node);
    editor.dirty = true;
    trafficChanged(editor);
}

}  // namespace

void editJunction(Editor& editor, JunctionView& view, const std::function<void(Node&)>& change) {
    view.changed |= edit(editor, [&](Network& map) { change(*map.node(view.node)); });
}

const char* turnName(uint8_t turn) {
    switch (turn) {
        case kTurnLeft:
            return "left turn";
        case kTurnStraight:
            return "straight on";
        case kTurnRight:
            return "right turn";
        case kTurnU:
            return "U-turn";
    }
    return "movement";
}

const char* ruleName(Node::Rule rule) {
    static const char* const kNames[] = {"-", "Priority", "Give way", "Stop"};
    return rule >= Node::Rule::None && rule <= Node::Rule::Stop ? kNames[int(rule)] : "-";
}

bool openJunctionEditor(Editor& editor, uint32_t node) {
    if (!editor.network.node(node)) return false;
    *editor.work->junctionEditor = {.node = node};
    *editor.work->signals = {};
    *editor.signalSettings = {};
    return true;
}

void uiJunctionEditor(Editor& editor) {
    JunctionEditor& junction = *editor.work->junctionEditor;
    if (junction.node && !editor.network.node(junction.node)) junction.node = 0;
    if (!junction.node) return;

    char title[64];  // what follows ### is the window's identity: one place and size for all junctions
    std::snprintf(title, sizeof title, "Junction %u###junctioned", junction.node);
    const float px = ui::dpi();
    const ImVec2 screen = ImGui::GetIO().DisplaySize;
    ImGui::SetNextWindowPos(ImVec2(screen.x / 2, screen.y / 2), ImGuiCond_FirstUseEver, ImVec2(0.5f, 0.5f));
    ImGui::SetNextWindowSize(ImVec2(kWindowWidth * px, kWindowHeight * px), ImGuiCond_FirstUseEver);
    bool open = true;
    const bool visible = ui::beginFloating(title, &open);
    if (!open) junction.node = 0;
    if (!visible || !open) return ImGui::End();

    editor.refreshGeometry();  // earlier panels may have changed the map in this frame
    JunctionView view = viewOf(editor, junction.node);
    const Node& node = *editor.network.node(view.node);
    const bool programmed = node.control == JunctionControl::Signals && node.program.enabled;
    const float controlsWidth = (programmed ? kProgramWidth : kControlsWidth) * px;
    const float planWidth = std::max(kNarrowestPlan * px, ImGui::GetContentRegionAvail().x - controlsWidth);

    ImGui::PushStyleVar(ImGuiStyleVar_WindowPadding, ImVec2(1, 1));  // its border stays in sight
    ImGui::BeginChild("##plan", ImVec2(planWidth, 0), true, ImGuiWindowFlags_NoScrollbar | ImGuiWindowFlags_NoScrollWithMouse);
    ImGui::PopStyleVar();
    junctionPlan(editor, view);
    ImGui::EndChild();
    ImGui::SameLine();
    ImGui::BeginChild("##controls");
    controls(editor, view);
    ImGui::EndChild();
    ImGui::End();
    if (view.changed) commit(editor, view);
}
