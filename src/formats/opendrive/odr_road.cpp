// A finished road record as a <road> element.

#include <algorithm>
#include <iterator>

#include "formats/opendrive/odr_vocabulary.h"
#include "formats/opendrive/odr_writer.h"
#include "model/semantics.h"

namespace odr {
namespace {

// Turns one ORoad, whose shape, lanes, objects and signals are already worked out, into nested
// XML. writeRoad goes through the record in a fixed order, from links and type over plan view,
// elevation and lanes to objects and signals, and hands the parts to helpers that append to the
// same Xml. The record is only read. As the helpers share one nesting, each begin needs its end,
// and a link helper with nothing to write returns before it opens an element.
void writePoly(Xml& xml, const char* name, const char* station, const Poly& p, double a) {
    xml.leaf(name, station, p.s, "a", a, "b", p.b, "c", p.c, "d", p.d);
}

void writePolys(Xml& xml, const char* name, const std::vector<Poly>& polys) {
    for (const Poly& poly : polys) writePoly(xml, name, "s", poly, poly.a);
}

void writeLink(Xml& xml, const char* role, const Link& link) {
    // An empty elementType means no neighbour at this end, so a road linked at one end gets one
    // element.
    if (link.elementType.empty()) return;
    xml.begin(role, "elementType", link.elementType, "elementId", link.elementId);
    if (!link.contactPoint.empty()) xml.attr("contactPoint", link.contactPoint);
    xml.end();
}

void writePlanView(Xml& xml, const std::vector<Geom>& geoms) {
    xml.begin("planView");
    // A Geom holds no station of its own: s is the running sum of the lengths, so the pieces must
    // be in order along the road. Lengths 10, 5 and 8 start at 0, 10 and 15.
    double s = 0;
    for (const Geom& g : geoms) {
        xml.begin("geometry", "s", s, "x", g.x, "y", g.y, "hdg", g.hdg, "length", g.length);
        // What is not an arc is a cubic in the piece's own frame. aU and aV are 0 because the
        // curve begins at the x and y above; normalized means that p runs from 0 to 1 whatever the
        // length.
        if (g.arc)
            xml.leaf("arc", "curvature", g.curvature);
        else
            xml.leaf("paramPoly3", "aU", 0, "bU", g.bU, "cU", g.cU, "dU", g.dU, "aV", 0, "bV", g.bV, "cV", g.cV, "dV", g.dV,
                     "pRange", "normalized");
        xml.end();
        s += g.length;
    }
    xml.end();
}

void writeMarks(Xml& xml, const std::vector<std::pair<double, Marking>>& marks, int lane) {
    for (const auto& [s, marking] : marks) {
        const OdrMark& text = odrMark(marking);
        // Positive ids lie left of the reference line and take the left form of the type; the
        // centre line comes with lane 0 and takes the plain one.
        xml.leaf("roadMark", "sOffset", s, "type", lane > 0 ? text.typeLeft : text.type, "weight", "standard", "color",
                 text.colour, "width", "0.15");
    }
}

void writeLaneLink(Xml& xml, const OLane& lane) {
    // Id 0 stands for no link; it is the centre lane's number, so no lane to the side can have it.
    if (!lane.pred && !lane.succ) return;
    xml.begin("link");
    if (lane.pred) xml.leaf("predecessor", "id", lane.pred);
    if (lane.succ) xml.leaf("successor", "id", lane.succ);
    xml.end();
}

void writeLane(Xml& xml, const OLane& lane) {
    xml.begin("lane", "id", lane.id, "type", odrLaneType(lane.type), "level", "false");
    writeLaneLink(xml, lane);
    // The constant term is held at 0 or more, so -0.001 is written as 0; the other terms pass
    // unchanged. Lane offsets go through writePolys without this, as they may be negative.
    for (const Poly& width : lane.widths) writePoly(xml, "width", "sOffset", width, std::max(width.a, 0.0));
    writeMarks(xml, lane.marks, lane.id);

    const SensorMat material = laneSensorMat(lane.type);
    if (const float friction = sensorMaterial(material).friction; friction > 0)
        xml.leaf("material", "sOffset", 0, "surface", sensorMaterial(material).name, "friction", double(friction));
    if (lane.speed > 0) xml.leaf("speed", "sOffset", 0, "max", lane.speed, "unit", "km/h");
    constexpr double kLevel = 0.001;  // m
    // Inner and outer are equal, so the lane is raised level, without a tilt. A millimetre or less
    // counts as flat.
    if (lane.height > kLevel) xml.leaf("height", "sOffset", 0, "inner", lane.height, "outer", lane.height);
    xml.end();
}

void writeLanes(Xml& xml, const ORoad& road) {
    xml.begin("lanes");
    writePolys(xml, "laneOffset", road.laneOffsets);
    // One section covers the whole road. As it starts at 0, the sOffset of widths and marks equals
    // the station on the road.
    xml.begin("laneSection", "s", 0);
    if (!road.left.empty()) {
        xml.begin("left");
        // The left side is stored from the middle outwards, so it is written backwards: 2, 1, then
        // the centre 0, then -1, -2.
        for (auto lane = road.left.rbegin(); lane != road.left.rend(); ++lane) writeLane(xml, *lane);
        xml.end();
    }
    xml.begin("center").begin("lane", "id", 0, "type", "none", "level", "false");
    writeMarks(xml, road.centerMarks, 0);
    xml.end();
    xml.end();
    if (!road.right.empty()) {
        xml.begin("right");
        for (const OLane& lane : road.right) writeLane(xml, lane);
        xml.end();
    }
    xml.end();
    xml.end();
}

void writeBarrier(Xml& xml, const std::string& id, const ORoad::Obj& obj) {
    xml.begin("object", "id", id, "name", obj.name, "type", "barrier", "s", obj.s, "t", obj.t, "zOffset", obj.zOffset,
              "validLength", 0, "orientation", "none", "length", obj.length, "width", obj.width, "height", obj.height, "hdg", 0,
              "pitch", 0, "roll", 0);
    // A distance of 0 makes one continuous object instead of copies; t may drift from obj.t to
    // obj.tEnd on the way.
    xml.leaf("repeat", "s", obj.s, "length", obj.length, "distance", 0, "tStart", obj.t, "tEnd", obj.tEnd, "heightStart",
             obj.height, "heightEnd", obj.height, "zOffsetStart", obj.zOffset, "zOffsetEnd", obj.zOffset, "widthStart", obj.width,
             "widthEnd", obj.width);
    xml.end();
}

void writeObjects(Xml& xml, const ORoad& road) {
    xml.begin("objects");
    for (const std::string& object : road.objects) xml.raw(object);
    // Ids join the road's id and the index, as in 7-barrier-0 and 7-tunnel-0, so they are unique
    // as long as road ids are.
    const std::string id = std::to_string(road.id);
    for (size_t i = 0; i < road.barriers.size(); ++i) writeBarrier(xml, id + "-barrier-" + std::to_string(i), road.barriers[i]);
    for (size_t i = 0; i < road.tunnels.size(); ++i)
        xml.leaf("tunnel", "s", road.tunnels[i].first, "length", road.tunnels[i].second, "name", "tunnel", "id",
                 id + "-tunnel-" + std::to_string(i), "type", "standard", "lighting", "0.5", "daylight", 0);
    xml.end();
}

void writeSignal(Xml& xml, const Signal& signal) {
    xml.begin("signal", "s", signal.s, "t", signal.t, "id", signal.id, "name", signal.name, "dynamic",
              signal.dynamic ? "yes" : "no", "orientation", signal.orientation, "zOffset", signal.zOffset, "country",
              isOdrsOwnNumber(signal.type) ? std::string("OpenDRIVE") : signal.country, "type", signal.type, "subtype",
              signal.subtype);
    // A negative value means none, while 0 is written. All attributes have to be added before the
    // first validity child.
    if (signal.value >= 0) xml.attr("value", signal.value);
    if (!signal.unit.empty()) xml.attr("unit", signal.unit);
    xml.attr("height", signal.height).attr("width", signal.width).attr("hOffset", 0).attr("pitch", 0).attr("roll", 0);
    if (!signal.text.empty()) xml.attr("text", signal.text);
    // Each lane gets a range of its own, so the lanes need not be neighbours. Without lanes there
    // is no validity, and the signal applies to all.
    for (const int lane : signal.lanes) xml.leaf("validity", "fromLane", lane, "toLane", lane);
    xml.end();
}

}  // namespace

void writeRoad(Xml& xml, const ORoad& road) {
    xml.begin("road", "name", road.name, "length", road.length, "id", road.id, "junction", road.junction, "rule",
              road.lht ? "LHT" : "RHT");
    if (!road.pred.elementType.empty() || !road.succ.elementType.empty()) {
        xml.begin("link");
        writeLink(xml, "predecessor", road.pred);
        writeLink(xml, "successor", road.succ);
        xml.end();
    }
    xml.begin("type", "s", 0, "type", "town");
    if (road.speed > 0) xml.leaf("speed", "max", road.speed, "unit", "km/h");
    xml.end();

    writePlanView(xml, road.geoms);
    xml.begin("elevationProfile");
    writePolys(xml, "elevation", road.elevation);
    xml.end();
    xml.begin("lateralProfile");
    writePolys(xml, "superelevation", road.superelevation);
    xml.end();
    writeLanes(xml, road);
    writeObjects(xml, road);
    if (!road.signals.empty()) {
        xml.begin("signals");
        for (const Signal& signal : road.signals) writeSignal(xml, signal);
        xml.end();
    }
    xml.end();
}

}  // namespace odr
