// Not there yet.

#include <imgui.h>

#include "editor/commands.h"

const std::vector<TrafficIssue>& Editor::issues() { return issueCache; }
void Editor::uiTrafficConflicts() {}
bool Editor::directionInput() { return {}; }
bool Editor::routesInput(const Ray&, bool) { return {}; }
void Editor::uiRoutesPanel() {}
bool Editor::uiSignalProgram(uint32_t, const std::vector<RoadEnd>&) { return {}; }
void Editor::drawSignalPlan(ImDrawList*, uint32_t, const std::vector<RoadEnd>&, const std::function<ImVec2(const glm::vec3&)>&,
                            bool) {}
void Editor::overlayObservability(ImDrawList*) {}
void Editor::overlayDirections(ImDrawList*) {}
void Editor::overlaySpeedLimits(ImDrawList*) {}
void Editor::overlayRoutes(ImDrawList*) {}
