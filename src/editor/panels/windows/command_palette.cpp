// Any command by a few letters of its name.

#include <GLFW/glfw3.h>
#include <imgui.h>
#include <imgui_internal.h>

#include <algorithm>
#include <cmath>
#include <string>
#include <utility>

#include "editor/commands.h"
#include "editor/panels/screen.h"
#include "editor/panels/windows/command_palette.h"
#include "model/text.h"
#include "ui/fonts.h"
#include "ui/text_field.h"
#include "ui/theme.h"
#include "ui/widgets.h"

namespace {

constexpr int kMostRows = 14;
constexpr size_t kMostRecent = 8;
constexpr ImGuiWindowFlags kPalette = ImGuiWindowFlags_NoTitleBar | ImGuiWindowFlags_NoResize | ImGuiWindowFlags_NoScrollbar |
                                      ImGuiWindowFlags_NoCollapse | ImGuiWindowFlags_AlwaysAutoResize |
                                      ImGuiWindowFlags_NoSavedSettings;

// A letter, or a whole number: "road 488" doesn't mean "Road 248 bends at 80 m".
size_t stepLength(const std::string& text, size_t at) {
    const size_t end = std::min(text.find_first_not_of("0123456789", at), text.size());
    return std::max<size_t>(end - at, 1);
}

// How well the letters and numbers of a query fit a text that holds them in this order; -1 when it does not. Runs of letters and
// the beginnings of words count more.
int fuzzyScore(const std::string& anyText, const std::string& anyQuery) {
    constexpr int kFirstLetter = 11, kWordStart = 6;
    const std::string text = lowerCase(anyText), query = lowerCase(anyQuery);
    int score = 0, run = 0;
    size_t matched = 0;
    for (size_t i = 0; i < text.size() && matched < query.size();) {
        const size_t end = i + stepLength(text, i);
        if (text.compare(i, end - i, query, matched, stepLength(query, matched)) != 0) {
            run = 0;
            i = end;
            continue;
        }
        for (; i < end; ++i, ++run, ++matched) {
            if (i == 0)
                score = kFirstLetter;
            else
                score += 3 * run + 1 + (std::string(" (/").find(text[i - 1]) != std::string::npos ? kWordStart : 0);
        }
    }
    return matched == query.size() ? score : -1;
}

struct Match {
    const Command* command;
    int score;
};

std::vector<Match> bestMatches(const std::vector<Command>& commands, const std::string& query,
                               const std::vector<std::string>& recent) {
    constexpr int kRecent = 40, kImpossible = 8, kFix = 30;
    std::vector<Match> matches;
    for (const Command& command : commands) {
        int score = fuzzyScore(command.label, query);
        if (score < 0) score = fuzzyScore(command.category + " " + command.label, query) - 2;
        if (score < 0) continue;
        const auto used = std::find(recent.begin(), recent.end(), command.label);
        if (used != recent.end()) score += kRecent - 2 * int(used - recent.begin());
        if (!command.reason.empty()) score -= kImpossible;
        if (query.empty() && command.category == "Fix") score += kFix;
        matches.push_back({&command, score});
    }
    std::stable_sort(matches.begin(), matches.end(), [](const Match& a, const Match& b) { return a.score > b.score; });
    return matches;
}

// The field has the caret only some frames after the list opened: slow ones would lose the first letters.
void typeAhead(CommandPalette& palette) {
    ImVector<ImWchar>& letters = ImGui::GetIO().InputQueueCharacters;
    for (const ImWchar letter : letters) {
        char bytes[5];
        if (letter >= ' ') palette.query += ImTextCharToUtf8(bytes, letter);
        palette.highlight = 0;
    }
    letters.resize(0);
}

void queryField(CommandPalette& palette) {
    const float height = ImGui::GetFrameHeight();
    const ImVec2 at = ImGui::GetCursorScreenPos();
    ui::drawIcon(ImGui::GetWindowDrawList(), ui::Icon::Search, ImVec2(at.x + height / 2, at.y + height / 2), 0.55f * height,
                 ui::packed(ui::kTextDim), 1.5f * ui::dpi());
    ImGui::SetCursorPosX(ImGui::GetCursorPosX() + height + 2 * ui::dpi());
    if (palette.focus) ImGui::SetKeyboardFocusHere();
    palette.focus = false;
    ImGui::SetNextItemWidth(-FLT_MIN);
    if (ImGui::GetActiveID() != ImGui::GetID("##q")) typeAhead(palette);
    if (ui::textFieldWithHint("##q", "Type a command, a tool, a scenario...", &palette.query)) palette.highlight = 0;
    // Nor does the next letter take the place of those.
    if (ImGui::IsItemActivated()) ImGui::GetInputTextState(ImGui::GetItemID())->ClearSelection();
}

void keyCap(const char* text, float right, float middle) {
    const float s = ui::dpi();
    const ImVec2 size = ImGui::CalcTextSize(text), at(right - size.x - 8 * s, std::floor(middle - size.y / 2));
    ImDrawList* list = ImGui::GetWindowDrawList();
    list->AddRect(ImVec2(at.x - 5 * s, at.y - 2 * s), ImVec2(at.x + size.x + 5 * s, at.y + size.y + 2 * s),
                  ui::packed(ui::kTextFaint, 0.6f), 3 * s);
    list->AddText(at, ui::packed(ui::kTextDim), text);
}

// What stands at a row's right end. Returns where it begins.
float rowEnd(const Command& command, float right, float middle) {
    const float s = ui::dpi(), text = ImGui::GetTextLineHeight();
    if (command.reason.empty()) {
        if (!*command.shortcut) return right;
        keyCap(ui::sc(command.shortcut), right, middle);
        return right - ImGui::CalcTextSize(ui::sc(command.shortcut)).x - 13 * s;
    }
    const float width = ImGui::CalcTextSize(command.reason.c_str()).x, left = right - width - 6 * s;
    ImGui::GetWindowDrawList()->AddText(ImVec2(left, std::floor(middle - text / 2)), ui::packed(ui::kTextFaint),
                                        command.reason.c_str());
    ui::drawIcon(ImGui::GetWindowDrawList(), ui::Icon::NotAllowed, ImVec2(left - 12 * s, middle), 0.75f * text,
                 ui::badColour(0.8f), 1.5f * s);
    return left - 20 * s;
}

float rowHeight() { return ImGui::GetFrameHeight() + 6 * ui::dpi(); }

bool commandRow(const Command& command, bool highlighted) {
    const float s = ui::dpi(), height = rowHeight(), text = ImGui::GetTextLineHeight();
    const ImVec2 from = ImGui::GetCursorScreenPos();
    const float right = from.x + ImGui::GetContentRegionAvail().x, middle = from.y + height / 2;
    // The mouse moves the same highlight as the keys: no second one.
    ImGui::PushStyleColor(ImGuiCol_HeaderHovered, highlighted ? ImGui::GetStyleColorVec4(ImGuiCol_Header) : ImVec4(0, 0, 0, 0));
    const bool clicked = ImGui::Selectable("##row", highlighted, 0, ImVec2(0, height));
    ImGui::PopStyleColor();
    ui::tip(command.reason.c_str());

    const ImVec4& colour = command.reason.empty() ? ui::kText : ui::kTextFaint;
    ImDrawList* list = ImGui::GetWindowDrawList();
    const ImVec2 picture(from.x + height / 2, middle);
    if (command.art)
        ui::drawToolArt(list, *command.art, picture, 0.7f * height, ui::packed(colour), ui::packed(ui::kBg));
    else
        ui::drawIcon(list, command.icon, picture, 0.5f * height, ui::packed(colour), 1.5f * s);

    const float line = std::floor(middle - text / 2), left = from.x + height + 4 * s, label = left + 80 * s;
    list->AddText(ImVec2(left, line), ui::packed(ui::kTextFaint), command.category.c_str());
    needGlyphs(command.label);
    const float end = rowEnd(command, right, middle) - 8 * s;
    const char* name = command.label.c_str();
    ImGui::PushStyleColor(ImGuiCol_Text, colour);
    ImGui::RenderTextEllipsis(list, ImVec2(label, line), ImVec2(end, from.y + height), end, end, name,
                              name + command.label.size(), nullptr);
    ImGui::PopStyleColor();
    if (command.reason.empty() && label + ImGui::CalcTextSize(name).x > end) ui::tip(name);
    return clicked;
}

// Returns the chosen row, or -1.
int matchList(CommandPalette& palette, const std::vector<Match>& matches) {
    const int last = std::max(0, int(matches.size()) - 1);
    int& highlight = palette.highlight;
    highlight = std::clamp(highlight + ImGui::IsKeyPressed(GLFW_KEY_DOWN) - ImGui::IsKeyPressed(GLFW_KEY_UP), 0, last);
    int chosen = ImGui::IsKeyPressed(GLFW_KEY_ENTER) ? highlight : -1;
    ImGui::Spacing();
    if (matches.empty()) ImGui::TextDisabled("Nothing matches.");
    const ImVec2 moved = ImGui::GetIO().MouseDelta;
    ImGui::PushStyleVar(ImGuiStyleVar_ItemSpacing, ImVec2(0, 0));
    for (int i = 0; i < int(matches.size()); ++i) {
        ImGui::PushID(i);
        if (commandRow(*matches[i].command, i == highlight)) chosen = i;
        if (ImGui::IsItemHovered() && (moved.x != 0 || moved.y != 0)) highlight = i;
        ImGui::PopID();
    }
    ImGui::PopStyleVar();
    return chosen < int(matches.size()) ? chosen : -1;
}

void run(Editor& editor, const Command& command) {
    if (!command.reason.empty()) return editor.toast(command.label + ": " + command.reason, 3);
    CommandPalette& palette = *editor.palette;
    std::vector<std::string>& recent = palette.recent;
    std::erase(recent, command.label);
    recent.insert(recent.begin(), command.label);
    if (recent.size() > kMostRecent) recent.resize(kMostRecent);
    palette.open = false;
    palette.chosen = command.action;
}

}  // namespace

