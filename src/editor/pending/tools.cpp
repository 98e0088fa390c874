// Not there yet.

#include <imgui.h>

#include "editor/commands.h"

void Editor::drawToolInput() {}
void Editor::endDraw() {}
bool Editor::drawGuides(const glm::vec3&, glm::vec3&) { return {}; }
void Editor::overlayGuides(ImDrawList*) {}
void Editor::signToolInput() {}
void Editor::decalToolInput() {}
void Editor::propToolInput() {}
void Editor::terrainToolInput(float) {}
void Editor::terrainOnRoad(uint32_t, RoadTerrainOp) {}
void Editor::terrainOnArea(SculptMode, bool) {}
void Editor::applyTerrain(const TerrainRegion&) {}
void Editor::waterToolInput() {}
void Editor::updateFillPreview() {}
void Editor::finishRiver() {}
void Editor::cancelFill() {}
void Editor::foliageToolInput(float) {}
void Editor::setFoliagePreset(int) {}
bool Editor::foliageBlocked(float, float, float) { return {}; }
