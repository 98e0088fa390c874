#pragma once
// A road leaves a lane split in line with it. Where it goes straight on to its next point, and that is dragged aside, it would
// turn within a few metres. So it gets curve points for the drag, which spread the bend, and keeps them unless it is straight
// again.

class Editor;

// Before what is dragged moves for the first time.
void addTurnPoints(Editor& editor);
// At the end of the drag.
void dropIdleTurnPoints(Editor& editor);
// The drag is given up.
void dropTurnPoints(Editor& editor);
