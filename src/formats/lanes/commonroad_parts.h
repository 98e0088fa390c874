#pragma once
// What the two halves of the CommonRoad writer share: the road network, and the traffic on it. Private to the writer.

#include <glm/vec3.hpp>
#include <string>
#include <vector>

#include "formats/xml_text.h"

struct GeoCache;
struct LaneGraph;
struct Network;
struct Scenario;

namespace commonroad {

inline constexpr float kTimeStep = 0.1f;  // s

// Lanelets are numbered like the strips of the lane graph.
constexpr int laneletId(int strip) { return strip + 1; }

// CommonRoad is flat and counts y to the north.
void writePoint(Xml& xml, const glm::vec3& point);
std::string angleOf(const glm::vec3& direction);

// The moving half of the file, in the order of its elements.
struct Traffic {
    Xml staticObstacles{1}, dynamicObstacles{1}, planningProblems{1};
    int obstacles = 0;
    std::vector<std::string> notes;
};

// Takes ids from `nextId` on.
Traffic writeTraffic(const Network& map, const GeoCache& geo, const Scenario* scenario, const LaneGraph& graph, int& nextId);

}  // namespace commonroad
