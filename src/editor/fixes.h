#pragma once
// The button that applies a finding's fix. What a fix does stands in `validate/fixes.cpp`.

#include "validate/diagnostic.h"

class Editor;

bool fixButton(Editor& editor, const DiagFix& fix, const char* id, bool compact);
void applyFix(Editor& editor, const DiagFix& fix);
