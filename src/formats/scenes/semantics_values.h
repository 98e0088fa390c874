#pragma once
// The values that all sections of the ground truth file share.

#include <glm/vec3.hpp>
#include <nlohmann/json.hpp>

#include "model/semantics.h"

nlohmann::json vec(const glm::vec3& v);  // to the millimetre
nlohmann::json classJson(SemClass value);
nlohmann::json matJson(SensorMat value);
