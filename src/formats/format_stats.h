#pragma once

#include <string>
#include <vector>

// What the writers for planners, traffic simulators and scenarios tell the user. A count that a format does not know stays 0.
struct FormatStats {
    int lanes = 0;          // outside junctions
    int junctionLanes = 0;  // SUMO: connections
    int nodes = 0;
    int obstacles = 0;
    int trafficLights = 0;           // for CommonRoad with the traffic signs
    int shortRoads = 0;              // left out, for their junctions leave no room for lanes
    std::vector<std::string> notes;  // one sentence for each thing that was simplified or left out
};
