#pragma once

// A sign's face as a square button. Returns whether it was clicked.
bool signTile(unsigned atlasTexture, int kind, float value, float size, bool selected, const char* tooltip);
