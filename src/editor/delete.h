#pragma once
// Removing what is selected.

#include "editor/editor_types.h"

class Editor;

void deleteHit(Editor& editor, const Hit& hit);
void deleteSelection(Editor& editor);
void deletePoints(Editor& editor);  // all selected ones
