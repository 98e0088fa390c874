#include "cli/check_commands.h"

#include <algorithm>
#include <cstdio>
#include <nlohmann/json.hpp>

#include "cli/cli.h"
#include "cli/map_commands.h"
#include "document/map_file.h"
#include "geometry/geo_cache.h"
#include "model/network.h"
#include "validate/validator.h"

using nlohmann::json;

namespace {

constexpr int kMostFixes = 200;
constexpr float kPierSpacing = 24;  // m

const char* word(Severity severity) {
    return severity == Severity::Error ? "error" : severity == Severity::Warning ? "warning" : "note";
}

bool oneClick(const DiagFix& fix) {
    return fix.type != DiagFix::kOpenJunction && fix.type != DiagFix::kOpenTraffic && fix.type != DiagFix::kOpenScenario;
}

json findingJson(const Diagnostic& finding) {
    json fixes = json::array();
    for (const DiagFix& fix : finding.fixes) fixes.push_back({{"label", fix.label}, {"oneClick", oneClick(fix)}});
    json entry = {{"severity", word(finding.severity)},
                  {"code", finding.code},
                  {"message", finding.message},
                  {"at", {finding.pos.x, finding.pos.y, finding.pos.z}},
                  {"id", finding.id},
                  {"fixes", fixes}};
    if (finding.sub >= 0) entry["lane"] = finding.sub;
    return entry;
}

// Makes the first fix that changes the map. A fix that did not cure its finding is not tried again.
bool fixOne(const MapCall& call, const std::string& code, std::vector<DiagFix>& made) {
    for (const Diagnostic& finding : validateNetwork(call.map, call.cache, false, call.simulator).findings) {
        if (code.empty() ? finding.severity == Severity::Note : finding.code != code) continue;
        for (const DiagFix& fix : finding.fixes) {
            if (!oneClick(fix) || std::find(made.begin(), made.end(), fix) != made.end()) continue;
            if (!applyDiagFix(call.map, call.cache, fix, kPierSpacing)) continue;
            std::printf("fixed  %-24s %s\n", finding.code.c_str(), fix.label.c_str());
            made.push_back(fix);
            call.cache.update(call.map);
            return true;
        }
    }
    return false;
}

}  // namespace

int validateCommand(const MapCall& call) {
    const bool deep = has(call.argc, call.argv, 3, "--deep");
    const ValidationReport report = validateNetwork(call.map, call.cache, deep, call.simulator);
    if (has(call.argc, call.argv, 3, "--json")) {
        json findings = json::array();
        for (const Diagnostic& finding : report.findings) findings.push_back(findingJson(finding));
        printJson({{"errors", report.errors}, {"warnings", report.warnings}, {"notes", report.notes}, {"findings", findings}});
    } else {
        for (const Diagnostic& finding : report.findings)
            std::printf("%-7s %-24s %s\n", word(finding.severity), finding.code.c_str(), finding.message.c_str());
        std::printf("%d error(s), %d warning(s), %d note(s)\n", report.errors, report.warnings, report.notes);
    }
    return report.errors > 0;
}

int fixCommand(const MapCall& call) {
    const std::string code = flag(call.argc, call.argv, 4, "--code", "");
    std::vector<DiagFix> made;
    while (made.size() < kMostFixes && fixOne(call, code, made)) continue;

    const char* out = call.argv[3];
    std::string error;
    if (!saveNetwork(call.map, out, &error)) {
        std::fprintf(stderr, "cannot save %s: %s\n", out, error.c_str());
        return 1;
    }
    std::printf("%d fix(es) applied; saved %s\n", int(made.size()), out);
    return 0;
}
