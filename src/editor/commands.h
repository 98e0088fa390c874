#pragma once
// One row of the command table: whatever the editor can do, by name.

#include <functional>
#include <string>

#include "editor/editor.h"
#include "ui/icons.h"

struct Editor::Command {
    std::string category;  // shown in front of the label
    std::string label;
    std::string reason;         // why it can't run now; empty when it can
    const char* shortcut = "";  // for display only
    ui::Icon icon{};
    int art = -1;  // a tool's picture in place of the icon
    std::function<void()> action;
};
