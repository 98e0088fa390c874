#include "editor/commands.h"

void switchTool(Editor& editor, Tool tool) {
    editor.endDraw();
    editor.infraPending = false;
    editor.infraPendingRoad = 0;
    editor.infraPendingS = editor.infraPendingT = 0;
    editor.tool = tool;
    editor.mode = EditorMode::Edit;
}

void toggleEditing(Editor& editor) {
    editor.mode = editor.mode == EditorMode::Edit ? EditorMode::View : EditorMode::Edit;
    editor.endDraw();
}

void toggleProjectView(Editor& editor) {
    if (!editor.currentProject) return;
    editor.endDraw();
    if (editor.mode == EditorMode::Project) {
        editor.mode = editor.prevMode;
        return;
    }
    editor.prevMode = editor.mode;
    editor.mode = EditorMode::Project;
}

void saveMap(Editor& editor) {
    if (editor.mapPath.empty())
        editor.saveAsDialog();
    else
        editor.save(editor.mapPath);
}

void showValidationPanel(Editor& editor, bool shown) {
    editor.showValidation = shown;
    editor.revalidate = shown;
}

uint32_t chosenJunction(const Editor& editor) {
    uint32_t id = 0;
    if (editor.sel.kind == SelKind::Node)
        id = editor.sel.id;
    else if (editor.trafficJunctions.size() == 1)
        id = editor.trafficJunctions.front();
    const Node* node = id ? editor.network.node(id) : nullptr;
    return node && node->isIntersection(editor.network) ? id : 0;
}

void ask(Editor& editor, Editor::Request request, std::string path) {
    editor.mainRequest = request;
    editor.mainRequestPath = std::move(path);
}
