#include "model/road_length.h"

#include <glm/geometric.hpp>

bool tooLong(const Network& map, const Road& road) {
    const std::vector<glm::vec3> points = map.roadPoints(road);
    float length = 0;
    for (size_t i = 1; i < points.size(); ++i) length += glm::distance(points[i - 1], points[i]);
    return !(length <= kLongestRoad);
}
