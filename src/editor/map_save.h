#pragma once
// Saves a copy of the map on another thread while the user goes on. The map counts as saved when the file is whole.

#include <future>
#include <memory>
#include <string>

#include "model/network.h"

class Editor;

struct MapSave {
    std::future<std::string> job;  // gives what went wrong
    std::string path;
    std::shared_ptr<Network> map;  // as it was when the save began
    bool again = false;            // asked for once more meanwhile
    std::future<void> freed;       // letting go of a city takes a while, too
};

void saveSoon(Editor& editor, const std::string& path);   // beside the drawing, where the map is large
void startSave(Editor& editor, const std::string& path);  // after the one that runs
bool finishSave(Editor& editor);                          // waits for it; false when none ran or it failed
void pollSave(Editor& editor);                            // in every frame
