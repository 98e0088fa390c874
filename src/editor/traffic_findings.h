#pragma once
// What traffic may not or cannot do, worked out when somebody asks after an edit.

#include <vector>

#include "topology/traffic_issues.h"
#include "validate/diagnostic.h"

class Editor;

struct TrafficFindings {
    std::vector<TrafficIssue> issueCache;
    std::vector<Diagnostic> issueFindings;  // one per issue
    bool issuesDirty = true;
};

const std::vector<TrafficIssue>& issues(Editor& editor);
