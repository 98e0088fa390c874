#include "editor/tools/structure_tools.h"

#include <GLFW/glfw3.h>
#include <imgui.h>

#include "editor/editor.h"

void startSpan(Editor& editor, const Hit& road, const char* message) {
    editor.work->structure->infraPending = true;
    editor.work->structure->infraPendingRoad = road.id;
    editor.work->structure->infraPendingS = road.s;
    editor.work->structure->infraPendingT = road.t;
    editor.toast(message, 3);
}

bool spanCancelled(Editor& editor) {
    if (!editor.work->structure->infraPending) return false;
    if (!ImGui::IsKeyPressed(GLFW_KEY_ESCAPE, false) && !editor.contextClick) return false;
    cancelSpan(editor);
    return true;
}

void cancelSpan(Editor& editor) { *editor.work->structure = {}; }

KeptKeys keptWhileSpanning(const Editor& editor) { return {.tools = editor.work->structure->infraPending}; }
