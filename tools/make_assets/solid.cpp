/*
 * Makes solids out of painted triangles, changes them and writes them as OBJ and MTL text. The
 * shapes are built from rings of corners, which `wall` joins and `face` closes; `triangle` adds
 * the facets and gives each a flat normal. The order of the corners decides which way a facet
 * looks, so rings are reversed for ends that look down or back. `placed` and `mirrored` keep
 * corners and normals in step, and `soften` replaces the normals from the corners as they are
 * then. Corners count as the same point when they round to the same millimetre.
 */
#include "solid.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <glm/common.hpp>
#include <glm/geometric.hpp>
#include <glm/gtc/matrix_inverse.hpp>
#include <glm/gtc/matrix_transform.hpp>
#include <map>
#include <tuple>

#include "chance.h"
#include "services/files.h"

namespace {

constexpr float kTurn = 6.2831853f;
constexpr float kSmallestArea = 1e-7f;  // m2, anything less is a corner drawn twice

void triangle(Solid& solid, const glm::vec3& a, const glm::vec3& b, const glm::vec3& c, const Paint& paint) {
    const glm::vec3 across = glm::cross(b - a, c - a);
    const float size = glm::length(across);
    // The length of the cross product is twice the triangle's area. Leaving out the empty ones
    // also avoids a division by zero below, and lets callers pass rings that shrink to a point.
    if (size < kSmallestArea) return;
    const glm::vec3 normal = across / size;
    solid.facets.push_back({{a, b, c}, {normal, normal, normal}, paint});
}

// Corners in millimetres, so that neighbours find each other.
using Key = std::tuple<int, int, int>;
// Also used for unit vectors, where the step is a thousandth.
Key keyOf(const glm::vec3& p) {
    return {int(std::lround(p.x * 1000)), int(std::lround(p.y * 1000)), int(std::lround(p.z * 1000))};
}

glm::vec3 flatNormal(const Facet& facet) {
    return glm::normalize(glm::cross(facet.corners[1] - facet.corners[0], facet.corners[2] - facet.corners[0]));
}

Ring circle(float radius, float height, int sides) {
    Ring ring;
    for (int i = 0; i < sides; ++i) {
        // The minus makes the ring counter-clockwise seen from above, as `wall` needs for a
        // profile that goes up. The half step puts the middle of a flat side, not a corner, on the
        // +x axis.
        const float angle = -kTurn * (i + 0.5f) / sides;
        ring.push_back({radius * std::cos(angle), height, radius * std::sin(angle)});
    }
    return ring;
}

// The lines of one OBJ file, with every position and normal written once.
class ObjText {
public:
    explicit ObjText(const Solid& solid) {
        for (const Facet& facet : solid.facets) {
            std::string line = "f";
            // The two calls may run in either order, which does no harm: positions and normals
            // have their own maps and texts.
            for (int i = 0; i < 3; ++i)
                line += " " + number(facet.corners[i], "v", 1000, positions_, points_) + "//" +
                        number(facet.normals[i], "vn", 1000, normals_, directions_);
            faces_[facet.paint.name] += line + "\n";
        }
    }

    std::string text(const std::string& name) const {
        // Positions and normals come before the faces that refer to them by number. The name must
        // be the one the MTL is saved under.
        std::string out = "mtllib " + name + ".mtl\no " + name + "\n" + points_ + directions_;
        for (const auto& [paint, faces] : faces_) out += "usemtl " + paint + "\n" + faces;
        return out;
    }

private:
    static std::string number(const glm::vec3& value, const char* tag, int perUnit, std::map<Key, int>& known,
                              std::string& lines) {
        // The size is read before the insertion, so numbers start at 1, as OBJ counts. A known key
        // keeps the number it was first given.
        const auto [entry, isNew] = known.try_emplace(keyOf(value), int(known.size()) + 1);
        if (isNew) {
            char line[96];
            const auto [x, y, z] = entry->first;
            // Prints the rounded key, not the value, so it doesn't matter which of several near
            // corners came first. `perUnit` has to match the factor 1000 in `keyOf`.
            std::snprintf(line, sizeof line, "%s %g %g %g\n", tag, x / double(perUnit), y / double(perUnit), z / double(perUnit));
            lines += line;
        }
        return std::to_string(entry->second);
    }

