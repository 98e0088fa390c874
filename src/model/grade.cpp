#include "model/grade.h"

#include "model/plane.h"

void evenGrade(std::vector<glm::vec3>& points) {
    std::vector<float> way(points.size(), 0);
    for (size_t i = 1; i < points.size(); ++i) way[i] = way[i - 1] + glm::distance(inPlan(points[i - 1]), inPlan(points[i]));
    if (points.empty() || way.back() <= 0.001f) return;
    const float first = points.front().y, last = points.back().y;
    for (size_t i = 0; i < points.size(); ++i) points[i].y = first + (last - first) * way[i] / way.back();
}
