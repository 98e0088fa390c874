#pragma once
// The groups of checks that a validation runs, and how they report.

#include <string>
#include <utility>
#include <vector>

#include "geometry/geo_cache.h"
#include "model/network.h"
#include "model/text.h"
#include "topology/traffic_issues.h"
#include "validate/diagnostic.h"

class KnownFindings;
struct OdrMap;

using Findings = std::vector<Diagnostic>;

// The reference is good until the next finding.
inline Diagnostic& report(Findings& findings, Severity severity, const char* code, std::string message,
                          Diagnostic::Target target = Diagnostic::Target::None, uint32_t id = 0,
                          const glm::vec3& pos = glm::vec3(0), int sub = -1, float param = -1) {
    findings.push_back({severity, code, std::move(message), target, id, sub, param, pos, {}});
    return findings.back();
}

// Whether the junctions at a short road's ends can become one with no other street lost: none that joins the two as well or runs
// beside one that does, and no halves of a divided street pulled onto one another.
bool endsCanJoin(const Network& map, const GeoCache& geo, const Road& road);

// Whether they share a point of the map. Where two such roads also cross, no finding says so.
inline bool meet(const Road& a, const Road& b) { return a.a == b.a || a.a == b.b || a.b == b.a || a.b == b.b; }

inline constexpr float kSameLevel = 1.5f;  // m; crossing roads nearer than this are meant to meet

// The control points of the road `id` once it passes over `other` near a place with room for lorries. None where its ends are too
// near for slopes that can be driven.
std::vector<glm::vec3> raisedOver(const Network& map, const GeoCache& geo, uint32_t id, uint32_t other, const glm::vec3& place);

// Whether a road on another course comes no nearer to those that it passes over or under, or leaves them room enough.
bool keepsRoom(const GeoCache& geo, uint32_t road, const Curve& course);

void checkTraffic(const Network& map, const GeoCache& geo, KnownFindings& known, Findings& findings);    // traffic_checks.cpp
void checkCrossings(const Network& map, const GeoCache& geo, KnownFindings& known, Findings& findings);  // crossing_checks.cpp
void checkGeometry(const Network& map, const GeoCache& geo, KnownFindings& known, Findings& findings);   // geometry_checks.cpp
void checkObjects(const Network& map, const GeoCache& geo, Findings& findings);                          // object_checks.cpp
void checkJoins(const Network& map, const GeoCache& geo, KnownFindings& known, Findings& findings);      // object_checks.cpp
void checkScenarios(const Network& map, Findings& findings);                                             // scenario_checks.cpp
// Writes the map as OpenDRIVE and reads it back, which takes its time; `checkExport` looks at what was read.
void checkRoundTrip(const Network& map, const GeoCache& geo, Findings& findings);  // round_trip_checks.cpp
void checkExport(const OdrMap& exported, Findings& findings);                      // round_trip_checks.cpp

// A traffic issue as a finding, with the reason why a lane leads nowhere and what to do about it.
Diagnostic trafficDiagnostic(const Network& map, const GeoCache& geo, const Node& node, const TrafficIssue& issue);
