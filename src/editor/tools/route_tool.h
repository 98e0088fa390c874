#pragma once
// Waypoints of the map's routes, set by clicks on lanes while the Traffic tool edits routes.

#include "editor/editor.h"

bool routeChosen(const Editor& editor);

// Where a waypoint's marker stands. False when its road or lane is gone.
bool routePointPlace(const Editor& editor, const ScenarioPoint& point, glm::vec3& place);

bool routesInput(Editor& editor, const Ray& ray, bool clicked);

bool drivenLane(const Editor& editor, const ScenarioPoint& point);
