#include "editor/upkeep.h"

#include <imgui.h>

#include <utility>

#include "editor/editor.h"
#include "editor/tools/structure_tools.h"
#include "topology/upkeep.h"

namespace {

void keepSound(Editor& editor, bool tunnelsLater) {
    StructureWork& work = *editor.work->structure;
    if (!std::exchange(work.restored, false)) keepSound(editor.network, editor.geoCache, work.dueTunnels, tunnelsLater);
}

}  // namespace

void keepMapSound(Editor& editor) {
    const bool held = ImGui::GetCurrentContext() && ImGui::IsMouseDown(0);
    if (editor.geoCache.dirty() || (!held && editor.work->structure->dueTunnels.any())) keepSound(editor, held);
}

void finishUpkeep(Editor& editor) {
    if (editor.geoCache.dirty() || editor.work->structure->dueTunnels.any()) keepSound(editor, false);
}

void skipUpkeep(Editor& editor) {
    StructureWork& work = *editor.work->structure;
    work.dueTunnels = {};
    work.restored = true;
}
