#pragma once
// A hidden window that draws the program's interface.

#include <functional>

#include "support/gl_window.h"

class UiWindow : public GlWindow {
public:
    UiWindow(int width, int height);
    ~UiWindow();

    void setLook(bool dark, float scale);

    // Runs `draw` between the beginning and the end of a frame. Fonts that it asks for are baked before the next one.
    void frame(const std::function<void()>& draw);
};
