#pragma once
// Scenarios, their events and routes have no ids: what the editor selects among them, it knows by their place in a list.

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
