#pragma once
// Piers under a road: one where it is clicked, or all that its elevated parts need.

class Editor;

void pierToolInput(Editor& editor);
const char* pierHint(const Editor& editor);
void uiPierPanel(Editor& editor);
