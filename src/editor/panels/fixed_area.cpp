#include "editor/panels/fixed_area.h"

#include "ui/theme.h"

void beginFixedArea(const FixedArea& area) {
    ImGui::SetNextWindowPos(area.pos);
    ImGui::SetNextWindowSize(area.size);
    ImGui::PushStyleVar(ImGuiStyleVar_WindowPadding, area.padding);
    ImGui::PushStyleVar(ImGuiStyleVar_WindowBorderSize, 0);
    ImGui::PushStyleVar(ImGuiStyleVar_WindowRounding, 0);
    ImGui::PushStyleVar(ImGuiStyleVar_WindowMinSize, ImVec2(1, 1));
    ImGui::PushStyleColor(ImGuiCol_WindowBg, area.background);
    // Esc closes the window that has the focus: a panel that comes back beside it leaves it that.
    const bool taken = ImGui::IsWindowFocused(ImGuiFocusedFlags_AnyWindow);
    ImGui::Begin(area.name, area.open,
                 area.flags | (taken ? ImGuiWindowFlags_NoFocusOnAppearing : 0) | ImGuiWindowFlags_NoMove |
                     ImGuiWindowFlags_NoResize | ImGuiWindowFlags_NoCollapse | ImGuiWindowFlags_NoSavedSettings |
                     ImGuiWindowFlags_NoBringToFrontOnFocus);
    ImGui::PopStyleColor();
    ImGui::PopStyleVar(4);
}

void startAtTop(int contents) {
    int* shown = ImGui::GetStateStorage()->GetIntRef(ImGui::GetID("##contents"), contents);
    if (*shown != contents) ImGui::SetScrollY(0);
    *shown = contents;
}

void edgeLine(ImVec2 from, ImVec2 to) {
    ImDrawList* list = ImGui::GetWindowDrawList();
    list->PushClipRectFullScreen();  // the window's own leaves out its padding
    list->AddLine(from, to, ui::packed(ui::kLine));
    list->PopClipRect();
}
