#pragma once

#include <string>

struct Terrain;

// The ground as a 16-bit greyscale PNG, north up, from black at the lowest to white at the highest sample. Beside it lie the same
// samples as a ".r16" file and a ".json" that tells the heights. On failure `error`, which may be null, gets one sentence.
bool exportHeightmap(const Terrain& terrain, const std::string& path, std::string* error);
