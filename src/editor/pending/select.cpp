// Not there yet.

#include <imgui.h>

#include "editor/commands.h"

glm::vec3 Editor::snapXZ(glm::vec3) const { return {}; }
bool Editor::decalFrame(const Decal&, glm::vec3&, glm::vec3&, glm::vec3&, float&) const { return {}; }
bool Editor::signFrame(const Sign&, glm::vec3&, glm::vec3&) const { return {}; }
Hit Editor::pickHandle(const glm::vec2&, uint32_t) const { return {}; }
Hit Editor::pickDecal(const Ray&) const { return {}; }
Hit Editor::pickSign(const Ray&) const { return {}; }
Hit Editor::pickProp(const Ray&) const { return {}; }
Hit Editor::pickAny(const glm::vec2&) const { return {}; }
glm::vec3 Editor::surfacePoint(const Ray&, uint32_t) const { return {}; }
void Editor::pushUndo() {}
void Editor::dropUndo() {}
void Editor::undo() {}
void Editor::redo() {}
std::string Editor::historyLabel(size_t) { return {}; }
void Editor::goToHistory(int) {}
bool Editor::pointSelected(const Sel&) const { return {}; }
void Editor::togglePoint(const Sel&) {}
glm::vec3 Editor::pointPos(const Sel&) const { return {}; }
bool Editor::pointValid(const Sel&) const { return {}; }
void Editor::setPointPos(const Sel&, const glm::vec3&) {}
std::vector<Sel> Editor::pointPath(const Sel&, const Sel&, std::vector<uint32_t>*) const { return {}; }
std::vector<uint32_t> Editor::selectedRoads() const { return {}; }
bool Editor::pointLine(const Sel&, glm::vec3&, glm::vec3&) const { return {}; }
bool Editor::pointGizmo(glm::vec2&, glm::vec2&) const { return {}; }
void Editor::clearSelection() {}
void Editor::validateSelection() {}
void Editor::updateDrag() {}
void Editor::bulkOp(BulkOp, float, const glm::vec3&) {}
void Editor::deleteHit(const Hit&) {}
void Editor::deleteSelection() {}
void Editor::deletePoints(std::vector<Sel>) {}
void Editor::reverseRoad(uint32_t) {}
void Editor::detachNode(uint32_t) {}
bool Editor::dissolveNode(uint32_t) { return {}; }
void Editor::setApproachFlags(uint32_t, int, bool) {}
void Editor::selectToolInput() {}
void Editor::deleteToolInput() {}
void Editor::contextMenus() {}