void openPalette(Editor& editor) {
    CommandPalette& palette = *editor.palette;
    palette.open = palette.focus = true;
    palette.query.clear();
    palette.highlight = 0;
    palette.commands = commands(editor);
}

void uiCommandPalette(Editor& editor) {
    CommandPalette& palette = *editor.palette;
    // A frame later: the Enter that chose it must not answer the dialog that it opens.
    if (const std::function<void()> command = std::exchange(palette.chosen, nullptr)) command();
    if (!palette.open) return;
    const ImVec2 display = ImGui::GetIO().DisplaySize;
    const float s = ui::dpi(), width = std::min(display.x - 40 * s, 620 * s);
    ImGui::SetNextWindowPos(ImVec2(0.5f * display.x, 0.16f * display.y), ImGuiCond_Always, ImVec2(0.5f, 0));
    ImGui::SetNextWindowSizeConstraints(ImVec2(width, 0), ImVec2(width, 0.82f * display.y));
    ImGui::PushStyleVar(ImGuiStyleVar_WindowPadding, ImVec2(10 * s, 10 * s));
    ui::beginFloating("##palette", nullptr, kPalette);
    ImGui::PopStyleVar();

    queryField(palette);
    std::vector<Match> matches = bestMatches(palette.commands, palette.query, palette.recent);
    const size_t room = size_t(std::max(1.f, 0.75f * display.y / rowHeight() - 2));
    matches.resize(std::min({matches.size(), size_t(kMostRows), room}));
    const int chosen = matchList(palette, matches);
    // The pressed row is active by now.
    constexpr ImGuiHoveredFlags kAnywhere =
        ImGuiHoveredFlags_RootAndChildWindows | ImGuiHoveredFlags_AllowWhenBlockedByActiveItem;
    const bool elsewhere = ImGui::IsMouseClicked(0) && !ImGui::IsWindowHovered(kAnywhere);
    const bool left = ImGui::IsKeyPressed(GLFW_KEY_ESCAPE) || (elsewhere && !ImGui::IsWindowAppearing());
    ImGui::End();
    if (chosen >= 0) run(editor, *matches[chosen].command);
    if (left) palette.open = false;
    // Enter and clicks take the focus from the field, also when nothing came of them.
    if (chosen >= 0 || ImGui::IsKeyPressed(GLFW_KEY_ENTER)) palette.focus = true;
}
