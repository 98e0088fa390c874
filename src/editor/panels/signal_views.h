#pragma once
// What the signal program's editor shows of a running program.

#include <imgui.h>

#include "editor/editor.h"

ImU32 stateColour(SignalState state);

// One row per signal group, one box per stage; a click selects the stage (signal_plan.cpp).
void signalTimingBar(Editor& editor, const SignalProgram& program);

// Runs the preview, and shows how far it is.
void signalPreviewRow(Editor& editor, const SignalProgram& program);
