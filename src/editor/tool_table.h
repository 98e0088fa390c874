#pragma once
// One row for each tool: all that the rest of the editor knows of it. A tool's own state and functions stand in its header.

#include <vector>

#include "editor/editor_types.h"

class Editor;

// What a tool in the middle of something keeps for itself.
struct KeptKeys {
    bool tools = false;   // the number keys choose no other tool
    bool remove = false;  // Delete and Backspace take back what it is making
    bool escape = false;  // Esc ends its work and leaves the selection
};

struct ToolInfo {
    Tool tool;
    const char* name;
    const char* panel;    // title of the tool panel
    const char* key;      // empty when it has none...
    int keyCode;          // ...and 0
    int art;              // of `ui::drawToolArt`
    float gap;            // px above its button, where a new group begins
    const char* counted;  // in the usage numbers
    const char* help;
    void (*input)(Editor&, float dt);    // reads the pointer on the map
    void (*settings)(Editor&);           // in the tool panel
    const char* (*hint)(const Editor&);  // in the status bar
    void (*stop)(Editor&) = nullptr;     // ends what it is in the middle of
    bool (*drop)(Editor&) = nullptr;     // what has begun and made no undo step yet; false when nothing has
    KeptKeys (*keeps)(const Editor&) = nullptr;
    bool dragsEnds = false;  // of tunnels and barriers
};

const std::vector<ToolInfo>& toolTable();  // in the order of the rail
const ToolInfo& toolInfo(Tool tool);       // the first one for a tool that is not in the table

void switchTool(Editor& editor, Tool tool);  // the one way to another tool; begins to edit
void stopTool(Editor& editor);
KeptKeys keptKeys(const Editor& editor);