    std::map<Key, int> positions_, normals_;
    std::string points_, directions_;
    std::map<std::string, std::string> faces_;
};

std::string materialText(const Solid& solid) {
    std::map<std::string, glm::vec3> colours;
    // One material for each name: if two paints share a name, the colour of the last facet wins.
    for (const Facet& facet : solid.facets) colours[facet.paint.name] = facet.paint.colour;
    std::string out;
    for (const auto& [name, colour] : colours) {
        char lines[160];
        std::snprintf(lines, sizeof lines, "newmtl %s\nKd %.4g %.4g %.4g\n", name.c_str(), colour.r, colour.g, colour.b);
        out += lines;
    }
    return out;
}

}  // namespace

Solid& Solid::operator+=(const Solid& other) {
    // `other` must be a different solid, because a vector can't insert from itself.
    facets.insert(facets.end(), other.facets.begin(), other.facets.end());
    return *this;
}

void face(Solid& solid, const Ring& corners, const Paint& paint) {
    // A fan from the first corner: four corners give 0-1-2 and 0-2-3. Fewer than three give
    // nothing.
    for (size_t i = 2; i < corners.size(); ++i) triangle(solid, corners[0], corners[i - 1], corners[i], paint);
}

void wall(Solid& solid, const Ring& lower, const Ring& upper, const Paint& paint, bool closed) {
    const size_t count = lower.size();
    // An open wall stops one step early and so leaves out the piece from the last corner back to
    // the first. Both rings need the same number of corners.
    for (size_t i = 0; i + !closed < count; ++i) {
        const size_t next = (i + 1) % count;
        face(solid, {lower[i], lower[next], upper[next], upper[i]}, paint);
    }
}

void pane(Solid& solid, const std::array<glm::vec3, 4>& corners, const Margins& margins, const Paint& frame,
          const Paint& inside) {
    const auto& [a, b, c, d] = corners;
    const float width = (glm::distance(a, b) + glm::distance(d, c)) / 2, height = (glm::distance(a, d) + glm::distance(b, c)) / 2;
    const auto at = [&](float u, float v) { return glm::mix(glm::mix(a, b, u), glm::mix(d, c, u), v); };
    // Turns metres into shares of the face: a left margin of 0.1 m on a face 2 m wide gives 0.05.
    // Opposite margins must add up to less than the side, or the pane turns over.
    const float left = margins.left / width, right = 1 - margins.right / width;
    const float bottom = margins.bottom / height, top = 1 - margins.top / height;
    const Ring outer = {a, b, c, d}, inner = {at(left, bottom), at(right, bottom), at(right, top), at(left, top)};
    wall(solid, outer, inner, frame);
    face(solid, inner, inside);
}

Solid block(const glm::vec3& low, const glm::vec3& high, const Paint& paint, float chamfer) {
    // Rings run counter-clockwise seen from above. A chamfer cuts the four upright edges, hence
    // eight corners, and the wall from `shoulder` to `top` slopes in along the upper rim; the
    // lower rim stays sharp.
    const auto ring = [&](float inset, float y) {
        const float x0 = low.x + inset, x1 = high.x - inset, z0 = low.z + inset, z1 = high.z - inset;
        if (chamfer <= 0) return Ring{{x0, y, z1}, {x1, y, z1}, {x1, y, z0}, {x0, y, z0}};
        const float c = chamfer;
        return Ring{{x0 + c, y, z1}, {x1 - c, y, z1}, {x1, y, z1 - c}, {x1, y, z0 + c},
                    {x1 - c, y, z0}, {x0 + c, y, z0}, {x0, y, z0 + c}, {x0, y, z1 - c}};
    };
    Solid solid;
    const Ring foot = ring(0, low.y), shoulder = ring(0, high.y - chamfer), top = ring(chamfer, high.y);
    wall(solid, foot, shoulder, paint);
    if (chamfer > 0) wall(solid, shoulder, top, paint);
    face(solid, top, paint);
    face(solid, {foot.rbegin(), foot.rend()}, paint);
    return solid;
}

