#pragma once
// Guard rails, walls and fences along a road: all of it, or the stretch between two clicks.

#include <cstdint>
#include <vector>

#include "model/network.h"

class Editor;

void barrierToolInput(Editor& editor);
const char* barrierHint(const Editor& editor);
void uiBarrierPanel(Editor& editor);

// What the settings make of a click at `t` across the road, from station `a` to `b` in either order.
std::vector<Barrier> planBarriers(const Editor& editor, uint32_t road, float a, float b, float t);
