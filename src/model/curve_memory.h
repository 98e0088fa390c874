#pragma once

#include <string>
#include <unordered_map>

#include "model/curve.h"

// While it lives, its thread draws no line twice: `buildCurve` returns what it made of the same points before. For passes that
// ask for the roads of a map again and again. Inside another one it does nothing.
class CurveMemory {
public:
    using Curves = std::unordered_map<std::string, Curve>;  // by the bytes of their points

    CurveMemory();
    ~CurveMemory();
    CurveMemory& operator=(const CurveMemory&) = delete;

private:
    Curves curves_;
    Curves* const outer_;
};
