#pragma once
// What the left button holds: a drag, a stroke of a brush or an outline on the map, or a field in a panel.
//
// A tool takes hold of something at the press and leads it while it is at hand. How that ends stands here, and not in the tools:
// the button may come up over a panel, outside the window, or while the tool gets no input. All that changes the map meanwhile
// calls `continueStep`, so that `Editor::stepGoesOn` tells whether there is anything to take back.

class Editor;

// In each frame in which the button is up, before anything else: what it held has come to its end.
void letGo(Editor& editor);

// After the panels: a field that was left has made its step, and one that was left by Esc has changed nothing.
void leaveField(Editor& editor);

// While the button is held: ends what it holds, and the map is as it was at the press. Returns whether there was anything.
bool giveUp(Editor& editor);
