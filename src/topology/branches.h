#pragma once
// Where lanes leave a road for a new one; see `Network::branchLanes`, and `Network::mergeRoadInto` for the way back.

#include <cstdint>
#include <functional>
#include <glm/vec3.hpp>
#include <string>
#include <vector>

struct Network;
struct Profile;
struct Road;

// `Network::branchLanes` for a known side: +1 takes the lanes from `lane` to the right edge, -1 those to the left edge.
// 0 goes where the last point lies. `goOn` may change the lanes with which the road itself goes on.
uint32_t branchOff(Network& map, uint32_t road, int lane, float s, int side, const std::vector<glm::vec3>& points,
                   std::string* error, const std::function<void(Profile&)>& goOn = {});

// A split node's roads run into each other: nobody stops or crosses there.
void openEnd(Road& road, uint32_t node);
