// The selected scenario's own settings, and what its preview came to.

#include <imgui.h>
#include <imgui_stdlib.h>

#include <algorithm>
#include <string>

#include "editor/panels/scenario_rows.h"
#include "editor/panels/scenario_sections.h"
#include "editor/scenario_colours.h"
#include "editor/scenario_preview.h"
#include "ui/fonts.h"
#include "ui/theme.h"
#include "ui/widgets.h"

namespace {

std::string joined(const std::vector<std::string>& tags) {
    std::string text;
    for (const std::string& tag : tags) text += (text.empty() ? "" : ", ") + tag;
    return text;
}

std::vector<std::string> splitTags(const std::string& text) {
    std::vector<std::string> tags;
    for (size_t from = 0; from <= text.size();) {
        const size_t to = std::min(text.find(',', from), text.size());
        std::string tag = text.substr(from, to - from);
        tag.erase(0, tag.find_first_not_of(' '));
        tag.erase(tag.find_last_not_of(' ') + 1);
        if (!tag.empty()) tags.push_back(std::move(tag));
        from = to + 1;
    }
    return tags;
}

void notesField(ScenarioRows& rows) {
    std::string& notes = rows.scenario.notes;
    const ImVec2 corner = ImGui::GetCursorScreenPos();
    needGlyphs(notes);
    rows.changed |= editInPlace(&rows.editor, notes, [](std::string& text) {
        return ImGui::InputTextMultiline("##notes", &text, ImVec2(-FLT_MIN, 48 * ui::dpi()));
    });
    if (notes.empty() && !ImGui::IsItemActive())
        ImGui::GetWindowDrawList()->AddText(ImVec2(corner.x + 6 * ui::dpi(), corner.y + 4 * ui::dpi()),
                                            ImGui::GetColorU32(ImGuiCol_TextDisabled), "notes (what it tests, its source...)");
}

void outcome(const Scenario& scenario, const ScenarioRun& run) {
    ui::separatorText(run.results.empty() ? "Outcome" : run.passed() ? "Outcome: passes" : "Outcome: fails");
    if (run.results.empty()) note("No criteria: add some below.");
    for (const ScenarioRun::Result& result : run.results) {
        ImGui::PushStyleColor(ImGuiCol_Text, passColour(result.pass));
        ImGui::TextWrapped("%s  %s", result.pass ? "pass" : "fail", result.what.c_str());
        ImGui::PopStyleColor();
    }
    const auto touched = std::find_if(run.contacts.begin(), run.contacts.end(),
                                      [](const ScenarioSim::Contact& contact) { return contact.b <= -2; });
    if (touched != run.contacts.end() && touched->a >= 0 && touched->a < int(scenario.actors.size()))
        note("%s touches background traffic at %.1f s", scenario.actors[touched->a].name.c_str(), touched->t);
}

}  // namespace

void scenarioSettings(Editor& editor, Scenario& scenario, bool& changed) {
    ScenarioRows rows{editor, scenario, changed};
    ui::separatorText("Scenario");
    rows.text("##scname", 0, "name", scenario.name);
    ImGui::SetNextItemWidth(-FLT_MIN);
    changed |= editInPlace(&editor, scenario.duration, [](float& duration) {
        return ImGui::SliderFloat("##dur", &duration, 2, 300, "lasts %.0f s", ImGuiSliderFlags_AlwaysClamp);
    });
    std::string tags = joined(scenario.tags);
    const std::string before = tags;
    rows.text("##tags", 0, "tags, comma separated (e.g. AEB, urban, night)", tags);
    if (tags != before) scenario.tags = splitTags(tags);
    notesField(rows);
    if (const ScenarioRun* run = scenarioRun(editor)) outcome(scenario, *run);
}
