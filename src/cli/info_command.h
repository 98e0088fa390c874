#pragma once

struct MapCall;

// korvantis --info <map.json>: roads, junctions, scenarios and the georeference as JSON. Returns the exit code.
int infoCommand(const MapCall& call);
