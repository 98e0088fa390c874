#pragma once
// Tunnels over a stretch of road between two clicks.

#include <cstdint>
#include <vector>

#include "model/curve.h"

class Editor;

void tunnelToolInput(Editor& editor);
const char* tunnelHint(const Editor& editor);
void uiTunnelPanel(Editor& editor);
