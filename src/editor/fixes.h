#pragma once

#include "validate/diagnostic.h"

class Editor;

bool fixButton(Editor& editor, const DiagFix& fix, const char* id, bool compact);
void applyFix(Editor& editor, const DiagFix& fix);
