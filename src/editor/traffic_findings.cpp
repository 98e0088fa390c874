// What is wrong with the map's traffic, found once after every change and shared by all views.

#include "editor/traffic_findings.h"
#include "editor/editor.h"
#include "validate/checks.h"

const std::vector<TrafficIssue>& issues(Editor& editor) {
    TrafficFindings& known = *editor.work->trafficFindings;
    if (!known.issuesDirty) return known.issueCache;
    const Network::IndexScope index(editor.network);
    known.issueCache = trafficIssues(editor.network, editor.geoCache, 0);
    known.issueFindings.clear();
    for (const TrafficIssue& issue : known.issueCache) {
        const Node* node = editor.network.node(issue.node);
        known.issueFindings.push_back(node ? trafficDiagnostic(editor.network, editor.geoCache, *node, issue) : Diagnostic());
    }
    known.issuesDirty = false;
    return known.issueCache;
}

void trafficChanged(Editor& editor) {
    editor.work->trafficFindings->issuesDirty = true;
    editor.work->trafficFindings->byNode.clear();
}

const TrafficFindings::AtNode& issuesAt(Editor& editor, uint32_t id) {
    TrafficFindings& known = *editor.work->trafficFindings;
    const auto [entry, isNew] = known.byNode.try_emplace(id);
    const Node* node = editor.network.node(id);
    if (!isNew || !node) return entry->second;
    entry->second.issues = trafficIssues(editor.network, editor.geoCache, id);
    for (const TrafficIssue& issue : entry->second.issues)
        entry->second.findings.push_back(trafficDiagnostic(editor.network, editor.geoCache, *node, issue));
    return entry->second;
}
