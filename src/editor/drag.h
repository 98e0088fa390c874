#pragma once

class Editor;

void updateDrag(Editor& editor);  // while the button is held...
void finishDrag(Editor& editor);  // ...and once it is up
