#pragma once
// A road leaves a lane split in line with it. Where it goes straight on to its next point, and one of the two moves aside, it
// would turn within a few metres: so it gets curve points, which spread the bend, and keeps them unless it is straight again.

#include <cstddef>
#include <cstdint>
#include <glm/vec3.hpp>
#include <vector>

#include "editor/editor_types.h"

class Editor;
class Network;

struct TurnPoints {
    uint32_t road = 0;
    std::vector<glm::vec3> first, last;  // before and behind the road's own curve points, on its straight line
    size_t own = 0;                      // how many these are
};

// What roads need when some points move aside.
std::vector<TurnPoints> neededTurnPoints(const Network& map, const std::vector<Sel>& moving);

// Puts them into those roads that don't have them, and returns these. What is selected or dragged keeps to its points, which get
// other numbers, and so does `moving`.
std::vector<TurnPoints> addTurnPoints(Editor& editor, const std::vector<TurnPoints>& all, std::vector<Sel>& moving);
void removeTurnPoints(Editor& editor, const std::vector<TurnPoints>& all, std::vector<Sel>& moving);
// Whether a road that has them is straight, or so short now that it would turn back there.
bool isIdle(const Network& map, const TurnPoints& turn);
// Once the points have moved: removes those that are idle.
void removeIdleTurnPoints(Editor& editor);
// Another state of the map is shown, in which roads may have them or not: the selection keeps to its points.
void followTurnPoints(Editor& editor, const Network& before);
