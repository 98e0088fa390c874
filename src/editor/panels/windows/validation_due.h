#pragma once

class Editor;

// Whether the map is to be checked again by itself: it changed, nobody is in the middle of a drag or a road, and since the
// last check at least `quiet` seconds passed.
bool validationDue(const Editor& editor, double quiet);
