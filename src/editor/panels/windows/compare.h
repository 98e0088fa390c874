#pragma once
// The open map beside another version of it.

#include <memory>
#include <string>

#include "document/map_diff.h"
#include "model/network.h"

class Editor;

struct CompareWindow {
    bool compareOpen = false, compareShowOnMap = true;
};

struct Comparison {
    std::unique_ptr<Network> compareBase;
    std::string compareLabel;
    MapDiff compareDiff;
    int compareKey = -1;  // the revision that `compareDiff` describes
    int compareHover = -1;
};

void setCompareBase(Editor& editor, Network base, const std::string& label);
