#include "startmenu/mark.h"

#include <algorithm>
#include <glm/vec2.hpp>
#include <vector>

#include "render/drawings.h"
#include "render/texture.h"

namespace {

constexpr float kDesignSize = 64;  // px, the square that the strokes are drawn in
constexpr float kStroke = 1.4f;

uint32_t gLogo = 0;  // lives as long as the GL context

void drawStrokes(ImDrawList* list, ImVec2 pos, float size) {
    static const std::vector<std::vector<glm::vec2>> strokes = logoMarkFallback();
    const float scale = size / kDesignSize;
    list->AddRectFilled(pos, ImVec2(pos.x + size, pos.y + size), IM_COL32_BLACK);
    for (const auto& stroke : strokes) {
        if (stroke.size() == 2 && stroke[0] == stroke[1]) continue;
        for (const glm::vec2& p : stroke) list->PathLineTo(ImVec2(pos.x + p.x * scale, pos.y + p.y * scale));
        list->PathStroke(IM_COL32_WHITE, 0, std::max(1.f, kStroke * scale));
    }
}

}  // namespace

void loadMark(const std::string& root) {
    Image logo;
    gLogo = loadPng(logo, root + "/resources/art/logo-256.png") ? uploadTexture(logo) : 0;
}

void drawMark(ImDrawList* list, ImVec2 pos, float size) {
    if (gLogo)
        list->AddImage(ImTextureID(intptr_t(gLogo)), pos, ImVec2(pos.x + size, pos.y + size));
    else
        drawStrokes(list, pos, size);
}
