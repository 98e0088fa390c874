#pragma once
// Edits of many points at once: raise, level, smooth, turn, spread and the like.

#include <cstdint>
#include <glm/vec3.hpp>

class Editor;

enum class BulkOp : int { Raise, SetHeight, Level, OnTerrain, EvenGrade, Smooth, Move, Rotate, Spread, Straighten };

struct PointEdits {
    float step = 0.5f, height = 0;  // m
    float angle = 15;               // degrees
    float scale = 1.1f;
    glm::vec3 move{0};
    glm::vec3 placeBefore{0};  // of the point whose position field is open
    float speed = 50;          // as the map's country shows speeds
};

bool arrowsMoveSelection(const Editor& editor);  // rather than the camera
void keyboardNudge(Editor& editor);              // moves the selection by the arrow keys that were pressed
void snapToTerrain(Editor& editor, uint32_t node);
void bulkOp(Editor& editor, BulkOp op, float amount, const glm::vec3& point = glm::vec3(0));
