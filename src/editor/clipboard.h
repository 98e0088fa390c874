#pragma once
// Roads from one place or map to another.

class Editor;

void copyRoads(Editor& editor);
bool clipboardHasRoads();
void pasteRoads(Editor& editor);