Solid turned(const std::vector<Turn>& profile, int sides) {
    Solid solid;
    for (size_t i = 0; i + 1 < profile.size(); ++i)
        wall(solid, circle(profile[i].radius, profile[i].height, sides),
             circle(profile[i + 1].radius, profile[i + 1].height, sides), profile[i].paint);
    const Turn &first = profile.front(), &last = profile.back();
    // Exact comparison, so the profile must repeat its first point with the same numbers. `front`
    // and `back` also need a profile that isn't empty.
    if (first.radius == last.radius && first.height == last.height) return solid;  // a closed ring, such as a tyre
    const Ring foot = circle(first.radius, first.height, sides);
    if (first.radius > 0) face(solid, {foot.rbegin(), foot.rend()}, first.paint);
    if (last.radius > 0) face(solid, circle(last.radius, last.height, sides), last.paint);
    return solid;
}

Solid bar(const std::vector<Joint>& joints, int sides, const Paint& paint) {
    std::vector<Ring> rings;
    for (size_t i = 0; i < joints.size(); ++i) {
        // An inner joint faces along the line between its two neighbours, which shares the bend
        // between both pieces; an end joint follows its only piece. Neighbouring joints must not
        // coincide at the ends, since a zero vector has no direction.
        const glm::vec3 before = joints[i ? i - 1 : 0].at, after = joints[std::min(i + 1, joints.size() - 1)].at;
        const glm::vec3 along = glm::normalize(after - before);
        // The helper axis must not be parallel to the bar, or the cross product vanishes: within
        // about 26 degrees of x it takes z instead. A path that crosses this limit gets twisted,
        // because the corners of its rings no longer line up.
        const glm::vec3 side =
            glm::normalize(glm::cross(along, std::abs(along.x) > 0.9f ? glm::vec3(0, 0, 1) : glm::vec3(1, 0, 0)));
        const glm::vec3 up = glm::cross(along, side);
        Ring& ring = rings.emplace_back();
        for (int k = 0; k < sides; ++k) {
            const float angle = kTurn * (k + 0.5f) / sides;
            ring.push_back(joints[i].at + joints[i].radius * (std::cos(angle) * side + std::sin(angle) * up));
        }
    }
    Solid solid;
    for (size_t i = 0; i + 1 < rings.size(); ++i) wall(solid, rings[i], rings[i + 1], paint);
    face(solid, {rings.front().rbegin(), rings.front().rend()}, paint);
    face(solid, rings.back(), paint);
    return solid;
}

Solid lump(const glm::vec3& centre, const glm::vec3& radii, int detail, float unevenness, uint32_t seed, const Paint& paint) {
    const float g = 1.618034f;
    const glm::vec3 corners[12] = {{-1, g, 0},  {1, g, 0},  {-1, -g, 0}, {1, -g, 0}, {0, -1, g},  {0, 1, g},
                                   {0, -1, -g}, {0, 1, -g}, {g, 0, -1},  {g, 0, 1},  {-g, 0, -1}, {-g, 0, 1}};
    const int faces[20][3] = {{0, 11, 5},  {0, 5, 1},  {0, 1, 7},  {0, 7, 10}, {0, 10, 11}, {1, 5, 9}, {5, 11, 4},
                              {11, 10, 2}, {10, 7, 6}, {7, 1, 8},  {3, 9, 4},  {3, 4, 2},   {3, 2, 6}, {3, 6, 8},
                              {3, 8, 9},   {4, 9, 5},  {2, 4, 11}, {6, 2, 10}, {8, 6, 7},   {9, 8, 1}};
    std::vector<std::array<glm::vec3, 3>> net;
    for (const auto& f : faces) net.push_back({corners[f[0]], corners[f[1]], corners[f[2]]});
    for (int step = 0; step < detail; ++step) {
        std::vector<std::array<glm::vec3, 3>> finer;
        for (const auto& [a, b, c] : net) {
            const glm::vec3 ab = glm::normalize(a + b), bc = glm::normalize(b + c), ca = glm::normalize(c + a);
            const glm::vec3 na = glm::normalize(a), nb = glm::normalize(b), nc = glm::normalize(c);
            // Three triangles at the corners and one in the middle, all turning the same way as
            // the old one.
            finer.insert(finer.end(), {{na, ab, ca}, {ab, nb, bc}, {ca, bc, nc}, {ab, bc, ca}});
        }
        net = std::move(finer);
    }

    Chance chance(seed);
    std::map<Key, float> reach;  // corners that faces share move together
    const auto place = [&](const glm::vec3& corner) {
        const glm::vec3 out = glm::normalize(corner);
        const auto [entry, isNew] = reach.try_emplace(keyOf(out), 1.f);
        // With an unevenness of 0.2 a corner lies between 0.8 and 1.2 of its radius. The number is
        // drawn once per corner; separate draws would tear the faces apart.
        if (isNew) entry->second = 1 + unevenness * chance.between(-1, 1);
        return centre + out * radii * entry->second;
    };
    Solid solid;
    for (const auto& [a, b, c] : net) {
        // Placed one after another, not inside the call: arguments may be evaluated in any order,
        // and the order of the draws decides the shape that a seed gives.
        const glm::vec3 pa = place(a), pb = place(b), pc = place(c);
        triangle(solid, pa, pb, pc, paint);
    }
    return solid;
}

