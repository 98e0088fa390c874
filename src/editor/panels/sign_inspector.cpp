#include <imgui.h>

#include <cmath>

#include "editor/editor.h"
#include "editor/panels/fields.h"
#include "editor/panels/sign_tile.h"
#include "model/sign_catalogue.h"
#include "ui/theme.h"
#include "ui/widgets.h"

namespace {

const char* signLabel(int kind) { return signCatalogue()[kind].label.c_str(); }

void signFace(const Editor& editor, const Sign& sign, const SignDef& def) {
    ui::separatorText("Sign");
    signTile(editor.renderer.signAtlas, sign.kind, sign.value, 72 * ui::dpi(), false, nullptr);
    ImGui::SameLine();
    ImGui::BeginGroup();
    ImGui::TextWrapped("%s", def.label.c_str());
    note("OpenDRIVE %s / %s (DE)", def.type.c_str(), def.subtype.c_str());
    note("Road %u", sign.road);
    ImGui::EndGroup();
}

// Limits go in steps of ten.
bool limitRow(Editor& editor, float& value) {
    rowCaption("Limit (km/h)");
    int limit = int(std::lround(value));
    const bool changed = ImGui::SliderInt("##limit", &limit, 10, 130, "%d", ImGuiSliderFlags_AlwaysClamp);
    if (ImGui::IsItemActivated()) editor.pushUndo();
    if (changed) value = 10 * std::round(float(limit) / 10);
    return changed;
}

}  // namespace

void Editor::uiSignInspector(Sign& sign) {
    if (sign.kind < 0 || sign.kind >= int(signCatalogue().size())) return;
    signFace(*this, sign, signCatalogue()[sign.kind]);
    bool changed = false;
    if (const int kind = choiceRow("Type", sign.kind, int(signCatalogue().size()), signLabel); kind >= 0) {
        pushUndo();
        sign.kind = kind;
        changed = true;
    }
    if (signCatalogue()[sign.kind].hasValue) changed |= limitRow(*this, sign.value);
    if (const RoadGeo* geo = geoCache.road(sign.road))
        changed |= sliderRow(this, "Along the road", sign.s, 0, geo->curve.length, "%.1f m");
    changed |= dragRow(this, "Offset from centre", sign.lateral, {0.05f, -60, 60}, "%.2f m");
    ui::tip("Positive: right of the road (looking from its start to its end).");

    bool forward = sign.facing > 0;
    if (ImGui::Checkbox("For traffic driving start -> end", &forward)) {
        pushUndo();
        sign.facing = forward ? 1 : -1;
        changed = true;
    }
    if (changed) touchRoad(sign.road);
    if (ImGui::Button("Delete sign")) deleteHit({.kind = SelKind::Sign, .id = sign.id});
}
