// Not there yet.

#include <imgui.h>

#include "editor/commands.h"

void Editor::runValidation(bool) {}
void Editor::uiValidation() {}
void Editor::goTo(const Diagnostic&) {}
void Editor::overlayValidation(ImDrawList*) {}
