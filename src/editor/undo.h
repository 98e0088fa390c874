#pragma once
// The steps that can be taken back, with what the history says of them.

#include <functional>
#include <string>

#include "model/network.h"

class Editor;

struct UndoStep {
    Network map;      // as it was before the edit; among the steps to redo, as it was after it
    double time = 0;  // s since 1970
    std::string label;
    int labelKey = -1;       // the revision that the label of the newest step describes; -1 fixed, -2 to be made anew
    bool placesDue = false;  // points were moved since, in a field that is still open (edit_points.h)
};

std::string historyLabel(Editor& editor, size_t step);
void goToHistory(Editor& editor, int steps);

// One edit of the map as one undo step. It marks what must be rebuilt, and leaves no trace when nothing changed; a change that
// returns false is taken back whole. Returns whether the map is another one. Drags and brushes, where every frame counts, push
// their step by hand.
bool edit(Editor& editor, const std::function<bool(Network&)>& change);
