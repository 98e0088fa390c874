#pragma once
// Ruler and sight distance.

#include <cstdint>
#include <glm/vec3.hpp>
#include <vector>

#include "editor/editor_types.h"

class Editor;

enum class MeasureMode : int { Ruler, Sight };

struct MeasureTool {
    bool measuring = false;
    MeasureMode mode = MeasureMode::Ruler;
};

struct Measured {
    std::vector<glm::vec3> points;
    glm::vec3 cursor{0};
    Hit hover;
    bool sightValid = false;
    uint32_t sightRoad = 0;
    float sightS = 0, sightLateral = 0;
    float sightSpeed = 0;                           // km/h
    float sightDistance = 0, stoppingDistance = 0;  // m
    int sightDir = 1;
    int startFrame = 0;
};

void startMeasure(Editor& editor);  // or ends it
void measureInput(Editor& editor);
