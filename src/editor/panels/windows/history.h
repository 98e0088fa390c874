#pragma once
// The steps taken so far, and versions of the map that were kept by name.

struct HistoryWindow {
    bool open = false;
    char snapshotName[96] = "";
};
