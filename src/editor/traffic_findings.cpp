// What is wrong with the map's traffic, found once after every change and shared by all views.

#include "editor/editor.h"
#include "validate/checks.h"

const std::vector<TrafficIssue>& Editor::issues() {
    if (!issuesDirty) return issueCache;
    const Network::IndexScope index(network);
    issueCache = trafficIssues(network, geoCache, 0);
    issueFindings.clear();
    for (const TrafficIssue& issue : issueCache) {
        const Node* node = network.node(issue.node);
        issueFindings.push_back(node ? trafficDiagnostic(network, geoCache, *node, issue) : Diagnostic());
    }
    issuesDirty = false;
    return issueCache;
}
