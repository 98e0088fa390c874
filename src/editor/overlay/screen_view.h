#pragma once
// What `Editor::project` answers, for thousands of places in one frame: the camera is worked out once.

#include <imgui.h>

#include <glm/mat4x4.hpp>

#include "editor/editor.h"
#include "render/frustum.h"
#include "ui/theme.h"

inline ImVec2 im(const glm::vec2& p) { return {p.x, p.y}; }

class ScreenView {
public:
    explicit ScreenView(const Editor& editor)
        : lightPaper_(editor.linework && !editor.semanticLook && !ui::blueprint().dark),
          size_(editor.viewportSize),
          clip_(editor.camera.proj(size_.x / size_.y) * editor.camera.view()),
          frustum_(clip_) {}

    bool project(const glm::vec3& p, glm::vec2& px) const {
        const glm::vec4 c = clip_ * glm::vec4(p, 1);
        if (c.w < 0.05f) return false;
        px = {size_.x * (c.x / c.w * 0.5f + 0.5f), size_.y * (0.5f - c.y / c.w * 0.5f)};
        return c.z / c.w < 1;
    }

    // Whether a mark there can reach into the picture.
    bool shows(const glm::vec2& px, float reach) const {
        return px.x > -reach && px.y > -reach && px.x < size_.x + reach && px.y < size_.y + reach;
    }
    bool sees(const RoadGeo& road) const { return frustum_.sees(road.boundsMin, road.boundsMax); }

    // Lines over the map: white, but ink where the map is drawn on light paper.
    ImU32 chalk(int alpha) const { return lightPaper_ ? IM_COL32(12, 12, 14, alpha) : IM_COL32(255, 255, 255, alpha); }

private:
    bool lightPaper_;
    glm::vec2 size_;
    glm::mat4 clip_;
    Frustum frustum_;
};
