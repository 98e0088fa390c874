// A motorway at dusk, for the black band of the start screen: its picture ends in black on all sides.

#include <algorithm>
#include <cmath>
#include <functional>
#include <glm/common.hpp>
#include <glm/geometric.hpp>
#include <glm/gtc/matrix_transform.hpp>
#include <glm/trigonometric.hpp>

#include "chance.h"
#include "models.h"
#include "pictures.h"
#include "ray_picture.h"
#include "tiled_noise.h"

namespace {

// The road runs towards -z. `along` counts metres from the camera.
constexpr float kLength = 1500;
constexpr float kHalfRoad = 13.5f;
constexpr float kLane = 3.75f;

const Paint kAsphalt = {"asphalt", {0.06f, 0.062f, 0.07f}};
const Paint kLine = {"line", {0.62f, 0.62f, 0.6f}};
const Paint kConcrete = {"concrete", {0.3f, 0.3f, 0.3f}};
const Paint kMeadow = {"meadow", {0.07f, 0.105f, 0.045f}};
const Paint kField = {"field", {0.13f, 0.115f, 0.05f}};
const Paint kHill = {"hill", {0.045f, 0.075f, 0.045f}};
const Paint kRock = {"rock", {0.12f, 0.105f, 0.11f}};

float smooth(float from, float to, float x) { return glm::smoothstep(from, to, x); }

glm::vec3 roadAt(float along, float across, float above = 0) {
    const auto middle = [](float s) { return 52 * std::sin(s / 165 - 0.35f) + 18 + 0.00012f * s * s; };
    const float slope = middle(along + 0.5f) - middle(along - 0.5f), length = std::sqrt(1 + slope * slope);
    const float height = 5 * std::sin(along / 210) + above;
    return {middle(along) + across / length, height, -along + across * slope / length};
}

float landHeight(float x, float z) {
    // Metres beyond the edge of the road, measured along x only; negative on the road itself.
    const float along = -z, off = std::abs(x - roadAt(along, 0).x) - kHalfRoad;
    const glm::vec2 at(x, z);
    const float rolling = 16 * (tiledClouds(at / 170.f + 40.f, 64, 3, 3) - 0.42f);
    // The power keeps low ground low and leaves single peaks: far out, a noise of 0.5 gives about
    // 100 m and 0.7 about 203 m.
    const float far = smooth(420, 1900, along), mountains = 430 * far * std::pow(tiledClouds(at / 620.f + 9.f, 64, 4, 17), 2.1f);
    // Banks beside the road, so that it seems to lie in the land.
    return glm::mix(roadAt(along, 0).y - 0.7f, rolling + mountains, smooth(1, 75, off));
}

Solid land() {
    Solid solid;
    Chance chance(5);
    // Rows grow with the distance: every triangle looks about equally large.
    std::vector<Ring> rows;
    // Rows are 3.2 m apart at the camera and 38.2 m at a distance of 1000 m, where the points in a
    // row are 44 m apart.
    for (float along = -12; along < 3600; along += 3.2f + std::max(along, 0.f) * 0.035f) {
        const float step = 4 + std::max(along, 0.f) * 0.04f;
        Ring& row = rows.emplace_back();
        for (int i = -46; i <= 46; ++i) {
            // The inner 20 columns to each side follow the road's bends, and the shift fades out
            // towards the 46th. Chance breaks up the grid. Every row has 93 points, since rows are
            // joined by index.
            const float x =
                i * step + roadAt(along, 0).x * (1 - smooth(20, 46, std::abs(float(i)))) + step * chance.between(-0.3f, 0.3f);
            const float z = -along + step * chance.between(-0.25f, 0.25f);
            row.push_back({x, landHeight(x, z), z});
        }
    }
    for (size_t r = 0; r + 1 < rows.size(); ++r)
        for (size_t i = 0; i + 1 < rows[r].size(); ++i) {
            const glm::vec3 &a = rows[r][i], &b = rows[r][i + 1], &c = rows[r + 1][i + 1], &d = rows[r + 1][i];
            const float fields = tiledNoise(glm::vec2(a.x, a.z) / 60.f + 30.f, 64, 77);
            const Paint& paint = a.y > 150 ? kRock : a.y > 26 ? kHill : fields > 0.6f ? kField : kMeadow;
            // Two triangles, since the four shifted corners are hardly ever in one plane.
            face(solid, {a, b, d}, paint);
            face(solid, {b, c, d}, paint);
        }
    return solid;
}

// Pieces of 8 m follow bends and hills, and the last one is cut to fit. `left` has to be the
// smaller number, or the face looks down.
void strip(Solid& solid, float from, float to, float left, float right, float above, const Paint& paint) {
    for (float s = from; s < to; s += 8) {
        const float next = std::min(s + 8, to);
        face(solid, {roadAt(s, left, above), roadAt(s, right, above), roadAt(next, right, above), roadAt(next, left, above)},
             paint);
    }
}

Solid motorway() {
    Solid road;
    strip(road, -12, kLength, -kHalfRoad, kHalfRoad, 0, kAsphalt);
    // Whatever lies on the asphalt is raised by a few centimetres, as faces at one height would
    // fight for the same pixels.
    strip(road, -12, kLength, -1.2f, 1.2f, 0.03f, kMeadow);
    for (const float side : {-1.f, 1.f}) {
        // From the middle, the edge lines of a carriageway are at 1.9 and 9.4 m, with two lanes
        // between them. The dashes at 5.65 m part these.
        const float inner = side * 1.9f, outer = side * (1.9f + 2 * kLane);
        for (const float line : {inner, outer}) strip(road, -12, kLength, line - 0.14f, line + 0.14f, 0.04f, kLine);
        for (float s = 0; s < 900; s += 16)
            strip(road, s, s + 6, inner + side * kLane - 0.12f, inner + side * kLane + 0.12f, 0.04f, kLine);
        for (const float rail : {side * 0.9f, side * (kHalfRoad - 0.5f)})
            for (float s = -12; s < 900; s += 8) {
                const glm::vec3 up(0, 0.32f, 0);
                const glm::vec3 a = roadAt(s, rail, 0.45f), b = roadAt(s + 8, rail, 0.45f);
                face(road, {a, b, b + up, a + up}, kConcrete);
                // Taking 0.06 from all three coordinates also sinks the foot of the post 6 cm into
                // the ground.
                road += block(roadAt(s, rail) - 0.06f, roadAt(s, rail) + glm::vec3(0.06f, 0.6f, 0.06f), kConcrete);
            }
    }
    return road;
}

// Columns are the model's left, up and forward, then its place. Models face +z, so oncoming ones
// get the reversed direction. As it is taken between two points of the road, vehicles also tilt
// with the hills.
glm::mat4 onRoad(float along, float across, bool towardsUs) {
    const glm::vec3 at = roadAt(along, across), ahead = glm::normalize(roadAt(along + 1, across) - at) * (towardsUs ? -1.f : 1.f);
    const glm::vec3 left = glm::normalize(glm::cross(glm::vec3(0, 1, 0), ahead));
    return {glm::vec4(left, 0), glm::vec4(glm::cross(ahead, left), 0), glm::vec4(ahead, 0), glm::vec4(at, 1)};
}

class Stage {
public:
    Stage() {
        // Comes first, because traffic, lights and trees look their models up by name.
        for (auto make : {makePlants, makeVehicles, makeRoadside})
            for (NamedModel& model : make()) models_.push_back(std::move(model));
        scene = land();
        scene += motorway();
        addTraffic();
        addStreetLights();
        addTrees();
    }

