#pragma once
// What follows from an edit by itself: tunnels go on through the junctions they reach, and lanes stay in line where roads join.

#include "topology/upkeep.h"

class Editor;

struct Upkeep {
    DueTunnels dueTunnels;  // once the mouse button is free
    bool restored = false;  // what was marked since comes from an undo or redo, which brings back a map that was in order
};

// For what was edited since the last time. Tunnels wait until the mouse button is free.
void doUpkeep(Editor& editor);

void finishUpkeep(Editor& editor);  // before an undo: does at once what waits for the button
void skipUpkeep(Editor& editor);    // after an undo or redo: the map that came back is in order
