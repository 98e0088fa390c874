/*
 * Computes pictures by following rays from the eye into a scene of triangles. takePicture() shares
 * the rows among threads; for each ray a Photographer asks its Tree for the nearest face, then
 * sends more rays from there towards the sun, the sky and the lamps. The result is unbounded
 * light, one value per pixel from the top row down. bloom() may spread its glare before shown()
 * turns it into 8-bit colour; after that the glare is lost.
 */
#include "ray_picture.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <glm/common.hpp>
#include <glm/geometric.hpp>
#include <glm/trigonometric.hpp>
#include <thread>

#include "chance.h"

namespace {

constexpr float kFar = 1e9f;
constexpr float kLift = 0.002f;  // m, so that a face does not shade itself
constexpr int kSkyRays = 2;      // for each ray from the eye
constexpr float kSkyReach = 12;  // m, what is farther away hides no sky
constexpr int kThreads = 3;

// The direction must have length 1, since distances along it are compared with metres.
struct Ray {
    glm::vec3 from, along;
};

struct Hit {
    float distance = kFar;
    // Stays -1 if nothing was met; distance then still holds the limit of the search, so test this
    // and not the distance.
    int facet = -1;
    float v = 0, w = 0;  // weights of the second and third corner
};

// Boxes in boxes, halved along their longest side.
class Tree {
public:
    explicit Tree(const std::vector<Facet>& facets) : facets_(facets), order_(facets.size()) {
        for (size_t i = 0; i < order_.size(); ++i) order_[i] = int(i);
        if (!order_.empty()) build(0, int(order_.size()));
    }

    // Finds the nearest face closer than within. The limit starts as the distance of the hit, so
    // boxes and faces beyond it drop out by the same tests as those behind a face already found.
    Hit first(const Ray& ray, float within = kFar) const {
        Hit hit;
        hit.distance = within;
        // The tiny addend keeps a direction with a component of 0 from dividing by zero.
        const glm::vec3 inverse = 1.f / (ray.along + glm::vec3(1e-9f));
        // Each level takes one box off and puts two on, so the stack grows by one per level.
        // Halving keeps the depth far below 64 for any int count of facets.
        int open[64], count = 0;
        if (!boxes_.empty()) open[count++] = 0;
        while (count) {
            const Box& box = boxes_[open[--count]];
            const glm::vec3 a = (box.low - ray.from) * inverse, b = (box.high - ray.from) * inverse;
            const glm::vec3 in = glm::min(a, b), out = glm::max(a, b);
            const float enter = std::max({in.x, in.y, in.z, 0.f}), leave = std::min({out.x, out.y, out.z, hit.distance});
            if (enter > leave) continue;
            if (box.second) {
                // The order of the halves affects only speed, as hit keeps the nearest face either
                // way.
                open[count++] = int(&box - boxes_.data()) + 1;
                open[count++] = box.second;
            } else {
                for (int i = box.from; i < box.to; ++i) meet(ray, order_[i], hit);
            }
        }
        return hit;
    }

private:
    struct Box {
        glm::vec3 low{kFar}, high{-kFar};
        int from = 0, to = 0;
        int second = 0;  // the first half follows its parent; 0 for a leaf
    };

    float middle(int facet, int axis) const {
        const auto& c = facets_[facet].corners;
        // Three times the centre, which is enough for comparing.
        return c[0][axis] + c[1][axis] + c[2][axis];
    }

    // Stores a box before its halves and returns its index. Ten facets give box 0 for all, 1 to 3
    // for the first five and 4 to 6 for the rest, so box 0 gets second = 4.
    int build(int from, int to) {
        const int self = int(boxes_.size());
        Box box;
        for (int i = from; i < to; ++i)
            for (const glm::vec3& corner : facets_[order_[i]].corners) {
                box.low = glm::min(box.low, corner);
                box.high = glm::max(box.high, corner);
            }
        box.from = from;
        box.to = to;
        boxes_.push_back(box);
        if (to - from <= 4) return self;
        const glm::vec3 size = box.high - box.low;
        const int axis = size.x > size.y && size.x > size.z ? 0 : size.y > size.z ? 1 : 2, half = (from + to) / 2;
        // Splits by count and not by position, so both halves get facets even if all centres
        // coincide, and the recursion ends.
        std::nth_element(order_.begin() + from, order_.begin() + half, order_.begin() + to,
                         [&](int a, int b) { return middle(a, axis) < middle(b, axis); });
        build(from, half);
        const int second = build(half, to);
        // The calls above may move boxes_ in memory, so the parent is reached by index and not by
        // a reference kept from before.
        boxes_[self].second = second;
        return self;
    }

