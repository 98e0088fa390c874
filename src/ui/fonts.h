#pragma once
// The program's fonts. They are baked at fixed pixel sizes, each size in use exactly, and baked anew when the scale changes.

#include <imgui.h>

#include <string>

struct UiFonts {
    ImFont* body = nullptr;
    ImFont* semibold = nullptr;
    ImFont* bold = nullptr;
    ImFont* display = nullptr;
};
const UiFonts& uiFonts();

// Bakes the fonts for an interface scale from the font files under `root`. Letters beyond Latin come from a system font.
bool buildFonts(const std::string& root, float scale);

// Text from outside, such as a map's name: its letters are baked before the next frame when they are missing.
void needGlyphs(const std::string& text);
bool fontsStale();  // letters or sizes were asked for that are not baked yet

// The baked font nearest to a pixel size, and that size noted down for the next bake.
ImFont* fontAt(ImFont* family, float px);
