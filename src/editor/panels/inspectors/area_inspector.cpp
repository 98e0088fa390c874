// The Inspector of a painted area or a raised island.

#include <imgui.h>

#include <algorithm>

#include "editor/delete.h"
#include "editor/editor.h"
#include "editor/panels/fields.h"
#include "editor/panels/inspectors/inspectors.h"
#include "editor/selection.h"
#include "editor/tool_table.h"
#include "ui/widgets.h"

void uiAreaInspector(Editor& editor, Area& area) {
    ImGui::TextUnformatted(areaKindName(area.kind));
    ImGui::SameLine();
    ImGui::TextDisabled("on road #%u, %zu points", area.road, area.pts.size());

    ui::separatorText("Area");
    bool changed = false;
    int kind = int(area.kind);
    if (radioButtons(kind, {areaKindName(Area::Kind::Painted), areaKindName(Area::Kind::Island)}))
        edit(editor, [&](Network&) { area.kind = Area::Kind(kind); });
    const bool island = area.kind == Area::Kind::Island;
    if (island) changed |= dragRow(&editor, "Curb height", area.height, {0.005f, 0.05f, 0.5f}, "%.2f m");
    if (!area.pts.empty()) {
        const auto [first, last] = std::minmax_element(area.pts.begin(), area.pts.end(),
                                                       [](const glm::vec2& a, const glm::vec2& b) { return a.x < b.x; });
        note("From %.0f to %.0f m along the road", first->x, last->x);
    }
    ImGui::TextWrapped("Exported to OpenDRIVE as a %s object with its outline.", island ? "traffic island" : "road marking");
    if (changed) editor.touchRoad(area.road);

    if (ImGui::Button("Select the road")) {
        selectOnly(editor, {SelKind::Road, area.road, -1});
        switchTool(editor, Tool::Select);
        return;
    }
    ImGui::SameLine();
    if (ImGui::Button("Delete")) return deleteSelection(editor);
    note("To change its outline, delete it and draw it again (Lanes tool > Areas).");
}
