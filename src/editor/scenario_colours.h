#pragma once
// One colour for each part that an actor plays, on the map, the timeline and in the panel.

#include <imgui.h>

#include "model/scenario.h"

ImU32 actorColour(const ScenarioActor& actor, int alpha = 255);
ImU32 actorTextColour(const ScenarioActor& actor);  // on a panel: dark enough for the light theme
ImU32 onPanel(ImU32 colour);                        // the same for any other bright colour
ImU32 passMark(bool pass);                          // of what a criterion came to...
ImVec4 passColour(bool pass);                       // ...and as text on a panel
