#pragma once
// An OpenDRIVE file as a simulator reads it: where does each lane run, and where does it lead?
//
// x counts east, y north and z up. `s` is metres in plan along a road's reference line, `t` metres to the left of it. Lanes are
// numbered from the centre lane 0 outwards, upwards to the left and downwards to the right. Ids are texts.

#include <glm/vec2.hpp>
#include <glm/vec3.hpp>
#include <map>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

// a + b ds + c ds^2 + d ds^3, with ds counted from `s`. In a list each holds up to the next one.
struct OdrPoly {
    double s = 0, a = 0, b = 0, c = 0, d = 0;
};
double valueAt(const OdrPoly& poly, double s, double* slope = nullptr);
double valueAt(const std::vector<OdrPoly>& polys, double s, double* slope = nullptr);  // 0 for an empty list
OdrPoly countedFrom(const std::vector<OdrPoly>& polys, double s);  // the one that holds there, with `s` its start

// One piece of a reference line.
struct OdrGeometry {
    enum class Kind { Line, Arc, Spiral, ParamPoly3, Poly3 };

    Kind kind = Kind::Line;
    double s = 0, x = 0, y = 0, hdg = 0, length = 0;
    double curvature = 0, curvatureEnd = 0;  // 1/m, of arcs and spirals; to the left

    // Of the others: u along `hdg` and v to its left, as cubics of a parameter. It runs from 0 to 1 or counts metres: in `Poly3`
    // along `hdg`, else along the line.
    double u[4] = {}, v[4] = {};
    bool normalized = false;
};

struct OdrPose {
    double x = 0, y = 0, z = 0, hdg = 0;
};

struct OdrLane {
    struct Mark {
        double s = 0;  // on the road
        std::string type, colour;
    };

    int id = 0;
    std::string type;
    bool level = false;
    int pred = 0, succ = 0;       // 0 = none
    std::vector<OdrPoly> widths;  // by the road's `s`
    std::vector<Mark> marks;      // of the outer boundary, by ascending `s`
    double height = 0;            // m, at the inner boundary
    bool raised = false;          // whether the file gives a height
    double speed = 0;             // km/h, 0 = no limit of its own
    bool speedChanges = false;    // farther on in the section
};

struct OdrLaneSection {
    double s = 0, end = 0;
    std::vector<OdrLane> lanes;  // from left to right, so by descending id
    bool oneSided = false;       // only in the file: on the other side, the lanes of the section before go on

    const OdrLane* lane(int id) const;
};

// What lies before or behind a road.
struct OdrLink {
    std::string type;  // "road", "junction", or empty for nothing
    std::string id;
    std::string contact;  // of a road: "start" or "end"
};

struct OdrObject {
    std::string id, type, subtype, name;
    double s = 0, t = 0, length = 0, width = 0, height = 0;
    double repeated = 0;  // m that its first repetition runs along the road
};

struct OdrSignal {
    std::string id, name, country, type, subtype, orientation;
    double s = 0, t = 0, value = 0;
    std::string unit;
    bool dynamic = false;
};

struct OdrRoad {
    struct Type {
        double s = 0;
        std::string name;
        double speed = 0;  // km/h, 0 = not given
    };

    std::string id, name;
    std::string junction;  // that the road lies in; empty = none
    double length = 0;
    bool leftHand = false;  // traffic keeps left
    bool mph = false;       // its speed limit is written in miles
    OdrLink pred, succ;
    std::vector<Type> types;
    std::vector<OdrGeometry> geometry;
    std::vector<OdrPoly> elevation, superelevation, laneOffset;
    std::vector<OdrLaneSection> sections;
    std::vector<OdrObject> objects;  // these two by ascending id
    std::vector<OdrSignal> signals;

    OdrPose line(double s) const;                          // the reference line
    glm::dvec3 point(double s, double t, double h) const;  // on the banked surface, `h` above it
    const OdrLaneSection* section(double s) const;         // null when the road has none
    // `t` of a lane's outer boundary; of lane 0, where the lanes of both sides meet.
    double border(const OdrLaneSection& section, int lane, double s) const;
    double laneMiddle(const OdrLaneSection& section, int lane, double s) const;
};

struct OdrJunction {
    struct Connection {
        std::string id, incoming, connecting;    // the last two are roads
        std::string contact;                     // where the connecting road is entered: "start" or "end"
        std::vector<std::pair<int, int>> lanes;  // from the incoming road's lane to the connecting road's, in order
    };

    std::string id, name;
    bool onOneRoad = false;                // others join that road on its way, without cutting it in two
    std::vector<Connection> connections;   // by ascending id
    std::vector<std::string> controllers;  // by ascending id
};

struct OdrMap {
    std::string projection;                                       // for PROJ
    double offsetX = 0, offsetY = 0, offsetZ = 0, offsetHdg = 0;  // of the file's coordinates on the projected plane
    std::map<std::string, OdrRoad> roads;
    std::map<std::string, OdrJunction> junctions;
    int roundabouts = 0;  // groups of these junctions
    int tunnels = 0;

    const OdrRoad* road(const std::string& id) const;
};

// On failure `error` says why, without a full stop, and `map` stays as it was.
bool readOpenDrive(const std::string& path, OdrMap& map, std::string& error);
bool parseOpenDrive(std::string_view text, OdrMap& map, std::string& error);

// A place of the file on a map with such an origin.
inline glm::vec3 onMap(const glm::dvec3& p, const glm::dvec2& origin = glm::dvec2(0)) {
    return {p.x - origin.x, p.z, -(p.y - origin.y)};
}
