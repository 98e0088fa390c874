#pragma once

struct MapCall;

// korvantis --export <map.json> <out> [options]: writes the map in the format that the output's ending names. Returns the exit
// code.
int exportCommand(const MapCall& call);