    void meet(const Ray& ray, int index, Hit& hit) const {
        const auto& c = facets_[index].corners;
        const glm::vec3 e1 = c[1] - c[0], e2 = c[2] - c[0], p = glm::cross(ray.along, e2);
        const float det = glm::dot(e1, p);
        // The ray runs along the face, or the face has no area. The sign of det is not tested, so
        // faces are met from both sides.
        if (std::abs(det) < 1e-12f) return;
        const glm::vec3 t = ray.from - c[0], q = glm::cross(t, e1);
        // For corners (0,0,0), (1,0,0), (0,1,0) and a ray from (0.25, 0.25, 1) straight down z,
        // det is 1, v and w are 0.25 and the distance is 1.
        const float v = glm::dot(t, p) / det, w = glm::dot(ray.along, q) / det, distance = glm::dot(e2, q) / det;
        if (v >= 0 && w >= 0 && v + w <= 1 && distance > 0 && distance < hit.distance) hit = {distance, index, v, w};
    }

    const std::vector<Facet>& facets_;
    std::vector<int> order_;
    std::vector<Box> boxes_;
};

glm::vec3 skyward(const glm::vec3& normal, Chance& chance) {
    const float angle = chance.between(0, 6.2831853f), y = chance.between(-1, 1), level = std::sqrt(1 - y * y);
    // A random point on the unit sphere added to the normal favours directions near the normal
    // just as a matt surface does, so light() needs no facing factor for the sky. The 1.001 keeps
    // the sum from being 0 when the two are opposite.
    return glm::normalize(normal * 1.001f + glm::vec3(level * std::cos(angle), y, level * std::sin(angle)));
}

// Shared by all threads: its methods change nothing in it, and each caller brings its own Chance.
// Scene and sitting are held by reference and must outlive it, and sitting.sky must bear calls
// from several threads at once.
class Photographer {
public:
    Photographer(const Solid& scene, const Sitting& sitting) : facets_(scene.facets), tree_(facets_), sitting_(sitting) {}

    glm::vec3 seen(const Ray& ray, Chance& chance) const {
        const glm::vec3 sky = sitting_.sky(ray.along);
        const Hit hit = tree_.first(ray);
        if (hit.facet < 0) return sky;
        const Facet& facet = facets_[hit.facet];
        glm::vec3 normal = facet.normals[0] * (1 - hit.v - hit.w) + facet.normals[1] * hit.v + facet.normals[2] * hit.w;
        // Turned towards the eye, so that thin leaves are lit properly from either side and kLift
        // moves the point to the side that is seen.
        normal = glm::normalize(glm::dot(normal, ray.along) > 0 ? -normal : normal);
        const glm::vec3 at = ray.from + ray.along * hit.distance + normal * kLift;
        const glm::vec3 colour = facet.paint.colour * light(at, normal, chance) + facet.paint.colour * facet.paint.glow;
        // Haze blends into the sky behind: 0.01 at 100 m leaves about 37 % of the colour, and 0
        // leaves it all.
        return glm::mix(sky, colour, std::exp(-sitting_.haze * hit.distance));
    }

private:
    glm::vec3 light(const glm::vec3& at, const glm::vec3& normal, Chance& chance) const {
        glm::vec3 sum(0);
        const glm::vec3 blur(chance.between(-1, 1), chance.between(-1, 1), chance.between(-1, 1));
        // A slightly different sun direction for each ray softens the edges of shadows once the
        // samples are averaged.
        const glm::vec3 toSun = glm::normalize(sitting_.toSun + blur * 0.02f);
        const float facing = glm::dot(normal, toSun);
        if (facing > 0 && tree_.first({at, toSun}).facet < 0) sum += sitting_.sun * facing;
        // Each free ray adds its share of the ambient light, in full straight up, 0.65 of it level
        // and 0.3 straight down.
        for (int i = 0; i < kSkyRays; ++i)
            if (const glm::vec3 way = skyward(normal, chance); tree_.first({at, way}, kSkyReach).facet < 0)
                sum += sitting_.ambient * (0.65f + 0.35f * way.y) / float(kSkyRays);
        for (const Lamp& lamp : sitting_.lamps) sum += from(lamp, at, normal);
        return sum;
    }

    glm::vec3 from(const Lamp& lamp, const glm::vec3& at, const glm::vec3& normal) const {
        const glm::vec3 way = lamp.at - at;
        const float distance = glm::length(way), facing = glm::dot(normal, way) / distance;
        if (facing <= 0) return glm::vec3(0);
        // The 0.3 keeps the strength bounded close to the lamp.
        float strength = facing / (0.3f + distance * distance);
        if (lamp.narrowness > 0) strength *= std::pow(std::max(glm::dot(lamp.beam, -way / distance), 0.f), lamp.narrowness);
        const glm::vec3 light = lamp.light * strength;
        // Too faint to see, so the costly shadow ray is saved.
        if (std::max({light.r, light.g, light.b}) < 0.004f) return glm::vec3(0);
        // The search ends 0.3 m before the lamp, so that its own housing does not block it.
        return tree_.first({at, way / distance}, distance - 0.3f).facet < 0 ? light : glm::vec3(0);
    }

