#include "editor/scenario_colours.h"

#include "ui/theme.h"

ImU32 actorColour(const ScenarioActor& actor, int alpha) {
    if (actor.ego) return IM_COL32(110, 230, 130, alpha);
    switch (actor.kind) {
        case ActorKind::Pedestrian:
            return IM_COL32(120, 190, 255, alpha);
        case ActorKind::Emergency:
            return IM_COL32(255, 90, 80, alpha);
        case ActorKind::Object:
            return IM_COL32(230, 230, 120, alpha);
        default:
            return IM_COL32(255, 175, 70, alpha);
    }
}

ImU32 onPanel(ImU32 colour) {
    if (ui::darkTheme()) return colour;
    constexpr float kDarker = 0.52f;
    const ImVec4 c = ImGui::ColorConvertU32ToFloat4(colour);
    return ImGui::ColorConvertFloat4ToU32(ImVec4(kDarker * c.x, kDarker * c.y, kDarker * c.z, c.w));
}

ImU32 actorTextColour(const ScenarioActor& actor) { return onPanel(actorColour(actor)); }

ImU32 passMark(bool pass) { return pass ? ui::goodColour(1) : ui::badColour(1); }

ImVec4 passColour(bool pass) { return ImGui::ColorConvertU32ToFloat4(onPanel(passMark(pass))); }
