#pragma once
// Pictures of solids with soft light and shadows, one ray at a time: for the art that we ship, not for the program's own views.

#include <functional>
#include <glm/vec3.hpp>
#include <vector>

#include "render/image.h"
#include "solid.h"

struct Lamp {
    glm::vec3 at;
    glm::vec3 light;       // at 1 m
    glm::vec3 beam{0};     // the way it shines; zero for all ways
    float narrowness = 0;  // of the beam
};

struct Sitting {
    glm::vec3 eye, target;
    float fov = 40;  // degrees, vertical
    glm::vec3 toSun;
    glm::vec3 sun;
    std::function<glm::vec3(const glm::vec3& direction)> sky;
    glm::vec3 ambient;
    float haze = 0;  // share of the view lost to the sky's colour in each metre
    std::vector<Lamp> lamps;
    int samples = 3;  // rays across a pixel, and as many down
};

// The light that reaches the eye, row by row from the top; `shown` makes a picture of it.
std::vector<glm::vec3> takePicture(const Solid& scene, const Sitting& sitting, int width, int height);

// Light spills over from pixels brighter than the screen can show.
void bloom(std::vector<glm::vec3>& light, int width, int height, float radius, float strength);

Image shown(const std::vector<glm::vec3>& light, int width, int height);