    Solid scene;
    std::vector<Lamp> lamps;

private:
    const Solid& model(const std::string& name) const {
        // The name has to be among the models made above; the result is used without a check.
        return std::find_if(models_.begin(), models_.end(), [&](const NamedModel& m) { return m.name == name; })->solid;
    }

    void addTraffic() {
        const struct {
            const char* name;
            float along, lane;  // lanes count outwards; oncoming ones are negative
        } cars[] = {
            {"sedan", 34, 1},   {"truck", 62, 2},     {"suv", 88, 1},     {"taxi", 122, 2},  {"van", 165, 1},
            {"sedan", 205, 2},  {"suv", 262, 1},      {"truck", 330, 2},  {"sedan", 395, 1}, {"suv", 29, -2},
            {"sedan", 52, -1},  {"delivery", 78, -2}, {"sedan", 110, -1}, {"suv", 142, -2},  {"sedan", 180, -1},
            {"truck", 225, -2}, {"van", 275, -1},     {"sedan", 318, -2}, {"suv", 372, -1},  {"sedan", 430, -2},
            {"sedan", 490, -1},
        };
        for (const auto& car : cars) {
            const bool towardsUs = car.lane < 0;
            // Lane 1 has its middle at 1.9 + 0.5 * 3.75 = 3.775 m, lane -2 at -7.525 m.
            const float across = (towardsUs ? -1.f : 1.f) * (1.9f + (std::abs(car.lane) - 0.5f) * kLane);
            const glm::mat4 place = onRoad(car.along, across, towardsUs);
            scene += placed(model(car.name), place);
            // A direction has 0 as its fourth number, so that the matrix turns it without moving
            // it. The beam points slightly down at the road.
            const glm::vec3 beam = glm::normalize(glm::vec3(place * glm::vec4(0, -0.07f, 1, 0)));
            if (car.along < 300)
                lamps.push_back({glm::vec3(place * glm::vec4(0, 0.8f, 5.2f, 1)), glm::vec3(130, 118, 92), beam, 14});
            if (car.along < 130) lamps.push_back({glm::vec3(place * glm::vec4(0, 0.8f, -5.4f, 1)), glm::vec3(1.6f, 0.1f, 0.06f)});
        }
    }

