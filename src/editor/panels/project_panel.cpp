// The panel beside the project view: the project's maps, the selected one, and a new one that is being laid out.

#include <imgui.h>

#include <glm/common.hpp>

#include "editor/neighbours.h"
#include "editor/panels/fields.h"
#include "editor/panels/screen.h"
#include "editor/projects.h"
#include "model/terrain.h"
#include "model/terrain_templates.h"
#include "ui/fonts.h"
#include "ui/text_field.h"
#include "ui/theme.h"
#include "ui/widgets.h"

namespace {

constexpr float kFarthest = 1e6f;  // m from the plane's origin that a map can be typed to

// Two numbers in one row. True when a value changed.
bool pairRow(const char* label, glm::vec2& pair, float speed, float min, float max, const char* format) {
    rowCaption(label);
    return ImGui::DragFloat2((std::string("##") + label).c_str(), &pair.x, speed, min, max, format, ImGuiSliderFlags_AlwaysClamp);
}

// For labels that are wider than the panel.
void wrappedCheckbox(const char* label, bool& value) {
    ImGui::BeginGroup();
    ImGui::Checkbox((std::string("##") + label).c_str(), &value);
    ImGui::SameLine();
    ImGui::TextWrapped("%s", label);
    if (ImGui::IsItemClicked()) value = !value;
    ImGui::EndGroup();
}

void blendDistanceRow(Projects& projects) {
    sliderRow(nullptr, "Blend distance", projects.blendDistance, 4, 200, "%.0f m");
    ui::tip("How far the edges' new heights reach into a map.");
}

void head(Projects& projects) {
    const Project& project = *projects.current;
    needGlyphs(project.name);
    needGlyphs(project.dir);
    ImGui::TextWrapped("Project: %s", project.name.c_str());
    note("%s", project.dir.c_str());
    ImGui::Spacing();
    ImGui::TextWrapped(
        "Drag maps to arrange them (edges snap when close; Alt = free), R turns the selected map. Double-click a map to edit it. "
        "Drag on empty space, or click a gap between maps, to lay out a new map; Enter creates it, Esc discards it.");
    ImGui::Spacing();
    wrappedCheckbox("Blend terrain when a map is moved next to others", projects.blendOnMove);
    ui::tip("Continues the neighbouring maps' terrain across the shared edge (only a band along the edge).");
}

// Maps whose files cannot be read stay listed in the project until the user says otherwise.
void unreadableWorlds(Editor& editor) {
    std::vector<ProjectWorld>& list = editor.projects->current->unreadable;
    for (size_t i = 0; i < list.size(); ++i) {
        ImGui::PushID(int(i));
        needGlyphs(list[i].file);
        warning("%s can't be read", list[i].file.c_str());
        ui::sameLineIfFits("Forget");
        const bool forget = smallButton("Forget");
        ui::tip("Takes the map out of the project's list. What is left of its file stays in the project folder.");
        ImGui::PopID();
        if (!forget) continue;
        list.erase(list.begin() + int(i));
        return saveProject(editor);
    }
}

void worldList(Editor& editor) {
    ui::separatorText("Maps");
    Projects& projects = *editor.projects;
    const Project& project = *projects.current;
    if (project.worlds.empty()) note("None yet.");
    int opened = -1;
    for (int i = 0; i < int(project.worlds.size()); ++i) {
        const std::string label = project.worlds[i].name + (i == projects.currentWorld ? "  (editing)" : "") + "###world";
        needGlyphs(label);
        ImGui::PushID(i);
        if (ImGui::Selectable(label.c_str(), i == projects.selectedWorld, ImGuiSelectableFlags_AllowDoubleClick)) {
            projects.selectedWorld = i;
            projects.proposal.shown = false;
            if (ImGui::IsMouseDoubleClicked(0)) opened = i;
        }
        ImGui::PopID();
    }
    unreadableWorlds(editor);
    if (opened >= 0) openProjectWorld(editor, opened);
}

void nameRow(Editor& editor, ProjectWorld& world) {
    std::string& name = editor.projects->worldName;
    if (!ImGui::IsAnyItemActive()) name = world.name;
    needGlyphs(name);
    rowCaption("Name");
    if (ui::textField("##name", &name, ImGuiInputTextFlags_EnterReturnsTrue) && !name.empty()) {
        world.name = name;
        saveProject(editor);
    }
    ui::tip("Enter renames the map.");
}

void placeRows(Editor& editor, ProjectWorld& world) {
    const Rect2 rect = world.rect();
    glm::vec2 corner = rect.min;
    if (pairRow("Position", corner, 1, -kFarthest, kFarthest, "%.1f m")) world.offset += corner - rect.min;
    if (ImGui::IsItemDeactivatedAfterEdit()) {
        saveProject(editor);
        buildContext(editor);
    }
    note("Size %.0f x %.0f m, facing %d deg, file %s", rect.size().x, rect.size().y, world.rotation * 90, world.file.c_str());
}

void chosenWorld(Editor& editor) {
    Project& project = *editor.projects->current;
    const int i = editor.projects->selectedWorld;
    if (i < 0 || i >= int(project.worlds.size())) return;
    ui::separatorText("Selected map");
    nameRow(editor, project.worlds[i]);
    placeRows(editor, project.worlds[i]);
    if (project.overlapsOthers(i)) ImGui::TextColored(ui::kBad, "Overlaps another map");

    const auto turn = [&](const char* label, bool clockwise) {
        if (ImGui::Button(label)) {
            project.rotate(i, clockwise);
            worldPlaced(editor, i);
        }
        ui::tip("Quarter turn around the map's centre (R / Shift+R).");
    };
    turn("Turn left", false);
    ui::sameLineIfFits("Turn right");
    turn("Turn right", true);
    ui::sameLineIfFits("Blend edges");
    if (ImGui::Button("Blend edges")) blendMapEdges(editor, i);
    ui::tip("Continue the neighbouring maps' terrain across the shared edges.");
    const bool opens = ImGui::Button("Edit this map");
    ui::sameLineIfFits("Remove from project");
    const bool removes = ImGui::Button("Remove from project");
    ui::tip("The map file stays in the project folder.");
    if (opens)
        openProjectWorld(editor, i);
    else if (removes)
        removeWorld(editor, i);
}

// Choosing a template, even the present one, starts a new variation of it.
void landscape(NewWorld& world) {
    rowCaption("Template");
    if (ImGui::BeginCombo("##template", mapTemplateName(world.kind))) {
        for (int i = 0; i < kMapTemplateCount; ++i) {
            if (ImGui::Selectable(mapTemplateName(MapTemplate(i)), MapTemplate(i) == world.kind)) {
                world.kind = MapTemplate(i);
                world.seed = randomSeed();
            }
            ui::tip(mapTemplateDescription(MapTemplate(i)));
        }
        ImGui::EndCombo();
    }
    note("%s", mapTemplateDescription(world.kind));
    if (world.kind == MapTemplate::Flat) return;

    const char* variation = "New variation";
    int seed = int(world.seed & 0x7fffffff);
    rowCaption("Seed");
    ImGui::SetNextItemWidth(-ImGui::CalcTextSize(variation).x - 2 * smallPadding().x - ImGui::GetStyle().ItemSpacing.x);
    if (ImGui::InputInt("##seed", &seed, 0)) world.seed = uint32_t(seed);
    ui::tip("Same template + seed gives the same terrain; any other seed a new variation.");
    ImGui::SameLine();
    if (smallButton(variation)) world.seed = randomSeed();
}

void newWorld(Editor& editor) {
    Projects& projects = *editor.projects;
    if (!projects.proposal.shown) return;
    ui::separatorText("New map");
    rowCaption("Name");
    needGlyphs(projects.proposal.name);
    bool create = ui::textField("##newname", &projects.proposal.name, ImGuiInputTextFlags_EnterReturnsTrue);
    glm::vec2 size = projects.proposal.rect.size();
    if (pairRow("Size", size, 2, kShortestMapSide, kLongestMapSide, "%.0f m"))
        projects.proposal.rect.max = projects.proposal.rect.min + size;
    landscape(projects.proposal);
    ImGui::Checkbox("Blend its edges into neighbouring maps", &projects.proposal.blends);
    ui::tip(
        "Whatever the template, the terrain near shared edges continues the neighbours' terrain for a smooth transition.\n"
        "The rest of the map follows the template.");
    const ImVec2 button(0, ImGui::GetFrameHeight());
    create |= ui::iconButton("create", ui::Icon::Plus, "Create map (Enter)", button, true);
    ui::sameLineIfFits("Discard (Esc)");
    if (ImGui::Button("Discard (Esc)")) projects.proposal.shown = false;
    if (create) createFromProposal(editor);
}

void addSection(Editor& editor) {
    ui::separatorText("Add");
    if (ImGui::Button("Add existing map file...")) askForWorldFile(editor);
    ui::tip("Copies a standalone map into this project.");
    if (otherMapOpen(editor) && ImGui::Button("Add the open map")) addCurrentWorldToProject(editor);
}

}  // namespace

void uiProjectPanel(Editor& editor) {
    Projects& projects = *editor.projects;
    if (!projects.current) return;
    head(projects);
    if (projects.blendOnMove || (projects.proposal.shown && projects.proposal.blends)) blendDistanceRow(projects);
    worldList(editor);
    chosenWorld(editor);
    newWorld(editor);
    addSection(editor);
}
