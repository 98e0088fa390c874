#pragma once

// m. What the fields for heights accept: ground from a heightmap or an elevation model may lie anywhere on Earth.
inline constexpr float kLowestPlace = -500, kHighestPlace = 9000;
