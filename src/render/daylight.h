#pragma once
// The colours of sun, sky and air for a time of day and weather.

#include <glm/vec3.hpp>

struct RenderSettings;

struct Daylight {
    glm::vec3 toSun{0, 1, 0};
    glm::vec3 sun{1}, sky{1}, ground{1};  // light, not screen colours
    glm::vec3 haze{1};                    // what distance fades into
    float day = 1;                        // 0 at night
    float hazeDensity = 0;                // 1/m, of the ordinary air
    float fogDensity = 0, fogStart = 0;   // 1/m and m from the eye, of a scenario's fog
};

// `viewDistance` is how far the eye is from what it looks at.
Daylight daylightOf(const RenderSettings& settings, float viewDistance);
