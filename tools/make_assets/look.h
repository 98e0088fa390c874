#pragma once
// One picture of all models, for whoever changes their shapes.

#include <vector>

#include "models.h"
#include "render/image.h"

Image sideBySide(const std::vector<NamedModel>& models);
