// Not there yet.

#include <imgui.h>

#include "editor/commands.h"

Hit Editor::pickLane(const Ray&) const { return {}; }
Hit Editor::pickArea(const Ray&) const { return {}; }
int Editor::trafficLaneNear(uint32_t, int, float) const { return {}; }
int Editor::edgeSide(uint32_t, int, float, float) const { return {}; }
bool Editor::laneSelected(uint32_t, int) const { return {}; }
void Editor::selectLane(uint32_t, int) {}
void Editor::lanesToolInput() {}
bool Editor::planLaneChange(uint32_t, int, float, Profile&, std::string&, std::string*) const { return {}; }
void Editor::finishArea() {}
void Editor::uiLanesPanel() {}
void Editor::uiLaneInspector(uint32_t, int) {}
void Editor::uiLanesInspector() {}
void Editor::uiAreaInspector(Area&) {}
void Editor::uiJoinSection(uint32_t) {}
void Editor::uiSplitInspector(Node&) {}
void Editor::uiRoadLine(uint32_t) {}
void Editor::overlayLanes(ImDrawList*) {}
void Editor::drawLaneArrows(ImDrawList*, uint32_t, int, float, float, uint32_t, float) const {}
void Editor::overlayJoinPreview(ImDrawList*) {}
