// The bar under the menus: looking and editing, snapping, undo, checks and the command palette.

#include <imgui.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <string>

#include "editor/camera_input.h"
#include "editor/commands.h"
#include "editor/layout.h"
#include "editor/panels/fixed_area.h"
#include "editor/panels/screen.h"
#include "editor/panels/windows/command_palette.h"
#include "editor/panels/windows/history.h"
#include "editor/panels/windows/tour.h"
#include "editor/panels/windows/validation.h"
#include "editor/projects.h"
#include "editor/tools/measure_tool.h"
#include "editor/tools/road_tool.h"
#include "model/text.h"
#include "startmenu/mark.h"
#include "ui/fonts.h"
#include "ui/theme.h"
#include "ui/widgets.h"

namespace {

constexpr float kButton = 32, kIcon = 17, kLabelText = 13.5f;  // px
constexpr float kSmallestGrid = 0.1f;                          // m
constexpr float kLevelStep = 5;                                // m
constexpr double kValidationPause = 1.5;                       // s

struct BarButton {
    const char* id;
    ui::Icon icon;
    const char* label = "";
    const char* tip = "";
    bool selected = false;
    bool enabled = true;
    ImU32 colour = 0;  // 0 = the theme's text colour
    bool keepLabel = false;
};

// Lays the buttons out from left to right, and finds out how much of it the next frame has room for.
class Bar {
public:
    explicit Bar(ToolbarFit fit) : fit_(fit) {}

