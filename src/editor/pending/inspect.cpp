// Not there yet.

#include <imgui.h>

#include "editor/commands.h"

void Editor::uiInspector() {}
void Editor::uiBulkInspector() {}
void Editor::uiSignInspector(Sign&) {}
void Editor::uiIntersectionInspector(Node&) {}
bool Editor::uiProfileEditor(Profile&, const char*, bool) { return {}; }
void Editor::uiSignPalette() {}
void Editor::uiTerrainPanel() {}
void Editor::uiWaterPanel() {}
void Editor::uiFoliagePanel() {}
void Editor::uiAssetBrowser(bool) {}
bool Editor::assetThumb(int, float, bool) { return {}; }
void Editor::uiRoadSemantics(uint32_t) {}
void Editor::uiSemanticsWindow() {}
void Editor::overlaySemantics(ImDrawList*) {}
std::vector<uint32_t> Editor::pickedRoads() const { return {}; }
void Editor::copyRoads() {}
bool Editor::clipboardHasRoads() const { return {}; }
void Editor::pasteRoads() {}
void Editor::uiBulkRoads() {}
void Editor::applyProfileTo(const Profile&, const std::vector<uint32_t>&, bool) {}
void Editor::matchNeighbour(uint32_t) {}
void Editor::presetFileButtons() {}
void Editor::exportPresets(const std::string&) {}
void Editor::importPresets(const std::string&) {}
void Editor::overlay() {}
