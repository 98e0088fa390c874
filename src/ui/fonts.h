#pragma once
// The program's fonts. They are baked at fixed pixel sizes, each size in use exactly, and baked again when the scale changes.

#include <imgui.h>

#include <string>

struct UiFonts {
    ImFont* body = nullptr;
    ImFont* semibold = nullptr;
    ImFont* bold = nullptr;
    ImFont* display = nullptr;
};
const UiFonts& uiFonts();

// Bakes the fonts for an interface scale from the font files under `root`. Letters that Open Sans lacks come
// from the system's fonts.
bool buildFonts(const std::string& root, float scale);

// Text from outside, such as a map's name: its letters are baked before the next frame when they are missing.
void needGlyphs(const std::string& text);
bool fontsStale();  // letters or sizes were asked for that are not baked yet

// A family at a size, in px at an interface scale of 1. A size that is new is baked before the next frame; the nearest one stands
// in until then.
ImFont* fontAt(ImFont* family, float px);