    bool button(const BarButton& b);
    void gap();
    void separator();
    void text(const ImVec4& colour, const char* text, float smallestWidth = 0);
    void centre(float height) { ImGui::SetCursorPosY(std::floor((editorToolbarHeight() - height) / 2)); }
    bool extras();  // whether there is room for what menus offer, too
    ToolbarFit fitInto(float width) const;

private:
    ToolbarFit fit_;
    float labelWidth_ = 0;  // px that were left out
    float extraWidth_ = 0;
};

void drawBarButton(const BarButton& b, ImVec2 from, ImVec2 to, bool labelled, ImFont* font) {
    const float s = ui::dpi(), middle = (from.y + to.y) / 2;
    ImDrawList* list = ImGui::GetWindowDrawList();
    const float shade = !b.enabled ? 0 : b.selected ? 0.11f : ImGui::IsItemActive() ? 0.09f : ImGui::IsItemHovered() ? 0.05f : 0;
    const float grey = ui::darkTheme() ? 1 : 0;
    if (shade > 0) list->AddRectFilled(from, to, ui::packed(ImVec4(grey, grey, grey, shade)));
    if (b.selected) list->AddRect(from, to, ui::packed(ui::kTextFaint));

    const ImU32 ink = b.colour ? b.colour : ui::packed(b.enabled ? ui::kText : ui::kTextFaint);
    const float centre = labelled ? from.x + 10 * s + kIcon * s / 2 : (from.x + to.x) / 2;
    ui::drawIcon(list, b.icon, ImVec2(std::round(centre), std::round(middle)), kIcon * s, ink, 1.6f * s);
    if (!labelled) return;
    const ImVec2 at(std::round(from.x + (10 + kIcon + 7) * s), std::round(middle - font->FontSize / 2));
    list->AddText(font, font->FontSize, at, ink, b.label);
}

bool Bar::button(const BarButton& b) {
    const float s = ui::dpi(), height = kButton * s;
    ImFont* font = fontAt(uiFonts().semibold, kLabelText);
    const float text = *b.label ? font->CalcTextSizeA(font->FontSize, FLT_MAX, 0, b.label).x : 0;
    const float full = text > 0 ? (10 + kIcon + 7 + 12) * s + text : height;
    const bool labelled = text > 0 && (fit_ == ToolbarFit::All || b.keepLabel);
    const float width = labelled ? full : height;
    labelWidth_ += full - width;

    centre(height);
    ImGui::BeginDisabled(!b.enabled);
    const bool clicked = ImGui::InvisibleButton(b.id, ImVec2(width, height));
    ImGui::EndDisabled();
    drawBarButton(b, ImGui::GetItemRectMin(), ImGui::GetItemRectMax(), labelled, font);
    ui::tip(b.tip);
    ImGui::SameLine(0, 2 * s);
    return clicked;
}

bool Bar::extras() {
    if (fit_ == ToolbarFit::NoExtras) extraWidth_ += (kButton + 2) * ui::dpi();
    return fit_ != ToolbarFit::NoExtras;
}

ToolbarFit Bar::fitInto(float width) const {
    const float small = ImGui::GetCursorPosX() + extraWidth_;
    return small + labelWidth_ <= width ? ToolbarFit::All : small <= width ? ToolbarFit::NoLabels : ToolbarFit::NoExtras;
}

void Bar::gap() { ImGui::SetCursorPosX(ImGui::GetCursorPosX() + 6 * ui::dpi()); }

void Bar::separator() {
    const float s = ui::dpi(), space = (fit_ == ToolbarFit::NoExtras ? 4 : 8) * s, x = ImGui::GetCursorPosX() + space;
    extraWidth_ += 2 * (8 * s - space);
    const ImVec2 window = ImGui::GetWindowPos();
    const float line = std::round(window.x + x) + 0.5f;
    ImGui::GetWindowDrawList()->AddLine(ImVec2(line, window.y + 11 * s), ImVec2(line, window.y + editorToolbarHeight() - 11 * s),
                                        ui::packed(ui::kLine));
    ImGui::SetCursorPosX(x + space);
}

void Bar::text(const ImVec4& colour, const char* text, float smallestWidth) {
    const ImVec2 size = ImGui::CalcTextSize(text);
    const float width = std::max(size.x, smallestWidth), x = ImGui::GetCursorPosX();
    centre(size.y);
    ImGui::SetCursorPosX(x + (width - size.x) / 2);
    ImGui::PushStyleColor(ImGuiCol_Text, colour);
    ImGui::TextUnformatted(text);
    ImGui::PopStyleColor();
    ImGui::SameLine(0, (width - size.x) / 2 + 2 * ui::dpi());
}

// The product's mark leads out of the map.
void homeButton(Editor& editor, Bar& bar) {
    const float s = ui::dpi(), side = kButton * s;
    bar.centre(side);
    if (ImGui::InvisibleButton("##home", ImVec2(side, side))) askShell(editor, Editor::kShowStartMenu);
    const float inset = (ImGui::IsItemActive() ? 4 : ImGui::IsItemHovered() ? 2 : 3) * s;
    const ImVec2 from = ImGui::GetItemRectMin();
    drawMark(ImGui::GetWindowDrawList(), ImVec2(from.x + inset, from.y + inset), side - 2 * inset);
    ui::tip(ui::sc("Main menu (Cmd+W): your maps and projects"));
    ImGui::SameLine(0, 2 * s);
}

void modeButtons(Editor& editor, Bar& bar) {
    homeButton(editor, bar);
    bar.separator();

    const bool viewing = editor.mode == EditorMode::View;
    if (bar.button({.id = "##viewedit",
                    .icon = viewing ? ui::Icon::Eye : ui::Icon::Edit,
                    .tip = viewing ? "View mode: the mouse moves the camera (LMB orbit, RMB pan, wheel zoom).\n"
                                     "Click or press Tab to edit."
                                   : "Edit mode: the mouse edits (RMB-drag orbit, MMB pan, wheel zoom, hold Space for view "
                                     "controls).\nClick or press Tab to only view."})) {
        toggleEditing(editor);
    }
    const bool project = editor.projects->current != nullptr;
    if (bar.button({.id = "##project",
                    .icon = ui::Icon::Project,
                    .label = "Project",
                    .tip = project ? "Project view (P): arrange this project's maps, create new ones, open one to edit."
                                   : "Open or create a project first (File menu).",
                    .selected = editor.mode == EditorMode::Project,
                    .enabled = project}) &&
        editor.mode != EditorMode::Project)
        toggleProjectView(editor);
    bar.separator();
}

void levelButtons(Editor& editor, Bar& bar) {
    if (bar.button({.id = "##lvldown", .icon = ui::Icon::Down, .tip = "Lower the level by 5 m (Down arrow)"}))
        editor.levelCeiling -= kLevelStep;
    char level[32] = "all";
    if (topLevel(editor) > editor.levelCeiling) std::snprintf(level, sizeof level, "%.0f m", editor.levelCeiling);
    bar.text(ui::kText, level, ImGui::CalcTextSize("-100 m").x);
    ui::tip("Everything above this height is hidden (Up/Down arrows, 5 m steps).");
    if (bar.button({.id = "##lvlup", .icon = ui::Icon::Up, .tip = "Raise the level by 5 m (Up arrow)"}))
        editor.levelCeiling += kLevelStep;
}

void lookButtons(Editor& editor, Bar& bar) {
    if (bar.button({.id = "##2d",
                    .icon = editor.view2D ? ui::Icon::Map : ui::Icon::View3D,
                    .tip = editor.view2D ? "2D view (top-down). Click (or B) for 3D."
                                         : "3D view. Click (or B) for the 2D view (top-down)."}))
        set2D(editor, !editor.view2D);

    const char* look =
        "Rendered look: textured, lit and shadowed.\nClick (or V) for Linework, the fast schematic look (much "
        "lighter on the computer).\nShift+V: Semantic (segmentation colours).";
    if (editor.semanticLook)
        look =
            "Semantic look: flat class colours, as a segmentation camera sees the map.\n"
            "Click (or V) to leave it; Shift+V toggles it.";
    else if (editor.linework)
        look =
            "Linework look: the fast schematic look. Outlines, fills by kind, contours; no textures, lighting or shadows.\n"
            "Click (or V) for Rendered.\nShift+V: Semantic (segmentation colours).";
    const ui::Icon icon = editor.semanticLook || editor.linework ? ui::Icon::Grid : ui::Icon::Terrain;
    if (bar.button({.id = "##look", .icon = icon, .tip = look})) {
        if (editor.semanticLook)
            editor.semanticLook = false;
        else
            editor.linework = !editor.linework;
    }
    if (editor.view2D) levelButtons(editor, bar);
    bar.separator();
}

void snapButtons(RoadTool& tool, Bar& bar) {
    if (bar.button({.id = "##gridsnap",
                    .icon = ui::Icon::Grid,
                    .label = "Snap",
                    .tip = "Snap to the grid while placing and dragging (G)",
                    .selected = tool.snapGrid}))
        tool.snapGrid = !tool.snapGrid;
    bar.centre(ImGui::GetFrameHeight());
    ImGui::SetNextItemWidth(66 * ui::dpi());
    if (ImGui::DragFloat("##grid", &tool.gridSize, 0.05f, 0.25f, 50, "%.2f m"))
        tool.gridSize = std::max(kSmallestGrid, tool.gridSize);
    ui::tip("Grid size");
    ImGui::SameLine(0, 2 * ui::dpi());
    bar.gap();
    if (bar.button({.id = "##anglesnap",
                    .icon = ui::Icon::Angle,
                    .label = "Angle",
                    .tip = "15 degree steps while drawing (hold Alt to bypass).",
                    .selected = tool.snapAngle}))
        tool.snapAngle = !tool.snapAngle;
    bar.separator();
}

void undoButtons(Editor& editor, Bar& bar) {
    if (bar.button({.id = "##undo",
                    .icon = ui::Icon::Undo,
                    .label = "Undo",
                    .tip = ui::sc("Undo (Cmd+Z)"),
                    .enabled = !editor.undoStack.empty()}))
        editor.undo();
    if (bar.button({.id = "##redo",
                    .icon = ui::Icon::Redo,
                    .label = "Redo",
                    .tip = ui::sc("Redo (Cmd+Shift+Z)"),
                    .enabled = !editor.redoStack.empty()}))
        editor.redo();
    HistoryWindow& window = *editor.historyWindow;
    if (bar.extras() &&
        bar.button({.id = "##history",
                    .icon = ui::Icon::History,
                    .tip = "History and snapshots: every step (click one to go back to it), named copies to compare with",
                    .selected = window.open}))
        window.open = !window.open;
    bar.separator();
}

void storeSpan(float (&span)[2]) {
    span[0] = ImGui::GetItemRectMin().x;
    span[1] = ImGui::GetItemRectMax().x;
}

void validationButton(Editor& editor, Bar& bar) {
    if (validationDue(editor, kValidationPause)) validateSoon(editor);

    const MapFindings& findings = *editor.work->findings;
    const int errors = findings.errorCount, warnings = findings.warningCount, count = errors ? errors : warnings;
    const std::string label = count                            ? counted(count, errors ? "error" : "warning")
                              : findings.validatedRevision < 0 ? "Validate"
                                                               : "Valid";
    if (bar.button({.id = "##validate",
                    .icon = errors ? ui::Icon::Info : ui::Icon::Tick,
                    .label = label.c_str(),
                    .tip = "Network validation: errors, warnings and notes, each pointing at its place (Check menu)",
                    .selected = editor.validationWindow->open,
                    .colour = count ? ui::severityColour(errors ? 0 : 1) : 0,
                    .keepLabel = true}))
        showValidationPanel(editor, !editor.validationWindow->open);
    storeSpan(editor.tour->validateButtonSpan);
    bar.separator();
}

void mapButtons(Editor& editor, Bar& bar) {
    lookButtons(editor, bar);
    snapButtons(*editor.roadTool, bar);
    undoButtons(editor, bar);
    if (bar.extras()) {
        if (bar.button({.id = "##measure",
                        .icon = ui::Icon::Ruler,
                        .tip = "Measure (M): distances, heights, grades, radii; sight distance along a lane",
                        .selected = editor.measureTool->measuring}))
            startMeasure(editor);
        bar.separator();
    }
    validationButton(editor, bar);
    if (bar.button({.id = "##palette",
                    .icon = ui::Icon::Palette,
                    .label = ui::sc("Cmd+K"),
                    .tip = "Every command by name: tools, exports, checks, fixes, scenarios",
                    .selected = editor.palette->open}))
        openPalette(editor);
    storeSpan(editor.tour->paletteButtonSpan);
}

}  // namespace

void uiToolbar(Editor& editor) {
    const float top = ImGui::GetFrameHeight(), height = editorToolbarHeight(), width = ImGui::GetIO().DisplaySize.x;
    beginFixedArea({.name = "##toolbar",
                    .pos = ImVec2(0, top),
                    .size = ImVec2(width, height),
                    .padding = ImVec2(8 * ui::dpi(), 0),
                    .background = ui::kBg});
    edgeLine(ImVec2(0, top + height - 0.5f), ImVec2(width, top + height - 0.5f));

    ToolbarFit& fit = editor.screen->toolbarFit;
    Bar bar(fit);
    modeButtons(editor, bar);
    const Projects& projects = *editor.projects;
    if (editor.mode == EditorMode::Project && projects.current) {
        needGlyphs(projects.current->name);
        bar.text(ui::kTextDim, projects.current->name.c_str());
    } else {
        mapButtons(editor, bar);
    }
    fit = bar.fitInto(width);
    ImGui::End();
}
