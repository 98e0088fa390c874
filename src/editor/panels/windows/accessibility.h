#pragma once

class Editor;

struct Accessibility {
    bool open = false;
};

void keyboardNudge(Editor& editor);
