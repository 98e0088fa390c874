// Not there yet.

#include <imgui.h>

#include "editor/commands.h"

void Editor::runValidation(bool) {}
void Editor::uiValidation() {}
void Editor::goTo(const Diagnostic&) {}
void Editor::overlayValidation(ImDrawList*) {}
void Editor::startMeasure() {}
void Editor::measureInput() {}
void Editor::uiMeasure() {}
void Editor::overlayMeasure(ImDrawList*) {}
std::string Editor::cursorCoordinates() { return {}; }
void Editor::uiGeoWindow() {}
void Editor::overlayCompass(ImDrawList*) {}
