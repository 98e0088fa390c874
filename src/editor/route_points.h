#pragma once
// What the routes' panel, map input and overlay share.

#include "editor/editor.h"

bool routeChosen(const Editor& editor);

// Where a waypoint's marker stands. False when its road or lane is gone.
bool routePointPlace(const Editor& editor, const ScenarioPoint& point, glm::vec3& place);

bool drivenLane(const Editor& editor, const ScenarioPoint& point);
