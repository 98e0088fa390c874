#pragma once
// Lakes, ponds and rivers.

#include <cmath>
#include <glm/vec2.hpp>
#include <glm/vec3.hpp>
#include <vector>

#include "editor/tool_table.h"
#include "geometry/gpu_mesh.h"

class Editor;
struct MouseHold;
struct Renderer;

inline constexpr float kBelowRim = 0.02f;  // m, so that a full basin does not run over

enum class WaterMode : int { Fill, Brush, Area, River };

struct WaterTool {
    WaterMode mode = WaterMode::Fill;
    bool relative = true;
    float level = 0, aboveGround = 1, brushRadius = 10, bedDepth = 1.5f, bankWidth = 6;  // m
    float riverWidth = 8, riverDepth = 2;                                                // m
    bool lasso = false;
};

extern const MouseHold kWaterStroke;

struct WaterWork {
    explicit WaterWork(Renderer& renderer) : renderer(renderer) {}
    ~WaterWork();

    glm::vec3 cursor{0};
    bool cursorValid = false;
    bool brushActive = false;
    glm::vec2 brushedAt{0};
    float brushLevel = 0;
    bool dragging = false;
    glm::vec2 pressPos{0};
    glm::vec3 pressPoint{0};
    std::vector<glm::vec2> stroke, riverPoints;  // (x, z)

    bool fillArmed = false;  // a click chose a basin; the pointer's height sets the level
    glm::vec3 fillSeed{0};
    glm::vec2 fillPressPos{0};
    float fillStartLevel = 0, fillLevel = 0;
    float basinRim = NAN, fillSnapped = NAN;  // NaN = none
    std::vector<float> fillSnapLevels;
    float fillPreviewLevel = NAN;
    double fillPreviewTime = 0;
    int fillCellCount = 0;
    bool fillReachesEdge = false;
    GpuMesh fillPreview;  // lent to the renderer
    Renderer& renderer;
};

void waterToolInput(Editor& editor);
const char* waterHint(const Editor& editor);
void stopWater(Editor& editor);
bool undoWater(Editor& editor);
CapturedKeys waterKeys(const Editor& editor);
void updateFillPreview(Editor& editor);
void finishRiver(Editor& editor);
void cancelFill(Editor& editor);
void uiWaterPanel(Editor& editor);
