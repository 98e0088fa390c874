#pragma once
// Smooth random fields that repeat after `period` cells in both directions.

#include <glm/vec2.hpp>

float tiledNoise(const glm::vec2& at, int period, int seed);  // 0..1

// Several sizes of it, each half as strong and twice as fine as the one before; 0..1, mostly near the middle.
float tiledClouds(const glm::vec2& at, int period, int layers, int seed);
