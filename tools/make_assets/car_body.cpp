/*
 * Builds a car's body and its wheels as painted solids from the measures in a CarForm. The body
 * starts as a left half: Hull cuts the form into cross-sections from tail to nose and joins them,
 * closeEnd shuts the first and the last one, and an outside mirror is added. Only then is the half
 * doubled by its mirror image, and the cabin, which is built whole, is set on top. Faces list
 * their corners counterclockwise as seen from outside, which is why front and rear differ in their
 * order. Wheels are a solid of their own, placed by the same axles and track.
 */
#include "car_body.h"

#include <algorithm>
#include <cmath>
#include <glm/common.hpp>

namespace {

constexpr float kSill = 0.26f;     // m above ground
constexpr float kCrease = 0.6f;    // m, where the flanks are widest
constexpr float kArchGap = 0.06f;  // m between tyre and arch
// Straight pieces for each arch, so six sections.
constexpr int kArchSteps = 5;

// Half of the car's cross-section from the sill up to the middle of the deck.
enum Line { Sill, Crease, Shoulder, Edge, Middle, kLines };
using Section = std::array<glm::vec3, kLines>;

// Keeps a reference to the form, which has to outlive it. The form needs at least two stations at
// different z, as at() works between neighbours. Sections are sorted by z, so the first is the
// tail and the last the nose.
class Hull {
public:
    explicit Hull(const CarForm& form) : form_(form) {
        std::vector<float> stations;
        const float reach = form.wheel.radius + kArchGap;
        for (const Station& station : form.hull)
            if (!nearArch(station.z, reach)) stations.push_back(station.z);
        // The cosine sets the sections closer together at the ends of the arch, where it is
        // steepest. A reach of 0.38 m puts them 0.38, 0.307 and 0.117 m to either side of the
        // axle.
        for (const float axle : {form.rearAxle, form.frontAxle})
            for (int i = 0; i <= kArchSteps; ++i) stations.push_back(axle - reach * std::cos(3.1415927f * i / kArchSteps));
        std::sort(stations.begin(), stations.end());
        for (const float z : stations) sections_.push_back(section(z));
    }

    Solid left() const {
        Solid solid;
        for (size_t i = 0; i + 1 < sections_.size(); ++i) {
            const Section &a = sections_[i], &b = sections_[i + 1];
            for (int line = Sill; line + 1 < kLines; ++line)
                face(solid, {b[line], a[line], a[line + 1], b[line + 1]}, form_.paint);
            // The arch goes inwards over the wheel.
            const glm::vec3 inwards(form_.wheel.width + 0.12f, 0, 0);
            face(solid, {a[Sill], b[Sill], b[Sill] - inwards, a[Sill] - inwards}, paints::underside);
        }
        return solid;
    }

    const Section& nose() const { return sections_.back(); }
    const Section& tail() const { return sections_.front(); }

private:
    bool nearArch(float z, float reach) const {
        // The 3 cm keep a station of the form from making a sliver right beside the arch's own
        // sections.
        return std::min(std::abs(z - form_.frontAxle), std::abs(z - form_.rearAxle)) < reach + 0.03f;
    }

    Station at(float z) const {
        const auto& hull = form_.hull;
        size_t i = 1;
        while (i + 1 < hull.size() && hull[i].z < z) ++i;
        // Beyond the ends the clamp holds the measures of the last station. Halfway between halves
        // of 0.7 and 0.9 m, t is 0.5 and the result 0.8 m.
        const float t = std::clamp((z - hull[i - 1].z) / (hull[i].z - hull[i - 1].z), 0.f, 1.f);
        return {z, glm::mix(hull[i - 1].half, hull[i].half, t), glm::mix(hull[i - 1].deck, hull[i].deck, t)};
    }