    void addStreetLights() {
        for (float along = 46; along < 620; along += 42) {
            // The quarter turn lays the model's z across the road, so that its two arms, and the
            // lamps at 1.8 m to either side, hang over both carriageways.
            const glm::mat4 place = onRoad(along, 0, false) * glm::rotate(glm::mat4(1), glm::radians(90.f), glm::vec3(0, 1, 0));
            scene += placed(model("light-curved-double"), place);
            for (const float side : {-1.f, 1.f})
                if (along < 400) lamps.push_back({glm::vec3(place * glm::vec4(0, 7.9f, side * 1.8f, 1)), glm::vec3(26, 17, 8)});
        }
    }

    void addTrees() {
        const char* const names[] = {"tree_pineTallA",  "tree_pineTallB", "tree_pineTallA",
                                     "tree_pineSmallA", "tree_oak",       "tree_default"};
        Chance chance(23);
        for (int i = 0; i < 2600; ++i) {
            // The powers crowd the trees near the camera and the road: half of all tries fall
            // within 309 m.
            const float along = 12 + 900 * std::pow(chance.next(), 1.6f), side = chance.next() < 0.5f ? -1.f : 1.f;
            const float off = kHalfRoad + 7 + (30 + along * 0.55f) * std::pow(chance.next(), 1.3f);
            const glm::vec3 middle = roadAt(along, 0), at(middle.x + side * off, 0, middle.z);
            const bool wood = tiledNoise(glm::vec2(at.x, at.z) / 45.f + 20.f, 64, 8) > 0.52f;
            // Outside the woods one try in ten stays. The number is drawn only there, so a change
            // to the noise also shifts every later tree.
            if (!wood && chance.next() < 0.9f) continue;
            // next() stays below 1, so the index ends at 5. The name that is listed twice comes
            // twice as often.
            const Solid& tree = model(names[int(chance.next() * 5.99f)]);
            // Sunk by 0.3 m, so that the trunk doesn't hang in the air on a slope.
            const glm::mat4 stand = glm::translate(glm::mat4(1), {at.x, landHeight(at.x, at.z) - 0.3f, at.z});
            scene += placed(tree, glm::scale(glm::rotate(stand, chance.between(0, 6), glm::vec3(0, 1, 0)),
                                             glm::vec3(chance.between(0.8f, 1.35f))));
        }
    }

