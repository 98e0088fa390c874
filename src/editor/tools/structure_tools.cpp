#include "editor/tools/structure_tools.h"

#include <GLFW/glfw3.h>
#include <imgui.h>

#include "editor/editor.h"

void startSpan(Editor& editor, const Hit& road, const char* message) {
    StructureWork& structure = *editor.work->structure;
    structure.pending = true;
    structure.pendingRoad = road.id;
    structure.pendingS = road.s;
    structure.pendingT = road.t;
    editor.toast(message, 3);
}

bool cancelSpanByKey(Editor& editor) {
    if (!editor.work->structure->pending) return false;
    if (!ImGui::IsKeyPressed(GLFW_KEY_ESCAPE, false) && !editor.contextClick) return false;
    cancelSpan(editor);
    return true;
}

void cancelSpan(Editor& editor) { *editor.work->structure = {}; }

bool undoSpan(Editor& editor) {
    const bool pending = editor.work->structure->pending;
    cancelSpan(editor);
    return pending;
}

CapturedKeys spanKeys(const Editor& editor) {
    const bool pending = editor.work->structure->pending;
    return {.tools = pending, .escape = pending};
}

int fillEveryRoad(Editor& editor, const std::function<int(uint32_t)>& fill) {
    int made = 0;
    edit(editor, [&](Network& map) {
        const Network::IndexScope index(map);  // only what stands on the roads changes
        for (const Road& road : map.roads) made += fill(road.id);
    });
    return made;
}
