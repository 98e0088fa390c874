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

inline void offerScenario(Diagnostic& finding, size_t scenario) {
    finding.fixes.push_back({.type = DiagFix::kOpenScenario, .label = "Open it in the Scenarios tool", .value = float(scenario)});
}

inline constexpr float kSteepest = 0.12f;  // a steeper road is reported, and no fix makes one

void checkTraffic(const Network& map, const GeoCache& geo, KnownFindings& known, Findings& findings);    // traffic_checks.cpp
void checkCrossings(const Network& map, const GeoCache& geo, KnownFindings& known, Findings& findings);  // crossing_checks.cpp
void checkGeometry(const Network& map, const GeoCache& geo, KnownFindings& known, Findings& findings);   // geometry_checks.cpp
void checkObjects(const Network& map, const GeoCache& geo, Findings& findings);                          // object_checks.cpp
void checkJoins(const Network& map, const GeoCache& geo, KnownFindings& known, Findings& findings);      // join_checks.cpp
void checkScenarios(const Network& map, Findings& findings);                                             // scenario_checks.cpp
// Writes the map as OpenDRIVE and reads it back, which takes its time; `checkExport` looks at what was read.
void checkRoundTrip(const Network& map, const GeoCache& geo, Findings& findings);  // round_trip_checks.cpp
void checkExport(const OdrMap& exported, Findings& findings);                      // round_trip_checks.cpp

// A traffic issue as a finding, with the reason why a lane leads nowhere and what to do about it.
Diagnostic trafficDiagnostic(const Network& map, const GeoCache& geo, const Node& node, const TrafficIssue& issue);
