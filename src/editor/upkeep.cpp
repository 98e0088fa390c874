#include "editor/upkeep.h"

#include <imgui.h>

#include <utility>

#include "editor/editor.h"

namespace {

void lookAfter(Editor& editor, bool tunnelsLater) {
    Upkeep& upkeep = *editor.work->upkeep;
    if (!std::exchange(upkeep.restored, false))
        updateJoinsAndTunnels(editor.network, editor.geoCache, upkeep.dueTunnels, tunnelsLater);
}

}  // namespace

void doUpkeep(Editor& editor) {
    const bool held = ImGui::GetCurrentContext() && ImGui::IsMouseDown(0);
    if (editor.geoCache.dirty() || (!held && editor.work->upkeep->dueTunnels.any())) lookAfter(editor, held);
}

void finishUpkeep(Editor& editor) {
    if (editor.geoCache.dirty() || editor.work->upkeep->dueTunnels.any()) lookAfter(editor, false);
}

void skipUpkeep(Editor& editor) { *editor.work->upkeep = {.dueTunnels = {}, .restored = true}; }
