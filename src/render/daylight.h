#pragma once
// The colours of sun, sky and air for a time of day and weather.

#include <glm/vec3.hpp>

struct RenderSettings;

struct Daylight {
    glm::vec3 toSun{0, 1, 0};
    glm::vec3 sun{1}, sky{1}, ground{1};  // light, not screen colours
    glm::vec3 haze{1};                    // what distance fades into
    float fogDensity = 0;                 // 1/m
};

// `viewDistance` is how far the eye is from what it looks at.
Daylight daylightOf(const RenderSettings& settings, float viewDistance);
