#pragma once
// What follows from an edit by itself: tunnels go on through the junctions they reach, and lanes stay in line where roads join.

class Editor;

// For what was edited since the last time. Tunnels wait until the mouse button is free.
void keepMapSound(Editor& editor);

// A step is taken back or replayed as it was: all that is due is done before, and nothing follows from it afterwards.
void finishUpkeep(Editor& editor);
void skipUpkeep(Editor& editor);
