#pragma once
// The program's one window, with its OpenGL context and ImGui.

struct GLFWwindow;
struct Settings;

GLFWwindow* openWindow(Settings& settings);  // null without a display or OpenGL 4.1
void closeWindow(GLFWwindow* window);
void storeWindowPlace(GLFWwindow* window, Settings& settings);
