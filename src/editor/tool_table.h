#pragma once
// What the screen says about each tool: on the rail, in the tool panel and in the list of commands.

#include <vector>

#include "editor/editor_types.h"

struct ToolInfo {
    Tool tool;
    const char* name;
    const char* panel;  // title of the tool panel
    const char* key;    // empty when it has none
    int art;            // of `ui::drawToolArt`
    float gap;          // px above its button, where a new group begins
    const char* help;
};

const std::vector<ToolInfo>& toolTable();  // in the order of the rail
const ToolInfo& toolInfo(Tool tool);       // the first one for a tool that is not in the table
