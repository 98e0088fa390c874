// The bar at the bottom: what the mouse does now, the last message or the pointer's coordinates.

#include <imgui.h>

#include <algorithm>
#include <string>
#include <string_view>

#include "editor/camera_input.h"
#include "editor/drive/drive.h"
#include "editor/editor.h"
#include "editor/layout.h"
#include "editor/panels/fixed_area.h"
#include "editor/panels/screen.h"
#include "editor/panels/windows/georeference.h"
#include "editor/tool_table.h"
#include "editor/tools/measure_tool.h"
#include "model/text.h"
#include "ui/fonts.h"
#include "ui/theme.h"
#include "ui/widgets.h"

namespace {

const char* hint(const Editor& editor) {
    if (editor.work->driving->dropping) return "DRIVE  click where the car goes | RMB/MMB move the view | Esc cancels";
    if (editor.measureTool->measuring) return "MEASURE  click points (3 for a radius) | Backspace: remove the last | Esc: stop";
    if (editor.mode == EditorMode::View)
        return "VIEW  LMB orbit | RMB/MMB pan | wheel zoom | WASD move | Q/E rotate | click selects | Tab: edit";
    if (editor.mode == EditorMode::Project)
        return "PROJECT  drag maps to arrange | R: turn | drag/click empty space: new map, Enter: create, Esc: discard | "
               "double-click: edit | wheel zoom | RMB/WASD pan | P: back";
    return editor.spaceHeld ? "Space held: LMB orbit, RMB pan" : toolInfo(editor.tool).hint(editor);
}

std::string rightText(Editor& editor) {
    const bool warns = editor.warningSeconds > 0;
    if (editor.toastSeconds > 0) return editor.toastText + (warns ? ". " + editor.warning : "");
    if (warns) return editor.warning;
    std::string text = cursorCoordinates(editor);
    if (!text.empty()) return text;
    return formatted("%.0f fps | rebuild %.2f ms (", editor.frameRate, editor.lastRebuildMs) +
           counted(editor.lastRebuild & 0xffffffff, "road") + ", " + counted(editor.lastRebuild >> 32, "junction") + ")";
}

float widthOf(std::string_view text) { return ImGui::CalcTextSize(text.data(), text.data() + text.size()).x; }

// As many of the hint's parts as fit: the first ones matter most.
std::string_view fitting(std::string_view text, float width) {
    while (!text.empty() && widthOf(text) > width) {
        const size_t cut = text.rfind(" | ");
        text = cut == std::string_view::npos ? std::string_view() : text.substr(0, cut);
    }
    return text;
}

void coloured(const ImVec4& colour, std::string_view text) {
    ImGui::PushStyleColor(ImGuiCol_Text, colour);
    ImGui::TextUnformatted(text.data(), text.data() + text.size());
    ImGui::PopStyleColor();
    ImGui::SameLine(0, 16 * ui::dpi());
}

}  // namespace

void uiStatus(Editor& editor) {
    const ImVec2 display = ImGui::GetIO().DisplaySize;
    const float s = ui::dpi(), height = editorStatusHeight(), margin = 12 * s, text = ImGui::GetTextLineHeight();
    beginFixedArea({.name = "##status",
                    .pos = ImVec2(0, display.y - height),
                    .size = ImVec2(display.x, height),
                    .padding = ImVec2(margin, std::max(0.f, (height - text) / 2)),
                    .background = ui::kBgDeep});
    const float top = display.y - height + 0.5f;
    edgeLine(ImVec2(0, top), ImVec2(display.x, top));

    const std::string right = rightText(editor);
    needGlyphs(right);
    const float rightEdge = display.x - margin, rightWidth = widthOf(right);
    if (editor.cursorOffTerrain) coloured(ui::kWarn, "Outside this map's boundary");
    if (editor.view2D && editor.mode != EditorMode::Project) {
        const bool all = topLevel(editor) <= editor.levelCeiling;
        coloured(ui::kAccent, "2D  level " + (all ? std::string("all") : std::to_string(int(editor.levelCeiling)) + " m"));
    }
    coloured(ui::kText, fitting(ui::sc(hint(editor)), rightEdge - rightWidth - 20 * s - ImGui::GetCursorPosX()));
    ImGui::SetCursorPosX(std::max(rightEdge - rightWidth, ImGui::GetCursorPosX()));
    const ImVec4 alarm = ImGui::ColorConvertU32ToFloat4(ui::badColour(1));
    coloured(editor.toastSeconds <= 0 && editor.warningSeconds <= 0 ? ui::kTextDim : editor.alarmed ? alarm : ui::kText, right);
    if (ImGui::GetItemRectMax().x > display.x) ui::tip(right.c_str());
    ImGui::End();
    uiStatistics(editor);
}
