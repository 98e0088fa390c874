#pragma once
// The ends of tunnels and barriers, which can be dragged along their road.

#include <cstdint>
#include <glm/vec2.hpp>
#include <glm/vec3.hpp>

#include "editor/editor_types.h"

class Editor;
struct MouseHold;

extern const MouseHold kEndDrag;

// An end of a tunnel or barrier: 0 the one at the lower station, 1 the other.
struct EndHandleRef {
    SelKind kind = SelKind::None;
    uint32_t id = 0;
    int end = -1;
};

struct EndHandles {
    bool dragging = false;
    EndHandleRef drag, hover;
    bool moved = false;    // since it was grabbed
    glm::vec2 pressed{0};  // px, where it was grabbed
    float offset = 0;      // m along the road from the pointer to the end
};

bool endHandlesInput(Editor& editor);
bool endHandle(const Editor& editor, SelKind kind, uint32_t id, int end, glm::vec3& out);
