#pragma once
// The sun's view of the scene, in two squares around what the camera looks at: a sharp small one and a wide one.

#include <cstdint>
#include <glm/mat4x4.hpp>
#include <glm/vec3.hpp>

struct Camera;

class ShadowMap {
public:
    static constexpr int kCascades = 2;

    void create();
    void destroy();

    // Chooses the squares for a camera. True when they moved, so that the map must be drawn again.
    bool aim(const Camera& camera, const glm::vec3& sun);
    void begin(int cascade) const;  // draws follow, with `view` and `proj` as the camera
    static void end();

    glm::mat4 view[kCascades], proj[kCascades];
    float side[kCascades] = {};  // m from the middle of a square to its edge
    uint32_t texture = 0;

private:
    uint32_t framebuffer_ = 0;
};
