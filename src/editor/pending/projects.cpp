// Not there yet.

#include <imgui.h>

#include "editor/commands.h"

void Editor::closeProject() {}
bool Editor::createProject(const std::string&, const std::string&) { return {}; }
void Editor::buildContext() {}
void Editor::releaseContext() {}
int Editor::ghostAt(const glm::vec2&, float) const { return -1; }
void Editor::bindNode(uint32_t, int) {}
void Editor::uiProjectView() {}
void Editor::uiProjectPanel() {}
void Editor::uiProjectPopups() {}
void Editor::overlayBoundary(ImDrawList*) {}
TerrainRegion matchEdges(Terrain&, const std::vector<NeighborWorld>&, float) { return {}; }
