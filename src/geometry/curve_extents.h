#pragma once
// Where a road runs, for questions to a grid of boxes: the box around all of a long one would hold half a town.

#include <vector>

#include "model/curve.h"
#include "model/plane.h"

// Adds boxes around short pieces of a road.
void addCurveExtents(const Curve& curve, std::vector<Extent>& places);
