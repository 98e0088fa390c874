#pragma once
// Esc while the left button is held.

class Editor;

// Ends what is being dragged or painted, and the map is as it was before. Returns whether there was anything.
bool giveUpDrag(Editor& editor);
