#pragma once
// Commands that check a map, and mend what can be mended without asking. Each returns the program's exit code.

struct MapCall;

int validateCommand(const MapCall& call);
int fixCommand(const MapCall& call);
