#pragma once
// Seeded noise that shapes new maps. The same point and seed always give the same value, on any thread.

#include <cstdint>
#include <glm/vec2.hpp>

uint32_t noiseHash(int ix, int iz, uint32_t seed);

// Smooth in -1..1, and 0 at every whole x and z.
float gradientNoise(float x, float z, uint32_t seed);

// Octaves of gradient noise, each half as strong and twice as fine.
float fbm(float x, float z, uint32_t seed, int octaves);

// Moves a point about, so that shapes drawn there lose their regularity.
glm::vec2 warpDomain(float x, float z, uint32_t seed, float strength);

// Sharp crests and wide valleys, 0..1.
float ridgedNoise(float x, float z, uint32_t seed);
