#pragma once
// Draws marks over the map: lines along roads, outlines, dots and labels, given by places in the world.
//
// Widths, radii and text offsets are px at an interface scale of 1. A place behind the camera is left out.

#include <imgui.h>

#include <functional>
#include <string>
#include <vector>

#include "editor/editor.h"
#include "topology/movements.h"

inline constexpr ImU32 kSelectedMark = IM_COL32(255, 255, 255, 225);
inline constexpr ImU32 kNeutralMark = IM_COL32(185, 188, 194, 255);  // under the pointer
inline constexpr ImU32 kDeleteMark = IM_COL32(255, 80, 70, 255);     // the same while the Delete tool is active
inline constexpr ImU32 kGoMark = IM_COL32(120, 255, 140, 255);       // what a click would make
inline constexpr ImU32 kStopMark = IM_COL32(255, 90, 80, 255);       // what cannot be made
inline constexpr ImU32 kNoteMark = IM_COL32(255, 200, 110, 255);
inline constexpr ImU32 kDarkMark = IM_COL32(12, 12, 14, 255);
inline constexpr ImU32 kHandleFill = IM_COL32(12, 12, 14, 235);
inline constexpr ImU32 kWhiteMark = IM_COL32(255, 255, 255, 255);

struct Stroke {
    ImU32 colour;
    float width;
};

// Labels that keep apart, above every mark that is drawn while this lives.
struct LabelLayer {
    explicit LabelLayer(ImDrawList* marks) : list(marks) { list->ChannelsSplit(2); }
    ~LabelLayer() { list->ChannelsMerge(); }
    LabelLayer(const LabelLayer&) = delete;
    LabelLayer& operator=(const LabelLayer&) = delete;

    ImDrawList* list;
    std::vector<ImVec4> boxes;  // px, where labels stand: the next one rises above those that it would lie on
};

struct MapPen {
    const Editor& editor;
    ImDrawList* list;
    LabelLayer* labels = nullptr;

    // A line along a road at a lateral offset that may change with the station; where that is NaN, the line has a gap. `profile`
    // gives the surface's height where it is not the road's own.
    void traceRoadLine(uint32_t road, RoadSpan span, const std::function<float(float)>& lateral, const Stroke& stroke,
                       const Profile* profile = nullptr) const;
    void outlineLane(uint32_t road, int lane, const Stroke& stroke) const;
    void outlineRoadPoints(uint32_t road, const std::vector<glm::vec2>& points, bool closed, const Stroke& stroke) const;

    void polyline(const std::vector<glm::vec3>& points, const Stroke& stroke, bool closed = false) const;
    void dot(const glm::vec3& place, float radius, ImU32 colour) const;
    void ring(const glm::vec3& place, float radius, const Stroke& stroke) const;
    void handle(const glm::vec3& place, bool hovered, float radius) const;  // of something that can be dragged

    // A text on a dark box, wrapped where it grows long.
    void drawLabel(const ImVec2& position, ImU32 colour, const std::string& text) const;
    void labelAbove(const glm::vec3& place, ImU32 colour, const std::string& text) const;
    void labelBeside(const glm::vec3& place, const ImVec2& offset, ImU32 colour, const std::string& text) const;
};

// A place on a road's surface, `lift` metres above it.
glm::vec3 surfacePlace(const RoadGeo& geo, const Profile& profile, float s, float t, float lift);

// Where a text beside a mark begins, in pixels: on the mark's other side where a panel would cut it off.
float textStart(const Editor& editor, float px, float gap, float width);