    // Must stay declared before tree_, which is built from it.
    const std::vector<Facet>& facets_;
    Tree tree_;
    const Sitting& sitting_;
};

}  // namespace

std::vector<glm::vec3> takePicture(const Solid& scene, const Sitting& sitting, int width, int height) {
    const Photographer photographer(scene, sitting);
    const glm::vec3 ahead = glm::normalize(sitting.target - sitting.eye);
    // The eye must not look straight up or down, where this cross product is 0 and has no
    // direction.
    const glm::vec3 right = glm::normalize(glm::cross(ahead, glm::vec3(0, 1, 0))), up = glm::cross(right, ahead);
    const float half = std::tan(glm::radians(sitting.fov) / 2);

    std::vector<glm::vec3> light(size_t(width) * height);
    std::atomic<int> next = 0;
    // Each row number is handed out once, so threads write to different pixels and light needs no
    // lock.
    const auto work = [&] {
        for (int y; (y = next++) < height;) {
            Chance chance(y);  // by row, so that the number of threads changes nothing
            for (int x = 0; x < width; ++x) {
                glm::vec3 sum(0);
                for (int i = 0; i < sitting.samples * sitting.samples; ++i) {
                    // The pixel is cut into samples by samples cells with one random ray in each:
                    // with 2, i = 3 falls in the right lower quarter.
                    const float px = x + (i % sitting.samples + chance.next()) / sitting.samples;
                    const float py = y + (i / sitting.samples + chance.next()) / sitting.samples;
                    const glm::vec3 along =
                        ahead + right * (2 * px - width) / float(height) * half + up * (1 - 2 * py / height) * half;
                    // One glaring ray must not outshine its whole pixel.
                    sum += glm::min(photographer.seen({sitting.eye, glm::normalize(along)}, chance), glm::vec3(12));
                }
                light[size_t(y) * width + x] = sum / float(sitting.samples * sitting.samples);
            }
        }
    };
    std::vector<std::thread> threads;
    for (int i = 0; i < kThreads; ++i) threads.emplace_back(work);
    for (std::thread& thread : threads) thread.join();
    return light;
}

void bloom(std::vector<glm::vec3>& light, int width, int height, float radius, float strength) {
    std::vector<glm::vec3> spill(light.size()), blurred(light.size());
    // Only what exceeds 1 spills over; darker pixels give nothing but may receive.
    for (size_t i = 0; i < light.size(); ++i) spill[i] = glm::max(light[i] - 1.f, glm::vec3(0));
    const int reach = int(radius * 3);
    std::vector<float> weights;
    float total = 0;
    // Bell-shaped weights out to three radii; a radius of 2 gives 13. The radius must be above 0.
    for (int i = -reach; i <= reach; ++i) total += weights.emplace_back(std::exp(-i * i / (2 * radius * radius)));
    // Along the rows, then along the columns.
    for (const bool down : {false, true}) {
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x) {
                glm::vec3 sum(0);
                for (int i = -reach; i <= reach; ++i) {
                    const int sx = down ? x : x + i, sy = down ? y + i : y;
                    if (sx >= 0 && sy >= 0 && sx < width && sy < height)
                        sum += spill[size_t(sy) * width + sx] * weights[i + reach];
                }
                // Neighbours outside the picture count as dark, because total always holds all
                // weights.
                blurred[size_t(y) * width + x] = sum / total;
            }
        // The second pass reads what the first wrote, and after both the result is back in spill.
        std::swap(spill, blurred);
    }
    for (size_t i = 0; i < light.size(); ++i) light[i] += spill[i] * strength;
}

Image shown(const std::vector<glm::vec3>& light, int width, int height) {
    Image image(width, height);
    for (size_t i = 0; i < light.size(); ++i) {
        // The same soft shoulder as in the program's 3-D view.
        const glm::vec3 c = light[i] * (1.f + light[i] * 0.12f) / (1.f + light[i] * 0.62f);
        // Light of 1 becomes about 0.69, then 216 after the gamma curve; from about 1.71 on it is
        // clipped to 255.
        for (int k = 0; k < 3; ++k) image.rgba[i * 4 + k] = uint8_t(std::pow(glm::clamp(c[k], 0.f, 1.f), 1 / 2.2f) * 255 + 0.5f);
        image.rgba[i * 4 + 3] = 255;
    }
    return image;
}
