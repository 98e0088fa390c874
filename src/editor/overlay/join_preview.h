#pragma once
// How a road's end would lie after a fix that joins it, drawn while the pointer rests on the fix.

#include <glm/vec3.hpp>
#include <vector>

#include "validate/diagnostic.h"

class Editor;
struct ImDrawList;

struct JoinPreview {
    DiagFix fix;
    int frame = 0;
    bool built = false;
    int key = -1;  // the revision that the lines were made for
    std::vector<std::vector<glm::vec3>> lines;
};

void overlayJoinPreview(Editor& editor, ImDrawList* list);
