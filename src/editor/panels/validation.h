#pragma once
// What is wrong with the map, on its own after every pause or when asked.

#include <vector>

#include "validate/diagnostic.h"

class Editor;

struct ValidationWindow {
    bool showValidation = false, liveValidation = true;
};

struct MapFindings {
    std::vector<Diagnostic> findings;
    int errorCount = 0, warningCount = 0, noteCount = 0;
    bool deepValidation = false;
    double validationMs = 0;
    double validationTime = 0;  // s of ImGui's clock
    int validatedRevision = -1;
    bool revalidate = true;
    int hoveredFinding = -1;
};

void runValidation(Editor& editor, bool deep);
void goTo(Editor& editor, const Diagnostic& finding);
