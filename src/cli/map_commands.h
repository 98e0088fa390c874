#pragma once
// Commands that look at the map as a whole. Each returns the program's exit code.

struct MapCall;

int presetsCommand();
int infoCommand(const MapCall& call);
