#pragma once
// One quad of paint given in road coordinates.

#include <array>

#include "geometry/mesh.h"
#include "model/curve.h"
#include "model/profile.h"

// `params` of solid paint: the line texture repeats every 8 m.
inline constexpr glm::vec4 kSolidPaint{8, 0, 0, 0};

// Lays a quad with the corners `st` (station, lateral position) on the road's lanes. `uv` are metres along and 0 to 1 across.
void markQuadST(MeshData& mesh, const Curve& curve, const Profile& profile, const std::array<glm::vec2, 4>& st,
                const std::array<glm::vec2, 4>& uv, const glm::vec4& rect = kRectWhite, const glm::vec4& params = kSolidPaint);