    float bottom(float z) const {
        // The arch is half an ellipse from the sill to kArchGap above the tyre. A radius of 0.32 m
        // gives a reach of 0.38 m and a top at 0.7 m, over a tyre that ends at 0.64 m.
        const float reach = form_.wheel.radius + kArchGap, top = form_.wheel.radius + reach;
        float height = kSill;
        for (const float axle : {form_.frontAxle, form_.rearAxle}) {
            const float t = (z - axle) / reach;
            // At the arch's ends t is 1 but for rounding, and the root of a number just below 0
            // would be no number; there the sill's height stays.
            if (std::abs(t) < 0.999f) height = std::max(height, kSill + (top - kSill) * std::sqrt(1 - t * t));
        }
        return height;
    }

    Section section(float z) const {
        const Station s = at(z);
        const float low = bottom(z), shoulder = s.deck - 0.09f;
        // The crease gives way to the arch, but the shoulder has the last word, so the lines keep
        // their order. With the deck at 0.95 m and the arch at 0.7 m, it moves from 0.6 to 0.75 m,
        // below the limit of 0.84 m.
        const float crease = std::min(std::max(std::min(kCrease, s.deck - 0.24f), low + 0.05f), shoulder - 0.02f);
        return {{{s.half - 0.035f, low, z},
                 {s.half, crease, z},
                 {s.half - 0.035f, shoulder, z},
                 {s.half - 0.12f, s.deck, z},
                 {0, s.deck + 0.025f, z}}};
    }

    const CarForm& form_;
    std::vector<Section> sections_;
};

// The nose or the tail: bumper, a row of lights, and the edge of the bonnet or boot. Only the left half.
void closeEnd(Solid& solid, const Section& s, bool nose, const CarForm& form) {
    const float z = s[Sill].z;
    // Paints a band between two lines of the section. Each field ends at its share of the width,
    // so the last has to be 1 or a hole remains. At the crease of a car 0.8 m wide to each side,
    // the light goes from 0.44 to 0.776 m.
    const auto row = [&](Line low, Line high, const std::vector<std::pair<float, Paint>>& fields) {
        float from = 0;  // shares of the width, from the middle
        for (const auto& [to, paint] : fields) {
            const glm::vec3 a(s[low].x * from, s[low].y, z), b(s[low].x * to, s[low].y, z);
            const glm::vec3 c(s[high].x * to, s[high].y, z), d(s[high].x * from, s[high].y, z);
            face(solid, nose ? Ring{a, b, c, d} : Ring{b, a, d, c}, paint);
            from = to;
        }
    };
    const Paint& light = nose ? paints::headlight : paints::taillight;
    row(Sill, Crease, {{1, form.paint}});
    row(Crease, Shoulder, {{0.55f, nose ? paints::trim : form.paint}, {0.97f, light}, {1, form.paint}});
    row(Shoulder, Edge, {{1, form.paint}});
    const glm::vec3 top(0, s[Middle].y, z), middleEdge(0, s[Edge].y, z);
    // Closes the flat triangle that is left under the slightly raised middle of the deck.
    face(solid, nose ? Ring{middleEdge, s[Edge], top} : Ring{s[Edge], middleEdge, top}, form.paint);

    // What is screwed on stands out by a finger's breadth.
    const auto fitting = [&](float half, float low, float high, const Paint& paint) {
        const float out = nose ? z + 0.02f : z - 0.02f;
        solid += block({0, low, std::min(z, out)}, {half, high, std::max(z, out)}, paint);
    };
    fitting(s[Sill].x * 0.86f, kSill + 0.01f, kSill + 0.1f, paints::trim);
    fitting(0.26f, s[Crease].y - 0.15f, s[Crease].y - 0.04f, paints::plate);
}

Solid glassHouse(const CarForm& form) {
    const Cabin& c = form.cabin;
    float widest = 0;
    for (const Station& station : form.hull) widest = std::max(widest, station.half);
    // The sides lean inwards by 22 cm for each metre of height. With a half width of 0.9 m and 0.5
    // m from waist to roof, the foot is at 0.8 m and the head at 0.64 m.
    const float foot = widest - 0.1f, head = widest - 0.1f - 0.22f * (c.roof - c.waist) - 0.05f;
    // The panes start 6 cm below the waist, inside the hull, so that no gap shows, and end 5 cm
    // below the roof to leave height for its sloping rim.
    const float low = c.waist - 0.06f, high = c.roof - 0.05f;
    const auto bottom = [&](float x, float z) { return glm::vec3(x * foot, low, z); };
    const auto top = [&](float x, float z) { return glm::vec3(x * head, high, z); };
    const Paint& side = form.rearWindows ? paints::glass : form.paint;

    Solid solid;
    pane(solid, {bottom(-1, c.front), bottom(1, c.front), top(1, c.frontTop), top(-1, c.frontTop)}, {0.07f, 0.07f, 0.05f, 0.04f},
         form.paint, paints::glass);
    pane(solid, {bottom(1, c.back), bottom(-1, c.back), top(-1, c.backTop), top(1, c.backTop)}, {0.09f, 0.09f, 0.08f, 0.05f},
         form.paint, paints::glass);
    Solid left;
    pane(left, {bottom(1, c.front), bottom(1, c.pillar), top(1, c.pillar), top(1, c.frontTop)}, {0.14f, 0.035f, 0.05f, 0.04f},
         form.paint, paints::glass);
    pane(left, {bottom(1, c.pillar), bottom(1, c.back), top(1, c.backTop), top(1, c.pillar)}, {0.035f, 0.18f, 0.05f, 0.04f},
         form.paint, side);
    solid += withMirrorImage(left);

    const float inset = 0.09f;
    const Ring eave = {top(-1, c.frontTop), top(1, c.frontTop), top(1, c.backTop), top(-1, c.backTop)};
    const Ring ridge = {{inset - head, c.roof, c.frontTop - inset * 1.6f},
                        {head - inset, c.roof, c.frontTop - inset * 1.6f},
                        {head - inset, c.roof, c.backTop + inset * 1.6f},
                        {inset - head, c.roof, c.backTop + inset * 1.6f}};
    wall(solid, eave, ridge, form.roof);
    face(solid, ridge, form.roof);
    return solid;
}

Solid mirror(const CarForm& form) {
    float widest = 0;
    for (const Station& station : form.hull) widest = std::max(widest, station.half);
    const float z = form.cabin.front - 0.42f, y = form.cabin.waist;
    return block({widest - 0.1f, y, z - 0.07f}, {widest + 0.1f, y + 0.14f, z + 0.07f}, paints::trim);
}

}  // namespace

