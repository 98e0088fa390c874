// How much the map holds, and what it takes to draw it.

#include <imgui.h>

#include "editor/editor.h"
#include "editor/layout.h"
#include "editor/panels/screen.h"
#include "ui/theme.h"
#include "ui/widgets.h"

void uiStatistics(Editor& editor) {
    if (!editor.screen->showStats) return;
    const float gap = 12 * ui::dpi();
    ImGui::SetNextWindowPos(
        ImVec2(editorRailWidth() + editorSideWidth() + gap, ImGui::GetFrameHeight() + editorToolbarHeight() + gap),
        ImGuiCond_FirstUseEver);
    if (ui::beginFloating("Statistics", &editor.screen->showStats,
                          ImGuiWindowFlags_AlwaysAutoResize | ImGuiWindowFlags_NoSavedSettings | ImGuiWindowFlags_NoCollapse)) {
        size_t vertices = 0, triangles = 0;
        for (const auto& [id, road] : editor.geoCache.roads) {
            vertices += road.mesh.surfVerts.size() + road.mesh.markVerts.size();
            triangles += (road.mesh.surfIndices.size() + road.mesh.markIndices.size()) / 3;
        }
        for (const auto& [id, node] : editor.geoCache.nodes) {
            vertices += node.mesh.surfVerts.size();
            triangles += node.mesh.surfIndices.size() / 3;
        }
        ImGui::Text("Roads %zu  Nodes %zu", editor.network.roads.size(), editor.network.nodes.size());
        ImGui::Text("Vertices %zu  Triangles %zu", vertices, triangles);
        ImGui::Text("Last rebuild: %.3f ms", editor.lastRebuildMs);
        ImGui::Text("Undo depth %zu", editor.undoStack.size());
    }
    ImGui::End();
}
