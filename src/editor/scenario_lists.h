#pragma once
// Selecting and adding scenarios and routes. They have no ids, and neither have a scenario's events: whatever refers to one holds
// its index in the list, which `followLists` corrects after each edit.

#include <vector>

#include "model/network.h"

class Editor;

// Whatever was under way or found out about another scenario or route ends. -1 for none.
void selectScenario(Editor& editor, int scenario);
void selectRoute(Editor& editor, int route);

// As an edit. Both select what they add.
void addScenario(Editor& editor, Scenario scenario);
void addRoute(Editor& editor, std::vector<ScenarioPoint> points);

// After an edit, undo or redo of the map that was `before`: moves or ends all that names a place in these lists.
void followLists(Editor& editor, const Network& before);
