#pragma once
// Hints at the tool that fits what the pointer rests on.

#include <cstdint>

#include "editor/editor_types.h"

class Editor;
struct ImDrawList;

struct Affordance {
    Hit hit;                   // what the active tool does not edit...
    Tool tool = Tool::Select;  // ...but this one does
    double time = 0;
    uint32_t junctionHover = 0;
    double junctionHoverTime = 0;
};

bool toolActsOn(Tool tool, SelKind kind);
Tool toolFor(SelKind kind);
void affordanceInput(Editor& editor);
uint32_t junctionBadgeNode(const Editor& editor);
void overlayAffordance(Editor& editor, ImDrawList* list);
