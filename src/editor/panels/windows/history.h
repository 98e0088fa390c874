#pragma once
// The steps taken so far, and versions of the map that were kept by name.

#include <string>

struct HistoryWindow {
    bool open = false;
    std::string snapshotName;
};
