#pragma once
// One row for each tool: all that the rest of the editor knows of it. A tool's own state and functions stand in its header.

#include <span>
#include <vector>

#include "editor/editor_types.h"
#include "ui/icons.h"

class Editor;

// Keys that go to the tool alone while it is in the middle of something.
struct CapturedKeys {
    bool tools = false;   // the number keys choose no other tool
    bool remove = false;  // Delete and Backspace take back what it is making
    bool escape = false;  // Esc ends its work and leaves the selection
};

// Something that the mouse button holds on the map: a drag, a stroke of a brush, an outline. The tool begins it at the press and
// goes on with it in its `input`. The editor ends it, for the button may come up over a panel, outside the window, or while the
// tool gets no input.
struct MouseHold {
    bool (*goesOn)(const Editor&);
    void (*forget)(Editor&);            // the last step of its end, and the only one when Esc or undo gives it up
    void (*finish)(Editor&) = nullptr;  // before that, once the button is up: what `finishEdit` does not do by itself
};

struct ToolInfo {
    Tool tool;
    const char* name;
    const char* panel;  // title of the tool panel
    const char* key;    // empty when it has none...
    int keyCode;        // ...and 0
    ui::ToolArt art;
    float gap;            // px above its button, where a new group begins
    const char* counted;  // in the usage numbers
    const char* help;
    void (*input)(Editor&, float dt);      // reads the pointer on the map
    void (*settings)(Editor&);             // in the tool panel
    const char* (*hint)(const Editor&);    // in the status bar
    std::vector<const MouseHold*> holds;   // everything that can go on while the button is down; {} for a tool that only clicks
    void (*stop)(Editor&) = nullptr;       // ends what it is in the middle of
    bool (*undoBegun)(Editor&) = nullptr;  // what has begun and made no undo step yet; false when nothing has
    CapturedKeys (*captures)(const Editor&) = nullptr;
    // The pointer shows on everything else that it is out of reach; {} for a tool to which nothing is.
    std::vector<SelKind> actsOn = {};
};

std::span<const ToolInfo> toolTable();  // in the order of the rail
const ToolInfo& toolInfo(Tool tool);    // the first one for a tool that is not in the table

void switchTool(Editor& editor, Tool tool);  // the one way to another tool; begins to edit
void stopTool(Editor& editor);
CapturedKeys capturedKeys(const Editor& editor);
