// A short walk through the editing screen for newcomers.

#include <imgui.h>

#include <algorithm>
#include <cmath>
#include <iterator>

#include "editor/commands.h"
#include "editor/layout.h"
#include "editor/panels/screen.h"
#include "editor/panels/windows/tour.h"
#include "editor/tools/measure_tool.h"
#include "editor/tools/road_tool.h"
#include "services/app_context.h"
#include "ui/fonts.h"
#include "ui/theme.h"
#include "ui/widgets.h"

namespace {

enum Step : int { kTools, kDrawRoad, kSelect, kProblems, kCommands, kExport };

const char* const kSelectText =
    "Click anything with Select (1) and its settings appear on the right. Drag points to move them; Alt drags them up and down.";
const char* const kSelectTextNarrow =  // the panels share the left side
    "Click anything with Select (1) and its settings appear on the left. Drag points to move them; Alt drags them up and down.";

const struct {
    const char *title, *text;
} kTour[] = {
    {"Tools",
     "One tool per kind of work, down the left. Hover any of them for what it does. The one that can act on what is "
     "under the cursor lights up."},
    {"Draw a road",
     "Pick Roads (or press 2), click on the map to start, click again to end. Enter or a right-click stops. Try it "
     "now: this step moves on by itself."},
    {"Select and edit", kSelectText},
    {"Problems, with their fixes",
     "Mistakes show here and on the map, each with what to do about it: a wrench fixes it in one "
     "click, a tool's icon takes you to where it is fixed."},
    {"Every command",
     "Press Cmd+K and type: tools, exports, checks, scenarios, fixes. Commands that cannot run yet say what they "
     "need."},
    {"Out to simulators", "File > Export writes OpenDRIVE, OpenSCENARIO, glTF and more. That's it: the map is yours."},
};
constexpr int kSteps = int(std::size(kTour));

constexpr ImGuiWindowFlags kCard = ImGuiWindowFlags_NoTitleBar | ImGuiWindowFlags_NoResize | ImGuiWindowFlags_NoScrollbar |
                                   ImGuiWindowFlags_NoCollapse | ImGuiWindowFlags_AlwaysAutoResize |
                                   ImGuiWindowFlags_NoSavedSettings;

struct Area {
    ImVec2 min{0, 0}, max{0, 0};
};

// The part of the screen that a step talks about.
Area anchorOf(const Editor& editor) {
    const float s = ui::dpi(), menu = ImGui::GetFrameHeight(), top = menu + editorToolbarHeight(), rail = editorRailWidth();
    const ImVec2 display = ImGui::GetIO().DisplaySize;
    const float bottom = display.y - editorStatusHeight();
    const auto button = [&](const float(&span)[2]) {
        return Area{{span[0] - 4 * s, menu + 4 * s}, {span[1] + 4 * s, top - 4 * s}};
    };
    const Tour& tour = *editor.tour;
    switch (tour.step) {
        case kTools:
            return {{0, top}, {rail, bottom}};
        case kDrawRoad:
            return {{4 * s, tour.roadsButtonSpan[0] - 2 * s}, {rail - 4 * s, tour.roadsButtonSpan[1] + 2 * s}};
        case kSelect:
            if (editor.screen->sidePanels.inspectorLeft) return {{rail, top}, {rail + editorSideWidth(), bottom}};
            return {{display.x - editorSideWidth(), top}, {display.x, bottom}};
        case kProblems:
            return button(tour.validateButtonSpan);
        case kCommands:
            return button(tour.paletteButtonSpan);
        default:
            return {{4 * s, 0}, {52 * s, menu}};
    }
}

void placeCard(int step, const Area& anchor) {
    const float s = ui::dpi(), gap = 20 * s;
    const ImVec2 display = ImGui::GetIO().DisplaySize;
    ImVec2 at(anchor.min.x, anchor.max.y + 16 * s), pivot(0, 0);
    if (step == kSelect && anchor.max.x == display.x) {
        at = ImVec2(anchor.min.x - gap, display.y * 0.35f);
        pivot = ImVec2(1, 0);
    } else if (step <= kSelect) {
        at = ImVec2(anchor.max.x + gap, (anchor.min.y + anchor.max.y) / 2);
        pivot = ImVec2(0, 0.5f);
    }
    at.x = std::clamp(at.x, gap, std::max(gap, display.x - gap));
    ImGui::SetNextWindowPos(at, ImGuiCond_Always, pivot);
}

void progressDots(int current) {
    const float s = ui::dpi();
    const ImVec2 at = ImGui::GetCursorScreenPos();
    ImDrawList* list = ImGui::GetWindowDrawList();
    const float height = ImGui::GetFontSize() + 16;
    for (int i = 0; i < kSteps; ++i) {
        const ImVec2 centre(at.x + (6 + 14 * i) * s, at.y + height / 2);
        if (i == current)
            list->AddCircleFilled(centre, 4 * s, ui::packed(ui::kAccent));
        else
            list->AddCircle(centre, 3.5f * s, ui::packed(ui::kTextDim), 12, 1.2f * s);
    }
    ImGui::Dummy(ImVec2(90 * s, height));
}

void nextStep(Editor& editor) {
    Tour& tour = *editor.tour;
    if (tour.step == kTools) switchTool(editor, Tool::Roads);
    if (++tour.step >= kSteps) tour.active = false;
    editor.screen->sidePanels.preferInspector = tour.step == kSelect;
    tour.roads = int(editor.network.roads.size());
}

void offerTour(Editor& editor) {
    const float s = ui::dpi(), side = editor.screen->sidePanels.rightShown ? editorSideWidth() : 0;
    ImGui::SetNextWindowPos(
        ImVec2(ImGui::GetIO().DisplaySize.x - side - 20 * s, ImGui::GetFrameHeight() + editorToolbarHeight() + 16 * s),
        ImGuiCond_Always, ImVec2(1, 0));
    ui::beginFloating("##touroffer", nullptr, kCard | ImGuiWindowFlags_NoFocusOnAppearing);
    ImGui::TextUnformatted("New here? A one-minute tour shows the essentials.");
    if (ui::iconButton("tourgo", ui::Icon::Info, "Show me", ImVec2(0, 0), true)) startTour(editor);
    ImGui::SameLine();
    if (ui::iconButton("tourno", ui::Icon::Leave, "No thanks")) {
        editor.app->settings.tourOffered = true;
        editor.app->saveSettings();
    }
    ImGui::End();
}

void drawStep(Editor& editor) {
    const float s = ui::dpi();
    Tour& tour = *editor.tour;
    const int step = tour.step;
    const Area anchor = anchorOf(editor);
    if (anchor.max.x > anchor.min.x) {
        const float pulse = 0.6f + 0.4f * std::sin(4 * float(ImGui::GetTime()));
        ImGui::GetForegroundDrawList()->AddRect(anchor.min, anchor.max, ui::packed(ui::kAccent, pulse), 6 * s, 0, 3 * s);
    }

    placeCard(step, anchor);
    ui::beginFloating("##tour", nullptr, kCard);
    ui::text(uiFonts().semibold, 17, ui::kText, "%s", kTour[step].title);
    ImGui::PushTextWrapPos(340 * s);
    const bool narrow = step == kSelect && editor.screen->sidePanels.inspectorLeft;
    ImGui::TextUnformatted(ui::sc(narrow ? kSelectTextNarrow : kTour[step].text));
    ImGui::PopTextWrapPos();
    ImGui::Spacing();
    progressDots(step);
    ImGui::SameLine(0, 16 * s);
    const bool last = step + 1 == kSteps;
    const bool next =
        ui::iconButton("tournext", last ? ui::Icon::Tick : ui::Icon::Down, last ? "Done" : "Next", ImVec2(0, 0), true);
    ImGui::SameLine();
    if (ui::iconButton("tourskip", ui::Icon::Leave, "Skip the tour")) tour.active = false;
    ImGui::End();

    const bool drawn = step == kDrawRoad && !drawingRoad(editor) && int(editor.network.roads.size()) > tour.roads;
    if (next || drawn) nextStep(editor);
}

}  // namespace

void startTour(Editor& editor) {
    Tour& tour = *editor.tour;
    tour.step = 0;
    tour.roads = int(editor.network.roads.size());
    tour.active = true;
    if (!editor.app) return;
    editor.app->settings.tourOffered = true;
    editor.app->saveSettings();
}

void uiTour(Editor& editor) {
    if (!editor.screen->showUi) return;
    const bool covered = editor.measureTool->measuring;  // whose bar stands in its place
    if (!editor.tour->active && editor.app && !editor.app->settings.tourOffered && editor.documentOpen && !covered)
        offerTour(editor);
    if (editor.tour->active) drawStep(editor);
}
