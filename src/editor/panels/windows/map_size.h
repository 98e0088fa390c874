#pragma once

#include <glm/vec2.hpp>

struct MapSizePopup {
    bool popupRequest = false;
    glm::vec2 size{1024};  // m, as it is being typed
};
