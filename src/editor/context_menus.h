#pragma once
// The menus that a right click opens on the map.

#include "editor/editor_types.h"

class Editor;

struct ContextMenu {
    Hit hit;
    bool pending = false;
};

void contextMenus(Editor& editor);
