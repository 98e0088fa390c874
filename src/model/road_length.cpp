#include "model/road_length.h"

#include <cmath>

#include "model/plane.h"

bool tooLong(const Network& map, const Road& road) {
    const std::vector<glm::vec3> points = map.roadPoints(road);
    float climb = 0;
    for (size_t i = 1; i < points.size(); ++i) climb += std::abs(points[i].y - points[i - 1].y);
    return !(lengthOf(points) <= kLongestRoad && climb <= kHighestClimb);  // also where one is NaN
}
