#pragma once
// One traffic sign: a post and a two-sided plate, or the model of a signal head.

#include "geometry/mesh.h"

// `pos` is the sign's foot, `facing` the direction that its face looks to. An unknown kind adds nothing.
void buildSignGeometry(int kind, float value, const glm::vec3& pos, const glm::vec3& facing, MeshData& mesh,
                       bool drivesLeft = false);
