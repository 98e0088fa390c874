#pragma once
// OpenSCENARIO 1.x, our own or other people's: a file becomes a scenario of the open map.

#include <string>
#include <vector>

struct GeoCache;
struct Network;
struct Scenario;

// Places are found through the road network that the file names, on the map's nearest lanes; `geo` holds the map's up-to-date
// geometry. `notes` gets a sentence for everything that the scenario cannot say as the file does, each once. On failure `error`
// gets one sentence and `scenario` stays as it is. Both may be null.
bool importScenario(const Network& map, const GeoCache& geo, const std::string& path, Scenario& scenario,
                    std::vector<std::string>* notes, std::string* error);
