// What a simulator would find wrong with the map's OpenDRIVE export.

#include <algorithm>
#include <glm/geometric.hpp>

#include "formats/opendrive/odr_read_back.h"
#include "formats/opendrive/odr_vocabulary.h"
#include "validate/checks.h"

namespace {

constexpr double kLooseFit = 0.05, kGap = 0.02, kNegative = -0.01;  // m
constexpr int kMostGaps = 20;

void onRoad(Findings& findings, const char* code, std::string message, const OdrRoad& road, const glm::dvec3& at) {
    const uint32_t id = mapRoadOf(road.name);
    report(findings, Severity::Error, code, std::move(message), id ? Diagnostic::Target::Road : Diagnostic::Target::None, id,
           onMap(at));
}

// A place where two roads meet, as one of them has it.
struct OdrEnd {
    const OdrRoad& road;
    double s;

    const OdrLaneSection* section() const { return road.section(s); }
    glm::dvec3 middleOf(int lane) const { return road.point(s, road.laneMiddle(*section(), lane, s), 0); }
};

// How far apart linked lanes are. Reference lines need not meet: those inside junctions follow their lanes.
double gapBetween(const OdrEnd& here, const OdrEnd& there, bool atEnd) {
    double widest = -1;
    if (here.section() && there.section())
        for (const OdrLane& lane : here.section()->lanes)
            if (const int next = atEnd ? lane.succ : lane.pred; next && there.section()->lane(next))
                widest = std::max(widest, glm::distance(here.middleOf(lane.id), there.middleOf(next)));
    return widest >= 0 ? widest : glm::distance(here.road.point(here.s, 0, 0), there.road.point(there.s, 0, 0));
}

void checkGaps(const OdrMap& map, const OdrRoad& road, int& gaps, Findings& findings) {
    for (const bool atEnd : {false, true}) {
        const OdrLink& link = atEnd ? road.succ : road.pred;
        const OdrRoad* next = link.type == "road" ? map.road(link.id) : nullptr;
        if (!next) continue;
        const OdrEnd here{road, atEnd ? road.length : 0}, there{*next, link.contact == "end" ? next->length : 0};
        const double gap = gapBetween(here, there, atEnd);
        if (gap <= kGap || ++gaps > kMostGaps) continue;
        onRoad(findings, "odr-gap",
               formatted("OpenDRIVE: road %s and road %s are linked but %.0f cm apart where they meet.", road.id.c_str(),
                         next->id.c_str(), gap * 100),
               road, road.point(here.s, 0, 0));
    }
}

void checkWidths(const OdrRoad& road, Findings& findings) {
    constexpr double kPieces = 20, kLeastStep = 1;  // m
    for (const OdrLaneSection& section : road.sections) {
        const double step = std::max((section.end - section.s) / kPieces, kLeastStep);
        // By ascending id.
        for (auto lane = section.lanes.rbegin(); lane != section.lanes.rend(); ++lane) {
            if (lane->id == 0) continue;
            for (int i = 0; section.s + i * step <= section.end; ++i) {
                const double s = section.s + i * step;
                if (valueAt(lane->widths, s) >= kNegative) continue;
                onRoad(findings, "odr-negative-width",
                       formatted("OpenDRIVE: lane %d of road %s has a negative width.", lane->id, road.id.c_str()), road,
                       road.point(s, 0, 0));
                break;
            }
        }
    }
}

void checkConnection(const OdrMap& map, const OdrJunction& junction, const OdrJunction::Connection& connection,
                     Findings& findings) {
    const OdrRoad *incoming = map.road(connection.incoming), *connecting = map.road(connection.connecting);
    const std::string name = "OpenDRIVE: junction " + junction.id;
    if (!incoming || !connecting) {
        report(findings, Severity::Error, "odr-bad-connection", name + " has a connection to a road that does not exist.");
        return;
    }
    const OdrLaneSection* from = incoming->section(connecting->pred.contact == "end" ? incoming->length : 0);
    const OdrLaneSection* to = connecting->section(0);
    for (const auto& [fromLane, toLane] : connection.lanes)
        if (!from || !to || !from->lane(fromLane) || !to->lane(toLane))
            report(findings, Severity::Error, "odr-bad-lane-link",
                   name + " links lane " + std::to_string(fromLane) + " to a lane that does not exist.", Diagnostic::Target::None,
                   0, onMap(connecting->point(0, 0, 0)));
}

}  // namespace

void checkExport(const OdrMap& map, Findings& findings) {
    int gaps = 0;
    for (const auto& [id, road] : map.roads) {
        checkGaps(map, road, gaps, findings);
        checkWidths(road, findings);
    }
    for (const auto& [id, junction] : map.junctions)
        for (const OdrJunction::Connection& connection : junction.connections)
            checkConnection(map, junction, connection, findings);
}

void checkRoundTrip(const Network& map, const GeoCache& geo, Findings& findings) {
    const OdrReadBack back = readBackOpenDrive(map, geo);
    if (!back.written) {
        report(findings, Severity::Error, "odr-export", "OpenDRIVE export failed: " + back.error);
        return;
    }
    if (back.stats.maxDeviation > kLooseFit)
        report(findings, Severity::Warning, "odr-fit",
               formatted("OpenDRIVE: a reference line is up to %.0f cm off its road (curves fitted as lines / arcs / spirals).",
                         back.stats.maxDeviation * 100));
    if (back.read)
        checkExport(back.map, findings);
    else
        report(findings, Severity::Error, "odr-read", "OpenDRIVE: the exported file cannot be read: " + back.error);
}
