#pragma once

class Editor;

struct Accessibility {
    bool showAccessibility = false;
};

void keyboardNudge(Editor& editor);
