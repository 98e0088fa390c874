#include "model/road_length.h"

#include "model/plane.h"

bool tooLong(const Network& map, const Road& road) {
    return !(lengthOf(map.roadPoints(road)) <= kLongestRoad);  // also where the length is no number
}
