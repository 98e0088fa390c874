#include "validate/validator.h"

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <functional>

#include "validate/checks.h"
#include "validate/known_findings.h"
#include "validate/sim_profiles.h"

namespace {

using Clock = std::chrono::steady_clock;

double msSince(Clock::time_point start) { return std::chrono::duration<double, std::milli>(Clock::now() - start).count(); }

// Prints how long each group took, when `KORVANTIS_PROFILE` is set.
class GroupTimer {
public:
    void done(const char* group) {
        if (shown_) std::fprintf(stderr, "    validate %-10s %.1f ms\n", group, msSince(last_));
        last_ = Clock::now();
    }

private:
    bool shown_ = std::getenv("KORVANTIS_PROFILE") != nullptr;
    Clock::time_point last_ = Clock::now();
};

}  // namespace

ValidationReport validateNetwork(const Network& map, const GeoCache& geo, bool deep, const std::string& simulator,
                                 const std::atomic<bool>* stop, KnownFindings* known) {
    const Clock::time_point start = Clock::now();
    const Network::IndexScope index(map);
    ValidationReport report;
    report.deep = deep;
    Findings& findings = report.findings;
    KnownFindings none;
    KnownFindings& kept = known ? *known : none;

    const struct {
        const char* name;
        std::function<void()> check;
    } groups[] = {
        {"traffic", [&] { checkTraffic(map, geo, kept, findings); }},
        {"crossings", [&] { checkCrossings(map, geo, kept, findings); }},
        {"geometry", [&] { checkGeometry(map, geo, kept, findings); }},
        {"objects", [&] { checkObjects(map, geo, findings); }},
        {"joins", [&] { checkJoins(map, geo, kept, findings); }},
        {"scenarios", [&] { checkScenarios(map, findings); }},
    };
    GroupTimer timer;
    for (const auto& [name, check] : groups) {
        if (stop && *stop) return report;
        check();
        timer.done(name);
    }
    if (deep) checkRoundTrip(map, geo, findings);
    if (!simulator.empty() && simulator != "generic") simulatorChecks(map, geo, simulator, findings);

    std::stable_sort(findings.begin(), findings.end(),
                     [](const Diagnostic& a, const Diagnostic& b) { return a.severity < b.severity; });
    for (const Diagnostic& finding : findings)
        ++(finding.severity == Severity::Error     ? report.errors
           : finding.severity == Severity::Warning ? report.warnings
                                                   : report.notes);
    report.ms = msSince(start);
    return report;
}
