// Not there yet.

#include <imgui.h>

#include "editor/commands.h"

bool Editor::uiSignalProgram(uint32_t, const std::vector<RoadEnd>&) { return {}; }
void Editor::drawSignalPlan(ImDrawList*, uint32_t, const std::vector<RoadEnd>&, const std::function<ImVec2(const glm::vec3&)>&,
                            bool) {}
