#include "editor/panels/tools/sign_tile.h"

#include <imgui.h>

#include "editor/panels/fields.h"
#include "model/sign_catalogue.h"
#include "ui/theme.h"
#include "ui/widgets.h"

bool signTile(unsigned atlasTexture, int kind, float value, bool drivesLeft, float size, bool selected, const char* tooltip) {
    ImGui::PushID(kind);
    const bool clicked = ImGui::InvisibleButton("##sign", ImVec2(size, size));
    const bool hovered = ImGui::IsItemHovered();
    const ImVec2 from = ImGui::GetItemRectMin(), to = ImGui::GetItemRectMax();
    ImDrawList* list = ImGui::GetWindowDrawList();
    const float rounding = ImGui::GetStyle().FrameRounding;
    if (selected || hovered) list->AddRectFilled(from, to, ui::packed(ui::kText, selected ? 0.12f : 0.06f), rounding);
    list->AddRect(from, to, ui::packed(selected ? ui::kTextFaint : ui::kLine), rounding);

    const glm::vec4 face = signFaceRect(kind, value, drivesLeft);
    const float inset = size / 10;
    list->AddImage(ImTextureID(intptr_t(atlasTexture)), ImVec2(from.x + inset, from.y + inset),
                   ImVec2(to.x - inset, to.y - inset), ImVec2(face.x, face.y), ImVec2(face.x + face.z, face.y + face.w));
    if (tooltip) ui::tip(tooltip);
    ImGui::PopID();
    return clicked;
}

void noteWhoseLimit() { note("Drivers keep to the lanes' limit: click roads with the Traffic tool to set it."); }
