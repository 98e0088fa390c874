// What lies or stands on a road: crosswalks, painted symbols, islands, barriers and tunnels.

#include <algorithm>
#include <glm/vec2.hpp>

#include "formats/opendrive/odr_paint.h"
#include "formats/opendrive/odr_writer.h"
#include "model/semantics.h"

namespace odr {
namespace {

// Barrier stretches and tunnels shorter than this are left out.
constexpr double kShortestObject = 0.5;  // m
constexpr int kObjectIndent = 3;

// The kind decides first, as `decal` is looked at only for marks that are not bicycle symbols. Any
// decal besides Stop and Slow is named as ONLY.
const char* symbolName(const MarkTag& tag) {
    if (static_cast<MarkKind>(tag.kind) == MarkKind::BicycleSymbol) return "bicycle symbol";
    switch (static_cast<DecalKind>(tag.decal)) {
        case DecalKind::Stop:
            return "STOP text";
        case DecalKind::Slow:
            return "SLOW text";
        default:
            return "ONLY text";
    }
}

// Adds attributes to the element just begun, so it has to be called before that element gets
// children.
void placeObject(Xml& xml, const Paint& paint, const char* orientation) {
    xml.attrs("s", paint.s, "t", paint.t, "zOffset", 0, "validLength", 0, "orientation", orientation, "length", paint.length,
              "width", paint.width, "height", 0, "hdg", 0, "pitch", 0, "roll", 0);
}

std::string symbolElement(const Paint& paint, const std::string& id) {
    Xml xml(kObjectIndent);
    xml.begin("object", "id", id, "name", symbolName(*paint.tag), "type", "none", "subtype", "roadMarking");
    placeObject(xml, paint, paint.orientation);
    xml.end();
    return xml.text;
}

std::string crosswalkElement(const Paint& paint, const std::string& id) {
    const SensorMatInfo& material = sensorMaterial(SensorMat::RoadPaintWhite);
    Xml xml(kObjectIndent);
    xml.begin("object", "id", id, "name", "crosswalk", "type", "crosswalk");
    placeObject(xml, paint, "none");
    xml.leaf("material", "surface", material.name, "friction", material.friction);
    // The stripes travel as user data: the tag's `dash` becomes the width of a stripe and its
    // `gap` the space between two.
    xml.begin("userData", "code", "korvantis:marking", "value", "crosswalk");
    xml.leaf("stripes", "width", paint.tag->dash, "gap", paint.tag->gap);
    xml.end();
    xml.end();
    return xml.text;
}

void addPaint(const Source& source, ORoad& road) {
    int count = 0;
    for (const Paint& paint : paintOn(source, road, {MarkKind::Crosswalk, MarkKind::BicycleSymbol, MarkKind::Text})) {
        const bool crosswalk = static_cast<MarkKind>(paint.tag->kind) == MarkKind::Crosswalk;
        // One count serves crosswalks and symbols together, so a crosswalk followed by a symbol on
        // road 7 gives 7-crosswalk-0 and 7-marking-1.
        const std::string id = std::to_string(road.id) + (crosswalk ? "-crosswalk-" : "-marking-") + std::to_string(count++);
        road.objects.push_back(crosswalk ? crosswalkElement(paint, id) : symbolElement(paint, id));
    }
}

std::string areaElement(const Area& area, const glm::vec2& middle, const ORoad& road) {
    const bool island = area.kind == Area::Kind::Island;
    // Only islands rise above the road; a painted area stays flat whatever height it carries.
    const float height = island ? area.height : 0;
    Xml xml(kObjectIndent);
    xml.begin("object", "id", std::to_string(road.id) + "-area-" + std::to_string(area.id), "name",
              island ? "traffic island" : "painted area", "type", island ? "trafficIsland" : "roadMark", "s", road.sOf(middle.x),
              "t", -middle.y, "zOffset", 0, "validLength", 0, "orientation", "none", "height", height, "hdg", 0, "pitch", 0,
              "roll", 0);
    xml.begin("outlines");
    xml.begin("outline", "id", 0, "fillType", island ? "grass" : "asphalt", "outer", "true", "closed", "true");
    // A corner's x is a map station and its y counts to the right, hence the conversion by sOf and
    // the changed sign for `t`. The outline is marked as closed, so the first corner is not
    // repeated.
    for (size_t i = 0; i < area.pts.size(); ++i)
        xml.leaf("cornerRoad", "s", road.sOf(area.pts[i].x), "t", -area.pts[i].y, "dz", 0, "height", height, "id", i);
    xml.end();
    xml.end();
    xml.end();
    return xml.text;
}

void addAreas(const Source& source, ORoad& road) {
    for (const Area* area : source.items.areas) {
        // Fewer than three corners enclose nothing, and the check also keeps the division below
        // from meeting zero.
        if (area->pts.size() < 3) continue;
        glm::vec2 middle{0};
        for (const glm::vec2& point : area->pts) middle += point;
        middle /= float(area->pts.size());
        // The mean of the corners decides whether this road gets the area. The outline is written
        // whole even if some corners lie beyond the road's end.
        if (road.covers(middle.x)) road.objects.push_back(areaElement(*area, middle, road));
    }
}

void addBarriers(const Source& source, ORoad& road) {
    constexpr double kPiece = 20;  // m, where the cross-section changes along the road
    // Keeps rounding from adding a last piece of next to no length.
    constexpr double kRest = 0.001;
    const Profile& profile = source.road.profile;
    for (const Barrier* barrier : source.items.barriers) {
        float from = 0, to = 0;
        if (!source.cache.barrierSpan(source.map, *barrier, from, to)) continue;
        // A map road may be covered by this one only in part. A barrier wholly outside that part
        // shrinks to length 0 here and is dropped below.
        const double a = std::clamp<double>(from, road.mapStart, road.mapEnd);
        const double b = std::clamp<double>(to, road.mapStart, road.mapEnd);
        if (b - a < kShortestObject) continue;

        const BarrierInfo& info = barrierInfo(barrier->kind);
        // Each piece runs straight from `t` to `tEnd`, so a barrier beside a changing
        // cross-section is cut up to follow it. One of 50 m becomes 0 to 20, 20 to 40 and 40 to
        // 50; with an unchanging profile it stays whole.
        const double piece = profile.shaped() ? kPiece : b - a;
        for (int i = 0; a + i * piece < b - kRest; ++i) {
            const double start = a + i * piece, end = std::min(start + piece, b);
            const float lateral = barrierLateral(*barrier, profile, float(start));
            // The reference holds only until the next emplace_back, so the piece is filled in at
            // once.
            ORoad::Obj& obj = road.barriers.emplace_back();
            obj.s = road.sOf(start);
            obj.length = road.sOf(end) - obj.s;
            obj.t = -lateral;
            obj.tEnd = -barrierLateral(*barrier, profile, float(end));
            obj.zOffset = profile.heightAt(float(start), lateral);
            obj.width = info.width;
            obj.height = info.height;
            obj.name = info.model;
        }
    }
}

void addTunnels(const Source& source, ORoad& road) {
    for (const Tunnel* tunnel : source.items.tunnels) {
        // The two ends of a tunnel may be given in either order.
        const auto [from, to] = std::minmax(tunnel->s0, tunnel->s1);
        const double s = road.sOf(from), length = road.sOf(to) - s;
        if (length > kShortestObject) road.tunnels.push_back({s, length});
    }
}

}  // namespace

// Paint and areas are added to `road.objects` as finished XML text, while barriers and tunnels are
// kept as values in lists of their own. Both rely on `mapStart`, `mapEnd` and the conversion by
// sOf, so the road's extent and plan must be set before.
void addRoadObjects(const Source& source, ORoad& road) {
    addPaint(source, road);
    addAreas(source, road);
    addBarriers(source, road);
    addTunnels(source, road);
}

}  // namespace odr
