#pragma once
// The program's mark, its logo, at any size.

#include <imgui.h>

#include <string>

void loadMark(const std::string& root);  // with the GL context current; without its picture the mark is line art
void drawMark(ImDrawList* list, ImVec2 pos, float size);
