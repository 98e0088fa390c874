#pragma once
// An OpenDRIVE file as a stranger reads it.

#include <map>
#include <string>
#include <vector>

struct OdrPoly {
    double s, a, b, c, d;
};

struct OdrLaneRead {
    std::string type;
    std::vector<OdrPoly> widths;
    int pred = 0, succ = 0;
};

struct OdrLinkRead {
    std::string type, contact;  // empty = none
    int id = 0;
};

struct OdrGeometry {
    double s, x, y, hdg, length, curvature;
    bool arc;
    double u[4], v[4];
};

struct OdrPoint {
    double x, y, z, hdg;
};

struct OdrRoadRead {
    int id = 0, junction = -1;
    double length = 0;
    bool lht = false;
    OdrLinkRead pred, succ;
    std::vector<OdrGeometry> geometry;
    std::vector<OdrPoly> elevation, superelevation, offsets;
    std::map<int, OdrLaneRead> lanes;

    OdrPoint line(double s) const;              // the reference line
    OdrPoint centre(int lane, double s) const;  // heading along the road
    double width(int lane, double s) const;
};

struct OdrConnection {
    int junction, incoming, connecting;
    std::string contact;
    std::vector<std::pair<int, int>> lanes;
};

struct OdrFile {
    std::map<int, OdrRoadRead> roads;
    std::vector<OdrConnection> connections;
    int junctions = 0, signals = 0;

    explicit OdrFile(const std::string& path);  // empty when it cannot be read

    // How badly lanes miss one another where the file says that they go on.
    struct Gap {
        double plan = 0, height = 0, angle = 0;  // m, m, degrees
        int road = 0, next = 0;                  // where `plan` is worst
        int turned = 0;                          // where `angle` is worst
    };
    Gap worstGap() const;
};
