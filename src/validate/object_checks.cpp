// What stands along roads must lie on them.

#include <algorithm>

#include "validate/checks.h"

namespace {

constexpr float kPastEnd = 1;  // m that a tunnel or barrier may stick out

void outOfRange(Findings& findings, const char* code, const std::string& name, Diagnostic::Target target, uint32_t id,
                uint32_t road, const Curve& curve, DiagFix::Type trim) {
    Diagnostic& finding =
        report(findings, Severity::Warning, code, name + " runs past the end of road " + std::to_string(road) + ".", target, id,
               curve.at(curve.length).pos);
    finding.fixes.push_back({.type = trim, .label = "Trim it to the road", .id = id});
}

}  // namespace

void checkObjects(const Network& map, const GeoCache& geo, Findings& findings) {
    for (const Tunnel& tunnel : map.tunnels) {
        const std::string name = "Tunnel " + std::to_string(tunnel.id);
        const RoadGeo* road = geo.road(tunnel.road);
        if (!road) {
            Diagnostic& finding = report(findings, Severity::Warning, "orphan-tunnel",
                                         name + " is on a road that no longer exists.", Diagnostic::Target::Tunnel, tunnel.id);
            finding.fixes.push_back({.type = DiagFix::kDeleteTunnel, .label = "Delete the tunnel", .id = tunnel.id});
        } else if (std::max(tunnel.s0, tunnel.s1) > road->curve.length + kPastEnd || std::min(tunnel.s0, tunnel.s1) < -kPastEnd) {
            outOfRange(findings, "tunnel-range", name, Diagnostic::Target::Tunnel, tunnel.id, tunnel.road, road->curve,
                       DiagFix::kTrimTunnel);
        }
    }
    for (const Barrier& barrier : map.barriers) {
        const RoadGeo* road = geo.road(barrier.road);
        if (road && std::max(barrier.s0, barrier.s1) > road->curve.length + kPastEnd)
            outOfRange(findings, "barrier-range", "Barrier " + std::to_string(barrier.id), Diagnostic::Target::Barrier,
                       barrier.id, barrier.road, road->curve, DiagFix::kTrimBarrier);
    }
}
