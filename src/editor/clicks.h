#pragma once
// Double clicks on the map with tools that know only single ones.

class Editor;

// Takes the click of this frame, if there is one: asked where it has something to do, once nothing else speaks against it. The
// second one of a double click counts only where the first had nothing to do. From afar it lies metres beside the first, and it
// would take the road below a marking.
bool takeClick(Editor& editor);

// The click of this frame did something without being taken, such as to select. The second one of a double click is not taken
// then.
void noteClick(Editor& editor);
