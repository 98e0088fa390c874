#pragma once
// Where lanes leave a road for a new one, and where a road brings its lanes to another.

#include <cstdint>
#include <glm/vec3.hpp>
#include <string>
#include <vector>

struct Network;
struct Profile;
struct Road;

// Leads the lanes from `lane` to the road's edge away along the points, on the side where the last of them lies. Returns the new
// road, or 0; then `error` takes one sentence for the user.
uint32_t branchLanes(Network& map, uint32_t road, int lane, float s, const std::vector<glm::vec3>& points,
                     std::string* error = nullptr);

// Joins a free road end to another road, which gets its lanes. Returns the split between them, or 0.
uint32_t mergeRoadInto(Network& map, uint32_t road, bool endB, uint32_t target, float s, std::string* error = nullptr);

// `branchLanes` for a known side: +1 takes the lanes from `lane` to the right edge, -1 those to the left edge. The road itself
// goes on with `restLanes`, or with the lanes that remain.
uint32_t branchOff(Network& map, uint32_t road, int lane, float s, int side, const std::vector<glm::vec3>& points,
                   std::string* error, const Profile* restLanes = nullptr);

// A split node's roads run into each other: nobody stops or crosses there.
void clearEndPaint(Road& road, uint32_t node);
