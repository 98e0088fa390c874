// Not there yet.

#include <imgui.h>

#include "editor/commands.h"

const char* Editor::exportFormatName(int) { return {}; }
void Editor::uiExportPopup() {}
void Editor::pollExportJob() {}
void Editor::uiMapSizePopup() {}
std::vector<Editor::Command> Editor::commands() { return {}; }
void Editor::openPalette() {}
void Editor::uiCommandPalette() {}
void Editor::uiAccessibility() {}
void Editor::startTour() {}
void Editor::uiTour() {}
void Editor::keyboardNudge() {}
bool Editor::toolActsOn(Tool, SelKind) { return {}; }
Tool Editor::toolFor(SelKind) { return {}; }
void Editor::affordanceInput() {}
uint32_t Editor::junctionBadgeNode() const { return {}; }
void Editor::addCallout(MapCallout) {}
void Editor::uiMapCallouts() {}
bool Editor::markerClickInput() { return {}; }
bool Editor::fixButton(const DiagFix&, const char*, bool) { return {}; }
void Editor::applyFix(const DiagFix&) {}
bool Editor::toolButton(const char*, Tool, const char*) { return {}; }
void Editor::overlayAffordance(ImDrawList*) {}
