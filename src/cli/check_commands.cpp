#include "cli/check_commands.h"

#include <algorithm>
#include <cstdio>
#include <glm/geometric.hpp>
#include <nlohmann/json.hpp>
#include <unordered_set>
#include <utility>

#include "cli/cli.h"
#include "cli/map_commands.h"
#include "document/map_file.h"
#include "geometry/geo_cache.h"
#include "model/network.h"
#include "validate/known_findings.h"
#include "validate/validator.h"

using nlohmann::json;

namespace {

constexpr int kMostFixes = 200;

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

// Which way a street runs and where roads meet is for the user to say: such a fix is made only when asked for by its code.
bool decides(const DiagFix& fix) { return fix.type == DiagFix::kTurnRound || fix.type == DiagFix::kJoinCrossing; }

bool samePlace(const Diagnostic& a, const Diagnostic& b) {
    constexpr float kNear = 10;  // m; the next fault of its kind on the same road is another one
    return a.code == b.code && a.target == b.target && a.id == b.id && a.sub == b.sub && glm::distance(a.pos, b.pos) < kNear;
}

// What an edit marked to be rebuilt.
struct Marks {
    explicit Marks(const GeoCache& cache)
        : all(cache.allDirty), terrain(cache.terrainDirty), roads(cache.dirtyRoads), nodes(cache.dirtyNodes) {}
    void putBack(GeoCache& cache) const {
        cache.allDirty = all;
        cache.terrainDirty = terrain;
        cache.decalsDirty = true;
        cache.dirtyRoads = roads;
        cache.dirtyNodes = nodes;
    }

    bool all, terrain;
    std::unordered_set<uint32_t> roads, nodes;
};

class Mender {
public:
    Mender(const MapCall& call, std::string code) : call_(call), code_(std::move(code)), report_(validated()) {}

    // Makes the first fix that mends its finding and adds no error. One that did not is taken back, and not tried again.
    bool fixOne() {
        for (const Diagnostic& finding : report_.findings) {
            if (code_.empty() ? finding.severity == Severity::Note : finding.code != code_) continue;
            for (const DiagFix& fix : finding.fixes) {
                if (!oneClick(fix) || (code_.empty() && decides(fix))) continue;
                if (std::find(tried_.begin(), tried_.end(), fix) != tried_.end()) continue;
                if (!mends(finding, fix)) continue;
                std::printf("fixed  %-24s %s\n", finding.code.c_str(), fix.label.c_str());
                report_ = std::move(next_);
                return true;
            }
        }
        return false;
    }

private:
    ValidationReport validated() { return validateNetwork(call_.map, call_.cache, false, call_.simulator, nullptr, &known_); }

    bool mends(const Diagnostic& finding, const DiagFix& fix) {
        const Network before = call_.map;
        if (!applyDiagFix(call_.map, call_.cache, fix, kUsualPierSpacing)) return false;
        tried_.push_back(fix);
        const Marks marks(call_.cache);
        call_.cache.update(call_.map);
        next_ = validated();
        const bool stays = std::any_of(next_.findings.begin(), next_.findings.end(),
                                       [&](const Diagnostic& other) { return samePlace(other, finding); });
        if (!stays && next_.errors <= report_.errors) return true;
        call_.map = before;
        marks.putBack(call_.cache);
        call_.cache.update(call_.map);
        return false;
    }

    const MapCall& call_;
    const std::string code_;
    KnownFindings known_;
    ValidationReport report_, next_;
    std::vector<DiagFix> tried_;
};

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
    const std::string out = call.argv[3];
    if (out.starts_with("--")) {
        std::fprintf(stderr, "--fix needs a file to save to before %s\n", out.c_str());
        return 2;
    }
    Mender mender(call, flag(call.argc, call.argv, 4, "--code", ""));
    int made = 0;
    while (made < kMostFixes && mender.fixOne()) ++made;

    std::string error;
    if (!saveNetwork(call.map, out, &error)) {
        std::fprintf(stderr, "cannot save %s: %s\n", out.c_str(), error.c_str());
        return 1;
    }
    std::printf("%d fix(es) applied; saved %s\n", made, out.c_str());
    return 0;
}
