#pragma once
// The open map beside another version of it.

#include <memory>
#include <string>

#include "document/map_diff.h"
#include "editor/panels/windows/place_list.h"
#include "model/network.h"

class Editor;

struct CompareWindow {
    bool open = false, showOnMap = true;
    PlaceList list;
};

struct Comparison {
    std::unique_ptr<Network> base;
    std::string label;
    MapDiff diff;
    int revision = -1;  // of the map that `diff` describes...
    Network others;     // ...with its scenarios, routes, underlays and settings, which change without a new revision
    int hover = -1;
};

void setCompareBase(Editor& editor, Network base, const std::string& label);
