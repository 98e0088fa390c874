#pragma once
// Where piers, tunnels and barriers stand, and which of them the pointer is on.

#include <glm/vec3.hpp>

#include "editor/editor_types.h"

class Editor;
struct Pier;

Hit pickPier(const Editor& editor, const Ray& ray);
Hit pickTunnel(const Editor& editor, const Ray& ray);
Hit pickBarrier(const Editor& editor, const Ray& ray);
bool pierFrame(const Editor& editor, const Pier& pier, glm::vec3& top, glm::vec3& foot, glm::vec3& dir, glm::vec3& side,
               float& halfWidth);
