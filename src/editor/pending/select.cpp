// Not there yet.

#include "editor/editor.h"

void Editor::contextMenus() {}
