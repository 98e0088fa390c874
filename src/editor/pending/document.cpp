// Not there yet.

#include <imgui.h>

#include "editor/commands.h"

void Editor::save(const std::string&) {}
bool Editor::saveCurrent() { return {}; }
void Editor::closeDocument() {}
bool Editor::createMap(const std::string&, MapTemplate, uint32_t, const glm::vec2&) { return {}; }
void Editor::newMap(MapTemplate, uint32_t, const glm::vec2&) {}
void Editor::autosaveTick() {}
void Editor::clearAutosave() {}
bool Editor::recover(const std::string&, const std::string&) { return {}; }
void Editor::openMapDialog() {}
void Editor::openProjectDialog() {}
void Editor::saveAsDialog() {}
void Editor::importDialog(int) {}
void Editor::pollDialogs() {}
void Editor::uiFilePopups() {}
void Editor::uiHeightmapPopup() {}
std::string Editor::snapshotDir() const { return {}; }
void Editor::loadSnapshots() {}
bool Editor::takeSnapshot(const std::string&) { return {}; }
bool Editor::readSnapshot(const Snapshot&, Network&) { return {}; }
void Editor::uiHistory() {}
void Editor::setCompareBase(Network, const std::string&) {}
void Editor::uiCompare() {}
void Editor::overlayCompare(ImDrawList*) {}
void Editor::setCountry(const std::string&) {}
void Editor::uiCountryPopup() {}
