#pragma once

#include <cstdint>
#include <glm/vec3.hpp>
#include <vector>

class Editor;

// The place of a point of these roads, as a field. What would make one of them longer than any real road is refused with a note.
bool roadPointRow(Editor& editor, const char* label, glm::vec3& place, const std::vector<uint32_t>& roads);