Solid carBody(const CarForm& form) {
    const Hull hull(form);
    Solid half = hull.left();
    closeEnd(half, hull.nose(), true, form);
    closeEnd(half, hull.tail(), false, form);
    half += mirror(form);
    Solid car = withMirrorImage(half);
    car += glassHouse(form);
    // A dark block between the wheels, 4 cm clear of their inner sides, stops the view through the
    // arches. A track of 1.56 m and wheels of 0.2 m give 0.64 m to each side.
    const float inside = form.track / 2 - form.wheel.width / 2 - 0.04f;
    car += block({-inside, 0.2f, hull.tail()[Sill].z + 0.12f}, {inside, 0.68f, hull.nose()[Sill].z - 0.12f}, paints::underside);
    soften(car, 24);
    return car;
}

Solid carWheel(const Wheel& wheel, int sides) {
    const float r = wheel.radius, half = wheel.width / 2;
    // Wheels with few sides also do without the rings that round the tyre's shoulder and hollow
    // the rim.
    const bool fine = sides > 12;
    std::vector<Turn> upright = {{r, -half, paints::rubber}};
    if (fine) upright.push_back({r, half * 0.75f, paints::rubber});
    upright.insert(upright.end(), {{fine ? r * 0.94f : r, half, paints::rubber}, {r * 0.68f, half, paints::rim}});
    if (fine) upright.push_back({r * 0.6f, half * 0.5f, paints::rim});
    upright.push_back({r * 0.22f, half * 0.7f, paints::trim});
    // Turned upright, then laid on its side.
    return placed(turned(upright, sides), glm::mat4(0, -1, 0, 0, 1, 0, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1));
}

Solid carWheels(const CarForm& form) {
    Solid left;
    for (const float axle : {form.frontAxle, form.rearAxle})
        left += moved(carWheel(form.wheel, 10), {form.track / 2, form.wheel.radius, axle});
    return withMirrorImage(left);
}
