// What is wrong with the map's traffic, found once after every change and shared by all views.

#include "editor/traffic_findings.h"
#include "editor/editor.h"
#include "validate/checks.h"

const std::vector<TrafficIssue>& issues(Editor& editor) {
    if (!editor.work->trafficFindings->issuesDirty) return editor.work->trafficFindings->issueCache;
    const Network::IndexScope index(editor.network);
    editor.work->trafficFindings->issueCache = trafficIssues(editor.network, editor.geoCache, 0);
    editor.work->trafficFindings->issueFindings.clear();
    for (const TrafficIssue& issue : editor.work->trafficFindings->issueCache) {
        const Node* node = editor.network.node(issue.node);
        editor.work->trafficFindings->issueFindings.push_back(
            node ? trafficDiagnostic(editor.network, editor.geoCache, *node, issue) : Diagnostic());
    }
    editor.work->trafficFindings->issuesDirty = false;
    return editor.work->trafficFindings->issueCache;
}
