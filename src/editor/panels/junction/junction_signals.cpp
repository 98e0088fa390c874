#include <imgui.h>

#include <algorithm>
#include <string>

#include "editor/panels/fields.h"
#include "editor/panels/junction/junction_editor.h"
#include "editor/panels/junction/junction_tables.h"
#include "editor/panels/junction/signal_preview.h"
#include "scenario/signal_check.h"
#include "scenario/signal_controller.h"
#include "scenario/signal_templates.h"
#include "ui/theme.h"
#include "ui/widgets.h"

namespace {

void phaseTimes(Editor& editor, JunctionView& view, SignalPhase& phase) {
    const float width = ImGui::CalcTextSize("amber 20 s").x + 2 * ImGui::GetStyle().FramePadding.x;
    const auto field = [&](const char* id, float& seconds, const DragRange& range, const char* format) {
        ImGui::SameLine();
        ImGui::SetNextItemWidth(std::max(70 * ui::dpi(), width));
        view.changed |= editInPlace(&editor, seconds, [&](float& value) {
            return ImGui::DragFloat(id, &value, range.speed, range.min, range.max, format, ImGuiSliderFlags_AlwaysClamp);
        });
    };
    field("##g", phase.green, kGreenRange, "green %.0f s");
    field("##y", phase.yellow, kClearingRange, "amber %.0f s");
    field("##r", phase.allRed, kClearingRange, "red %.0f s");
}

// Connections of the phase's approaches that cross each other without one of them waiting for a gap.
int greenCrossings(const Network& map, const JunctionView& view, const SignalPhase& phase) {
    const auto served = [&](const LaneMove& move) {
        return std::count(phase.roads.begin(), phase.roads.end(), move.fromRoad) > 0;
    };
    return int(std::count_if(view.conflicts.begin(), view.conflicts.end(), [&](const ConflictPoint& conflict) {
        const LaneMove &a = view.legal[conflict.moveA], &b = view.legal[conflict.moveB];
        return conflict.kind == ConflictPoint::Kind::Crossing && served(a) && served(b) && !oneGivesWay(map, view.ends, a, b);
    }));
}

// Returns whether the phase is to be removed.
bool phaseRow(Editor& editor, JunctionView& view, size_t phase) {
    ImGui::AlignTextToFramePadding();
    ImGui::Text("Phase %zu", phase + 1);
    phaseTimes(editor, view, editor.network.node(view.node)->phases[phase]);
    ui::sameLineIfFits("x");
    const bool remove = firstClick(ImGui::SmallButton("x"));
    ui::tip("Remove this phase");
    bool first = true;
    for (const RoadEnd& end : view.ends) {
        if (end.inLanes.empty()) continue;
        const std::string label = std::to_string(end.road);
        if (!first) ui::sameLineIfFits(label.c_str(), true);
        first = false;
        ImGui::PushID(end.end);
        view.changed |= phaseRoadTick(editor, view.node, phase, end.road, label.c_str());
        ImGui::PopID();
    }
    const int crossings = greenCrossings(editor.network, view, editor.network.node(view.node)->phases[phase]);
    if (crossings > 0) {
        ImGui::PushStyleColor(ImGuiCol_Text, ui::kBad);
        ImGui::TextWrapped("%d crossing connection(s) are green together in this phase", crossings);
        ImGui::PopStyleColor();
    }
    return remove;
}

void simplePlan(Editor& editor, JunctionView& view) {
    ui::separatorText("Simple signal plan");
    if (editor.network.node(view.node)->phases.empty())
        note("Default: one %.0f s phase per approach, in turn.", SignalPhase().green);
    if (ImGui::Button("One phase per approach"))
        editJunction(editor, view,
                     [&](Node& node) { node.phases = phasePerApproach(editor.network, editor.geoCache, view.node); });
    ImGui::SameLine();
    if (ImGui::Button("Add phase")) editJunction(editor, view, [](Node& node) { node.phases.push_back({{}, 20}); });

    int remove = -1;
    for (size_t k = 0; k < editor.network.node(view.node)->phases.size(); ++k) {
        ImGui::PushID(int(k));
        if (phaseRow(editor, view, k)) remove = int(k);
        ImGui::PopID();
    }
    if (remove >= 0) editJunction(editor, view, [&](Node& node) { node.phases.erase(node.phases.begin() + remove); });
    const float cycle = cycleLength(editor.network.node(view.node)->phases);
    if (cycle > 0) note("Cycle %.0f s", cycle);
}

}  // namespace

void junctionSignalSection(Editor& editor, JunctionView& view) {
    if (editor.network.node(view.node)->control != JunctionControl::Signals) return;
    const bool programmed = editor.network.node(view.node)->program.enabled;
    view.changed |= uiSignalProgram(editor, view.node, view.ends);
    if (!programmed) simplePlan(editor, view);
}
