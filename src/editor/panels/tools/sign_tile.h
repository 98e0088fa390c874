#pragma once
// What the signs to place and a sign's own settings have in common.

// A sign's face as a square button, as it looks where traffic keeps to that side. Returns whether it was clicked.
bool signTile(unsigned atlasTexture, int kind, float value, bool drivesLeft, float size, bool selected, const char* tooltip);

// Below a limit that is chosen for a sign.
void noteWhoseLimit();
