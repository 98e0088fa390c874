#include "render/daylight.h"

#include <algorithm>
#include <cmath>
#include <glm/common.hpp>
#include <glm/trigonometric.hpp>

#include "render/renderer.h"

namespace {

constexpr float kClearAir = 0.00009f;        // 1/m, the haze of a fine day
constexpr float kHazyDistance = 400;         // m between eye and target up to which the air is as thick
constexpr float kContrastThreshold = 3.91f;  // -ln 0.02: contrast left at the visual range

}  // namespace

Daylight daylightOf(const RenderSettings& settings, float viewDistance) {
    const float azimuth = glm::radians(settings.sunAzimuth), elevation = glm::radians(settings.sunElevation);
    const float clouds = std::clamp(settings.cloudCover, 0.f, 1.f), day = std::clamp(settings.daylight, 0.f, 1.f);
    const float level = std::cos(elevation);
    Daylight light;
    light.toSun = {std::sin(azimuth) * level, std::sin(elevation), std::cos(azimuth) * level};

    // A low sun is warm and weak, since its light comes a long way through the air.
    const float high = glm::smoothstep(0.f, 0.5f, light.toSun.y);
    light.sun = glm::mix(glm::vec3(1.9f, 0.95f, 0.45f), glm::vec3(2.35f, 2.2f, 1.95f), high) * (1 - 0.85f * clouds);
    const glm::vec3 blue = glm::mix(glm::vec3(0.42f, 0.46f, 0.62f), glm::vec3(0.5f, 0.66f, 0.9f), high);
    light.sky = glm::mix(blue, glm::vec3(0.72f, 0.76f, 0.82f), clouds);
    light.ground = glm::vec3(0.27f, 0.26f, 0.22f);
    light.haze = glm::mix(glm::mix(glm::vec3(1.1f, 0.82f, 0.66f), glm::vec3(0.74f, 1.0f, 1.34f), high),
                          glm::vec3(0.7f, 0.73f, 0.77f), clouds);

    // The map is still edited at night: there is light enough to tell road, paint and grass apart, under a dark sky.
    constexpr float kSeenAtNight = 8;
    const glm::vec3 night(0.035f, 0.045f, 0.075f);
    light.day = day;
    light.sun *= day;
    light.sky = glm::mix(kSeenAtNight * night, light.sky, day);
    light.ground *= 0.08f + 0.92f * day;
    light.haze = glm::mix(night, light.haze, day);

    // Haze tells near from far. Over a whole city it would only hide the roads.
    light.hazeDensity = kClearAir * std::max(settings.fog, 0.f) * kHazyDistance / std::max(viewDistance, kHazyDistance);
    // Fog begins where one looks at the map from. Else it would hide the whole map from an eye farther away than one sees in it.
    if (settings.scenarioFog > 0) light.fogDensity = kContrastThreshold / settings.scenarioFog;
    light.fogStart = viewDistance;
    return light;
}