    std::vector<NamedModel> models_;
};

// Ahead and to the right, about 4.5 degrees above the horizon.
const glm::vec3 kToSun = glm::normalize(glm::vec3(0.42f, 0.085f, -1));

// Expects a direction of length 1, since the sun is found by the cosine of the angle to it. The
// ranges of height overlap, which leaves no visible bands between the colours.
glm::vec3 duskSky(const glm::vec3& way) {
    const float height = std::max(way.y, 0.f);
    const glm::vec3 low(0.95f, 0.36f, 0.17f), middle(0.3f, 0.14f, 0.26f), high(0.035f, 0.05f, 0.13f), top(0.008f, 0.012f, 0.035f);
    glm::vec3 colour = glm::mix(low, middle, smooth(0, 0.1f, height));
    colour = glm::mix(colour, high, smooth(0.07f, 0.24f, height));
    colour = glm::mix(colour, top, smooth(0.2f, 0.45f, height));
    // Seen against the ground, the air glows less.
    colour = glm::mix(colour, glm::vec3(0.3f, 0.17f, 0.26f), smooth(0, 0.09f, -way.y));
    const float near = std::max(glm::dot(way, kToSun), 0.f);
    // Away from the sun the evening is further on.
    colour *= 0.3f + 0.7f * std::pow(near, 5.f);
    // A wide glow and then the disc, which is full within 0.8 degrees of the sun's middle and gone
    // at 1.3. The values go far above 1, as this is light and not yet a colour to show.
    return colour + glm::vec3(1.5f, 0.62f, 0.2f) * std::pow(near, 90.f) + glm::vec3(9, 6, 3) * smooth(0.99975f, 0.9999f, near);
}

void fadeToBlack(std::vector<glm::vec3>& light, int width, int height) {
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) {
            const float u = (x + 0.5f) / width, v = (y + 0.5f) / height;
            // Fades the left 48 percent and a fifth at top and bottom; the right side keeps its
            // light. With its limits swapped, the last factor falls from 1 at 0.8 to 0 at the
            // edge. Squared below, half the light becomes a quarter.
            const float fade = smooth(0, 0.48f, u) * smooth(0, 0.2f, v) * smooth(1, 0.8f, v);
            light[size_t(y) * width + x] *= fade * fade;
        }
}

}  // namespace

Image drawHomeArt(int width, int height) {
    const Stage stage;
    Sitting sitting;
    sitting.eye = roadAt(0, 0) + glm::vec3(-7, 14, 16);
    sitting.target = sitting.eye + glm::vec3(0.06f, -0.025f, -1);
    sitting.fov = 31;
    sitting.toSun = kToSun;
    sitting.sun = {2.1f, 0.85f, 0.34f};
    sitting.ambient = {0.3f, 0.32f, 0.56f};
    sitting.sky = duskSky;
    sitting.haze = 0.00055f;
    sitting.lamps = stage.lamps;
    // Grows with the width: 1 below 640 px, 2 from there, 5 from 1600 px on. The 1 is needed
    // because the division gives 0 below 320 px.
    sitting.samples = std::max(1, std::min(5, width / 320));
    std::vector<glm::vec3> light = takePicture(stage.scene, sitting, width, height);
    // The width of the glow follows the picture's, so it looks alike at every size. Fading comes
    // after it, or the glow would spread back into the black edges.
    bloom(light, width, height, width / 260.f, 1.2f);
    fadeToBlack(light, width, height);
    return shown(light, width, height);
}