Solid placed(Solid solid, const glm::mat4& transform) {
    // The inverse transpose keeps normals upright on their faces under uneven scaling, so the
    // transform must be invertible. One that mirrors would leave the corners turning the wrong
    // way; `mirrored` is for that.
    const glm::mat3 forNormals = glm::inverseTranspose(glm::mat3(transform));
    for (Facet& facet : solid.facets)
        for (int i = 0; i < 3; ++i) {
            facet.corners[i] = glm::vec3(transform * glm::vec4(facet.corners[i], 1));
            facet.normals[i] = glm::normalize(forNormals * facet.normals[i]);
        }
    return solid;
}

Solid moved(Solid solid, const glm::vec3& by) { return placed(std::move(solid), glm::translate(glm::mat4(1), by)); }

Solid turnedBy(Solid solid, float degrees) {
    return placed(std::move(solid), glm::rotate(glm::mat4(1), glm::radians(degrees), glm::vec3(0, 1, 0)));
}

Solid mirrored(Solid solid) {
    for (Facet& facet : solid.facets) {
        for (int i = 0; i < 3; ++i) {
            facet.corners[i].x *= -1;
            facet.normals[i].x *= -1;
        }
        // Flipping x alone would turn the faces inside out. The normals swap too, to stay with
        // their corners.
        std::swap(facet.corners[1], facet.corners[2]);
        std::swap(facet.normals[1], facet.normals[2]);
    }
    return solid;
}

Solid withMirrorImage(const Solid& half) {
    Solid whole = half;
    whole += mirrored(half);
    return whole;
}

void soften(Solid& solid, float degrees) {
    std::map<Key, std::vector<glm::vec3>> around;  // normals of the faces at each corner, longer for larger faces
    for (const Facet& facet : solid.facets) {
        const glm::vec3 across = glm::cross(facet.corners[1] - facet.corners[0], facet.corners[2] - facet.corners[0]);
        for (const glm::vec3& corner : facet.corners) around[keyOf(corner)].push_back(across);
    }
    const float near = std::cos(glm::radians(degrees));
    for (Facet& facet : solid.facets) {
        const glm::vec3 own = flatNormal(facet);
        for (int i = 0; i < 3; ++i) {
            glm::vec3 sum(0);
            // Each normal is compared with this facet's own, not from neighbour to neighbour. On a
            // ten-sided tube at 50 degrees the next side, 36 away, counts, but the one after, 72
            // away, doesn't. The angle must be above 0, so that the facet's own normal counts and
            // the sum isn't zero.
            for (const glm::vec3& normal : around[keyOf(facet.corners[i])])
                if (glm::dot(glm::normalize(normal), own) > near) sum += normal;
            facet.normals[i] = glm::normalize(sum);
        }
    }
}

bool saveModel(const Solid& solid, const std::string& folder, const std::string& name) {
    const std::string path = folder + "/" + name;
    // If the OBJ can't be written, the MTL isn't tried. If only the MTL fails, the new OBJ stays.
    return replaceFile(path + ".obj", ObjText(solid).text(name)) && replaceFile(path + ".mtl", materialText(solid));
}
