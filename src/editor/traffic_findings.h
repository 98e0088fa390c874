#pragma once
// What traffic may not or cannot do, worked out when somebody asks after an edit. An issue is what the rules of traffic find; a
// `Diagnostic` is the same as it is shown.

#include <cstdint>
#include <unordered_map>
#include <vector>

#include "topology/traffic_issues.h"
#include "validate/diagnostic.h"

class Editor;

struct TrafficFindings {
    std::vector<TrafficIssue> issueCache;
    std::vector<Diagnostic> issueFindings;  // one per issue
    bool issuesDirty = true;
    float listHeight = 0;  // px, of what the list of them held in the last frame

    // Of single nodes, as they were asked for since the last change: a whole city would make every drag stutter.
    struct AtNode {
        std::vector<TrafficIssue> issues;
        std::vector<Diagnostic> findings;  // one per issue
    };
    std::unordered_map<uint32_t, AtNode> byNode;
};

const std::vector<TrafficIssue>& issues(Editor& editor);
void trafficChanged(Editor& editor);  // what was found is out of date
const TrafficFindings::AtNode& issuesAt(Editor& editor, uint32_t node);
