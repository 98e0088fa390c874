#pragma once
// Every command by its name.

#include <functional>
#include <string>
#include <vector>

#include "editor/commands.h"

struct CommandPalette {
    bool open = false, focus = false;
    std::string query;
    int highlight = 0;
    std::vector<Command> commands;    // as they were when it opened
    std::vector<std::string> recent;  // newest first
    std::function<void()> chosen;     // runs in the next frame
};

void openPalette(Editor& editor);
