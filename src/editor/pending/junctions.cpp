// Not there yet.

#include <imgui.h>

#include "editor/commands.h"

void Editor::infraToolInput() {}
bool Editor::endHandlesInput() { return {}; }
Hit Editor::pickPier(const Ray&) const { return {}; }
Hit Editor::pickTunnel(const Ray&) const { return {}; }
Hit Editor::pickBarrier(const Ray&) const { return {}; }
bool Editor::pierFrame(const Pier&, glm::vec3&, glm::vec3&, glm::vec3&, glm::vec3&, float&) const { return {}; }
bool Editor::endHandle(SelKind, uint32_t, int, glm::vec3&) const { return {}; }
std::vector<Barrier> Editor::planBarriers(uint32_t, float, float, float) const { return {}; }
std::vector<Curve> Editor::openParts(uint32_t) const { return {}; }
void Editor::uiInfraPanel() {}
void Editor::uiPierInspector(Pier&) {}
void Editor::uiTunnelInspector(Tunnel&) {}
void Editor::uiBarrierInspector(Barrier&) {}
bool Editor::openJunctionEditor(uint32_t) { return {}; }
void Editor::uiJunctionEditor() {}
void Editor::uiTrafficInspector() {}
