#pragma once
// A brush that scatters trees, bushes and rocks.

#include <cstdint>
#include <glm/vec2.hpp>
#include <glm/vec3.hpp>
#include <unordered_map>
#include <vector>

class Editor;

struct FoliageTool {
    std::vector<int> foliageSet;  // models of the catalogue
    float foliageRadius = 15;     // m
    float foliageDensity = 4;     // models per 100 m2
    float foliageSpacing = 3;     // m
    float foliageScaleMin = 0.8f, foliageScaleMax = 1.25f;
    bool avoidRoads = true, avoidWater = true, eraseAllProps = false;
};

struct FoliageWork {
    glm::vec3 foliageCursor{0};
    bool foliageCursorValid = false;
    bool foliagePainting = false;
    float foliageCarry = 0;
    uint32_t foliageSeed = 12345;
    std::unordered_map<int64_t, std::vector<glm::vec2>> foliageGrid;
    float foliageCell = 3;                                 // m
    std::vector<uint32_t> foliageRoads, foliageJunctions;  // near the brush
};

void foliageToolInput(Editor& editor, float dt);
void setFoliagePreset(Editor& editor, int preset);
bool foliageBlocked(const Editor& editor, float x, float z, float ground);  // for places under the brush
void uiFoliagePanel(Editor& editor);
