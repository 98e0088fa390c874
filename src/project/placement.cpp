// How the maps of a project lie on its plane.

#include <glm/common.hpp>
#include <glm/geometric.hpp>

#include "project/project.h"

float Rect2::distance(const glm::vec2& p) const { return glm::distance(p, glm::clamp(p, min, max)); }

glm::vec2 quarterTurns(int turns, const glm::vec2& p) {
    switch (turns & 3) {
        case 1:
            return {-p.y, p.x};
        case 2:
            return -p;
        case 3:
            return {p.y, -p.x};
    }
    return p;
}
