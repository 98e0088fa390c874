#include "support/odr_file.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <pugixml.hpp>

namespace {

double number(const pugi::xml_node& node, const char* name) { return node.attribute(name).as_double(); }

std::vector<OdrPoly> polys(const pugi::xml_node& parent, const char* name, const char* station = "s") {
    std::vector<OdrPoly> list;
    for (const pugi::xml_node& node : parent.children(name))
        list.push_back({number(node, station), number(node, "a"), number(node, "b"), number(node, "c"), number(node, "d")});
    return list;
}

double value(const std::vector<OdrPoly>& list, double s) {
    const OdrPoly* valid = nullptr;
    for (const OdrPoly& poly : list)
        if (!valid || poly.s <= s) valid = &poly;
    if (!valid) return 0;
    const double d = s - valid->s;
    return valid->a + d * (valid->b + d * (valid->c + d * valid->d));
}

OdrLinkRead readLink(const pugi::xml_node& node) {
    return {node.attribute("elementType").value(), node.attribute("contactPoint").value(), node.attribute("elementId").as_int()};
}

OdrRoadRead readRoad(const pugi::xml_node& node) {
    OdrRoadRead road;
    road.id = node.attribute("id").as_int();
    road.junction = node.attribute("junction").as_int();
    road.length = number(node, "length");
    road.lht = std::string(node.attribute("rule").value()) == "LHT";
    road.pred = readLink(node.child("link").child("predecessor"));
    road.succ = readLink(node.child("link").child("successor"));
    for (const pugi::xml_node& g : node.child("planView").children("geometry")) {
        const pugi::xml_node arc = g.child("arc"), cubic = g.child("paramPoly3");
        road.geometry.push_back({number(g, "s"),
                                 number(g, "x"),
                                 number(g, "y"),
                                 number(g, "hdg"),
                                 number(g, "length"),
                                 number(arc, "curvature"),
                                 bool(arc),
                                 {number(cubic, "aU"), number(cubic, "bU"), number(cubic, "cU"), number(cubic, "dU")},
                                 {number(cubic, "aV"), number(cubic, "bV"), number(cubic, "cV"), number(cubic, "dV")}});
    }
    road.elevation = polys(node.child("elevationProfile"), "elevation");
    road.superelevation = polys(node.child("lateralProfile"), "superelevation");
    road.offsets = polys(node.child("lanes"), "laneOffset");
    for (const char* side : {"left", "right"})
        for (const pugi::xml_node& lane : node.child("lanes").child("laneSection").child(side).children("lane"))
            road.lanes[lane.attribute("id").as_int()] = {lane.attribute("type").value(), polys(lane, "width", "sOffset"),
                                                         lane.child("link").child("predecessor").attribute("id").as_int(),
                                                         lane.child("link").child("successor").attribute("id").as_int()};
    return road;
}

// Geometry parameters are normalized, so a length has to be turned into one.
double parameterAt(const OdrGeometry& g, double length) {
    constexpr int kSteps = 200;
    double done = 0, x = 0, y = 0;
    for (int i = 1; i <= kSteps; ++i) {
        const double p = double(i) / kSteps;
        const double u = p * (g.u[1] + p * (g.u[2] + p * g.u[3])), v = p * (g.v[1] + p * (g.v[2] + p * g.v[3]));
        const double step = std::hypot(u - x, v - y);
        if (done + step >= length) return (i - 1 + (length - done) / step) / kSteps;
        done += step;
        x = u;
        y = v;
    }
    return 1;
}

}  // namespace

