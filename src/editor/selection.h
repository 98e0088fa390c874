#pragma once
// Several selected points of the roads, and the places of them all.

#include <glm/vec2.hpp>
#include <glm/vec3.hpp>
#include <vector>

#include "editor/editor_types.h"

class Editor;
struct Road;

bool pointSelected(const Editor& editor, const Sel& point);
void togglePoint(Editor& editor, const Sel& point);
glm::vec3 pointPos(const Editor& editor, const Sel& point);
bool pointValid(const Editor& editor, const Sel& point);
void setPointPos(Editor& editor, const Sel& point, const glm::vec3& pos);
std::vector<Sel> pointsOf(const Road& road);  // in the order of `Network::roadPoints`
std::vector<Sel> pointPath(const Editor& editor, const Sel& a, const Sel& b, std::vector<uint32_t>* roads);
std::vector<uint32_t> selectedRoads(const Editor& editor);  // those between selected points: `roadSelection` is not among them
std::vector<uint32_t> pickedRoads(const Editor& editor);    // all that a command works on, however they were selected

// The line across the road by which a point is drawn and grabbed.
bool pointLine(const Editor& editor, const Sel& point, glm::vec3& a, glm::vec3& b);
// Where the two handles of the selected point are, in pixels; false when it has none.
bool pointGizmo(const Editor& editor, glm::vec2& point, glm::vec2& handle);

// The one way to select something, unless the click extends a selection: ends that of several roads, lanes or points, and every
// waiting pick on the map.
void selectOnly(Editor& editor, const Sel& sel);
