#pragma once
// Numbers that look random and are the same on every machine.

#include <cstdint>

class Chance {
public:
    explicit Chance(uint32_t seed) : state_(seed * 2654435761u + 12345) {}

    float next() {  // 0..1
        state_ = state_ * 1664525u + 1013904223u;
        uint32_t mixed = state_ ^ state_ >> 15;
        mixed *= 2246822519u;
        return float((mixed ^ mixed >> 13) >> 8) / 16777216.f;
    }
    float between(float low, float high) { return low + (high - low) * next(); }

private:
    uint32_t state_;
};