OdrPoint OdrRoadRead::line(double s) const {
    const OdrGeometry* g = &geometry.front();
    for (const OdrGeometry& each : geometry)
        if (each.s <= s) g = &each;
    const double ds = std::clamp(s - g->s, 0.0, g->length);
    double u, v, turn;
    if (g->arc) {
        turn = ds * g->curvature;
        u = std::sin(turn) / g->curvature;
        v = (1 - std::cos(turn)) / g->curvature;
    } else {
        const double p = parameterAt(*g, ds);
        u = g->u[0] + p * (g->u[1] + p * (g->u[2] + p * g->u[3]));
        v = g->v[0] + p * (g->v[1] + p * (g->v[2] + p * g->v[3]));
        turn = std::atan2(g->v[1] + p * (2 * g->v[2] + 3 * p * g->v[3]), g->u[1] + p * (2 * g->u[2] + 3 * p * g->u[3]));
    }
    const double c = std::cos(g->hdg), d = std::sin(g->hdg);
    return {g->x + c * u - d * v, g->y + d * u + c * v, value(elevation, s), g->hdg + turn};
}

OdrPoint OdrRoadRead::centre(int lane, double s) const {
    const auto offsetAt = [&](double at) {
        double t = value(offsets, at);
        for (int i = 1; i < std::abs(lane); ++i) t += (lane > 0 ? 1 : -1) * value(lanes.at(lane > 0 ? i : -i).widths, at);
        return t + (lane > 0 ? 0.5 : -0.5) * value(lanes.at(lane).widths, at);
    };
    const double step = std::min(0.01, length), before = std::min(s, length - step);
    const double t = offsetAt(s), slope = (offsetAt(before + step) - offsetAt(before)) / step;
    const double roll = value(superelevation, s), level = t * std::cos(roll);
    const OdrPoint p = line(s);
    return {p.x - std::sin(p.hdg) * level, p.y + std::cos(p.hdg) * level, p.z + t * std::sin(roll), p.hdg + std::atan(slope)};
}

double OdrRoadRead::width(int lane, double s) const { return value(lanes.at(lane).widths, s); }

OdrFile::OdrFile(const std::string& path) {
    pugi::xml_document document;
    if (!document.load_file(path.c_str())) return;
    const pugi::xml_node root = document.child("OpenDRIVE");
    for (const pugi::xml_node& node : root.children("road")) {
        OdrRoadRead road = readRoad(node);
        const auto list = node.child("signals").children("signal");
        signals += int(std::distance(list.begin(), list.end()));
        roads[road.id] = std::move(road);
    }
    for (const pugi::xml_node& junction : root.children("junction")) {
        ++junctions;
        for (const pugi::xml_node& node : junction.children("connection")) {
            OdrConnection connection{junction.attribute("id").as_int(),
                                     node.attribute("incomingRoad").as_int(),
                                     node.attribute("connectingRoad").as_int(),
                                     node.attribute("contactPoint").value(),
                                     {}};
            for (const pugi::xml_node& link : node.children("laneLink"))
                connection.lanes.push_back({link.attribute("from").as_int(), link.attribute("to").as_int()});
            connections.push_back(std::move(connection));
        }
    }
}

OdrFile::Gap OdrFile::worstGap() const {
    Gap worst;
    const auto check = [&](const OdrRoadRead& road, int lane, bool atEnd, const OdrLinkRead& link, int nextLane) {
        if (link.type != "road" || !nextLane) return;
        const OdrRoadRead& next = roads.at(link.id);
        const bool nextAtEnd = link.contact == "end";
        const OdrPoint a = road.centre(lane, atEnd ? road.length : 0), b = next.centre(nextLane, nextAtEnd ? next.length : 0);
        const double turn = b.hdg - a.hdg + (atEnd == nextAtEnd ? std::numbers::pi : 0);
        const double plan = std::hypot(a.x - b.x, a.y - b.y),
                     angle = std::abs(std::remainder(turn, 2 * std::numbers::pi)) * 180 / std::numbers::pi;
        if (plan > worst.plan) worst.road = road.id, worst.next = next.id;
        if (angle > worst.angle) worst.turned = road.id;
        worst.plan = std::max(worst.plan, plan);
        worst.angle = std::max(worst.angle, angle);
        worst.height = std::max(worst.height, std::abs(a.z - b.z));
    };
    for (const auto& [id, road] : roads)
        for (const auto& [number, lane] : road.lanes) {
            check(road, number, false, road.pred, lane.pred);
            check(road, number, true, road.succ, lane.succ);
        }
    return worst;
}
