#pragma once
// Versions of the map that were kept by name: in files beside it, or in memory while it has none.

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

struct Snapshots {
    std::vector<Snapshot> list;    // newest first
    std::string readFor = "\x01";  // the path that they were read for; at first none
};

std::string snapshotDir(const Editor& editor);  // empty where no files can be kept
void loadSnapshots(Editor& editor);
bool takeSnapshot(Editor& editor, const std::string& name);
bool readSnapshot(Editor& editor, const Snapshot& snapshot, Network& out);
void deleteSnapshot(Editor& editor, size_t i);
