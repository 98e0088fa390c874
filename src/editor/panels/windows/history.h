#pragma once
// The steps taken so far, and versions of the map that were kept by name.

#include <string>
#include <vector>

class Editor;
struct Network;

struct Snapshot {
    std::string name;
    std::string path;  // empty for one held in memory...
    std::string json;  // ...as this text
    double time = 0;   // s since 1970
};

struct HistoryWindow {
    bool historyOpen = false;
    char snapshotName[96] = "";
};

struct Snapshots {
    std::vector<Snapshot> snapshots;    // newest first
    std::string snapshotsFor = "\x01";  // the path that they were read for; at first none
};

std::string snapshotDir(const Editor& editor);
void loadSnapshots(Editor& editor);
bool takeSnapshot(Editor& editor, const std::string& name);
bool readSnapshot(Editor& editor, const Snapshot& snapshot, Network& out);
