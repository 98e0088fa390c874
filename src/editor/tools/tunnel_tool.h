#pragma once
// Tunnels over a stretch of road between two clicks.

class Editor;

void tunnelToolInput(Editor& editor);
const char* tunnelHint(const Editor& editor);
void tunnelEveryRoad(Editor& editor);  // where it runs under ground
void uiTunnelPanel(Editor& editor);
