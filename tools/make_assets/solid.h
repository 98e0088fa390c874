#pragma once
// The kit our models are made with: flat faces in plain colours. Metres, y up; faces turn counter-clockwise seen from outside.

#include <array>
#include <glm/mat4x4.hpp>
#include <glm/vec2.hpp>
#include <glm/vec3.hpp>
#include <string>
#include <vector>

struct Paint {
    const char* name;
    glm::vec3 colour;  // share of the light it throws back: darker than the same number looks on a screen
    float glow = 0;    // light of its own, only seen in our illustrations
};

struct Facet {
    std::array<glm::vec3, 3> corners;
    std::array<glm::vec3, 3> normals;
    Paint paint;
};

struct Solid {
    std::vector<Facet> facets;

    Solid& operator+=(const Solid& other);
};

using Ring = std::vector<glm::vec3>;

void face(Solid& solid, const Ring& corners, const Paint& paint);  // convex
// The wall between two rings of equal size: `lower` turns counter-clockwise seen from the side of `upper`.
void wall(Solid& solid, const Ring& lower, const Ring& upper, const Paint& paint, bool closed = true);
// A face of four corners (bottom left, bottom right, top right, top left) with a pane in its middle.
struct Margins {
    float left, right, bottom, top;  // m
};
void pane(Solid& solid, const std::array<glm::vec3, 4>& corners, const Margins& margins, const Paint& frame, const Paint& inside);

Solid block(const glm::vec3& low, const glm::vec3& high, const Paint& paint, float chamfer = 0);

// Turned on the lathe round the y axis: (radius, height) from the foot upwards, closed where the radius is not 0.
struct Turn {
    float radius, height;
    Paint paint;  // of the band above this point
};
Solid turned(const std::vector<Turn>& profile, int sides);

// A round bar along a path that never runs along z.
struct Joint {
    glm::vec3 at;
    float radius;
};
Solid bar(const std::vector<Joint>& joints, int sides, const Paint& paint);

// A lump of 20 * 4^detail triangles with an uneven surface.
Solid lump(const glm::vec3& centre, const glm::vec3& radii, int detail, float unevenness, uint32_t seed, const Paint& paint);

Solid placed(Solid solid, const glm::mat4& transform);
Solid moved(Solid solid, const glm::vec3& by);
Solid turnedBy(Solid solid, float degrees);  // about the y axis
Solid mirrored(Solid solid);                 // left for right
Solid withMirrorImage(const Solid& half);

// Shares normals between faces that meet at less than this angle, so that they look round.
void soften(Solid& solid, float degrees);

// Writes NAME.obj and NAME.mtl.
bool saveModel(const Solid& solid, const std::string& folder, const std::string& name);
