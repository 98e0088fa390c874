#pragma once
// Parameters that drive places on roads. An edit that moves the places has to move the parameters' values, too, or the next
// variant puts everybody back.

#include <functional>

#include "model/scenario.h"

// A number on a road that a parameter drives: a station, or the m to the right of a lane's middle.
struct BoundPlace {
    uint32_t road;
    int lane;
    bool station;
};

// What becomes of a number: `factor` times it, and `added`.
struct NumberMove {
    float factor = 1, added = 0;

    bool operator==(const NumberMove&) const = default;
};

// Call it before the places themselves have moved. A parameter whose fields don't move alike stays as it is.
void moveParams(Scenario& scenario, const std::function<NumberMove(const BoundPlace&)>& moveOf);
