#pragma once
// The steps that can be taken back, with what the history says of them.

#include <string>

#include "model/network.h"

class Editor;

struct HistoryInfo {
    double time = 0;  // s since 1970
    std::string label;
    int labelKey = -1;  // the revision that the label of the newest step describes; -1 fixed, -2 to be made anew
};

std::string historyLabel(Editor& editor, size_t step);
void goToHistory(Editor& editor, int steps);
