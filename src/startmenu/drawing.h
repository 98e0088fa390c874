#pragma once
// What the pages of the start screen draw with. Sizes are px at an interface scale of 1.

#include <imgui.h>

#include <cstdint>
#include <string>

struct Image;

float scaled(float px);
ImVec2 scaled(float x, float y);
void gap(float height);

ImVec2 textSize(ImFont* family, float px, const std::string& text);
// At a place on the screen, and cut with "…" where `width` (in pixels of the screen) ends.
void textAt(ImDrawList* list, ImVec2 at, ImFont* family, float px, ImU32 colour, const std::string& text, float width = 0);
void wrappedText(const ImVec4& colour, const char* text, float width);

bool linkButton(const char* label, const char* id = nullptr);
void dashedLine(ImDrawList* list, ImVec2 from, ImVec2 to, ImU32 colour);

// Behind pictures that are not there yet, in the light theme.
inline const ImVec4 kMapPaper(0.985f, 0.99f, 1, 1), kProjectPaper(0.94f, 0.955f, 0.975f, 1);

struct Picture {
    uint32_t texture = 0;  // GL name
    int width = 0, height = 0;
};
void setPicture(Picture& picture, const Image& image);                                 // an empty image takes it away
void drawContained(ImDrawList* list, const Picture& picture, ImVec2 min, ImVec2 max);  // all of it
void drawCovering(ImDrawList* list, const Picture& picture, ImVec2 min, ImVec2 max);   // as much as fills the box
