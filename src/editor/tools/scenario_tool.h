#pragma once

#include "editor/editor.h"

// Whether the wheel changes the speed of the actor under the pointer, in place of the zoom.
bool wheelSetsSpeed(const Editor& editor);
