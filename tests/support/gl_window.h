#pragma once
// A hidden window with an OpenGL context, for tests that draw.

#include "render/image.h"

struct GLFWwindow;

class GlWindow {
public:
    GlWindow(int width, int height);
    ~GlWindow();
    GlWindow(const GlWindow&) = delete;
    GlWindow& operator=(const GlWindow&) = delete;

    Image picture() const;  // what the window's framebuffer holds

    GLFWwindow* window = nullptr;
    int width, height;
};

// How much the brightness varies, 0 for a blank picture.
double contrast(const Image& picture);
