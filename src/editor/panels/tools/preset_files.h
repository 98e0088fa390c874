#pragma once

#include <string>

class Editor;

void presetFileButtons(Editor& editor);
void exportPresets(Editor& editor, const std::string& path);
void importPresets(Editor& editor, const std::string& path);
