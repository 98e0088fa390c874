#pragma once

#include "editor/editor_types.h"

class Editor;

struct ContextMenu {
    Hit hit;
    bool pending = false;
};

void contextMenus(Editor& editor);
