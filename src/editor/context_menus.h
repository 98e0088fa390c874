#pragma once

#include "editor/editor_types.h"

class Editor;

struct ContextMenu {
    Hit contextHit;
    bool contextPending = false;
};

void contextMenus(Editor& editor);
