#include "support/gl_window.h"

#include <epoxy/gl.h>
//
#include <GLFW/glfw3.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>

GlWindow::GlWindow(int w, int h) : width(w), height(h) {
    if (!glfwInit()) throw std::runtime_error("no display: run the window tests under xvfb-run");
    glfwWindowHint(GLFW_CONTEXT_VERSION_MAJOR, 4);
    glfwWindowHint(GLFW_CONTEXT_VERSION_MINOR, 1);
    glfwWindowHint(GLFW_OPENGL_PROFILE, GLFW_OPENGL_CORE_PROFILE);
    glfwWindowHint(GLFW_OPENGL_FORWARD_COMPAT, GLFW_TRUE);
    window = glfwCreateWindow(width, height, "test", nullptr, nullptr);
    if (!window) throw std::runtime_error("no OpenGL 4.1");
    glfwMakeContextCurrent(window);
}

// GLFW stays connected: a display that loses its last client starts anew, and the next test would find none.
GlWindow::~GlWindow() { glfwDestroyWindow(window); }

Image GlWindow::picture() const {
    Image picture(width, height);
    glPixelStorei(GL_PACK_ALIGNMENT, 1);
    glReadPixels(0, 0, width, height, GL_RGBA, GL_UNSIGNED_BYTE, picture.rgba.data());
    for (int y = 0; y < height / 2; ++y)
        std::swap_ranges(picture.pixel(0, y), picture.pixel(0, y) + width * 4, picture.pixel(0, height - 1 - y));
    return picture;
}

double contrast(const Image& picture) {
    double sum = 0, squares = 0;
    const double count = double(picture.width) * picture.height;
    for (size_t i = 0; i + 3 < picture.rgba.size(); i += 4) {
        const uint8_t* c = &picture.rgba[i];
        const double luma = 0.2126 * c[0] + 0.7152 * c[1] + 0.0722 * c[2];
        sum += luma;
        squares += luma * luma;
    }
    return std::sqrt(std::max(0.0, squares / count - sum * sum / count / count));
}
