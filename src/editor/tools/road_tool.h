#pragma once
// Drawing roads: a click a point, each segment kept as soon as it ends.

#include <cstdint>
#include <functional>
#include <glm/vec3.hpp>
#include <optional>
#include <vector>

#include "editor/editor_types.h"
#include "editor/tool_table.h"
#include "model/network.h"
#include "topology/settle.h"

class Editor;
struct ImDrawList;

enum class RoadsMode : int { Roads, Decals, Signs };

struct RoadTool {
    RoadsMode mode = RoadsMode::Roads;
    bool drawCurve = false;     // a bend point comes before the end
    float drawHeight = 0;       // m
    bool drawOnTerrain = true;  // `drawHeight` counts from the ground
    Road drawTemplate;
    Profile& drawProfile = drawTemplate.profile;
    bool snapGrid = false, snapAngle = true;
    float gridSize = 1;  // m
};

enum class GuideKind { None, Tangent, Parallel };  // straight on from the road it starts at, or along one nearby

// The segment in progress.
struct SegmentDraft {
    bool drawing = false;
    bool begun = false;                    // with a step of its own, which its first segment goes into
    uint32_t from = 0, end = 0, road = 0;  // its nodes, of which `end` follows the pointer, and the road between them
    std::vector<glm::vec3> bends;
    std::optional<DrawnRoads> drawn;  // since the first click
    Hit hit;                          // what a click would join
    glm::vec3 cursor{0};

    bool guideActive = false;
    glm::vec3 guideOrigin{0}, guideDir{0};
    GuideKind guideKind = GuideKind::None;
};

void drawToolInput(Editor& editor);
void roadsToolInput(Editor& editor);  // roads, decals or signs
void uiRoadsPanel(Editor& editor);
const char* roadsHint(const Editor& editor);
CapturedKeys drawingKeys(const Editor& editor);
void endDraw(Editor& editor);
bool drawingRoad(const Editor& editor);                                      // a segment is in progress, and on the map
bool drawnAtPointer(const Editor& editor, uint32_t node);                    // the end of it that follows the pointer
void leaveOutDrawing(const Editor& editor, Network& map);                    // from a copy of the map
void withoutDrawing(Editor& editor, const std::function<void()>& act);       // while the map lacks that segment
bool drawGuides(Editor& editor, const glm::vec3& start, glm::vec3& cursor);  // moves `cursor` onto a guide, if one is near
void overlayGuides(Editor& editor, ImDrawList* list);
