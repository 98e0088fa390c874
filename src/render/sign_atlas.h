#pragma once
// Every traffic sign face in one square picture, cells as the sign catalogue numbers them.

#include <string>

#include "render/image.h"

Image renderSignAtlas(const std::string& fontPath, int cellPx);
