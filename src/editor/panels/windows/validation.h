#pragma once
// What is wrong with the map, on its own after every pause or when asked.

#include <atomic>
#include <future>
#include <string>
#include <vector>

#include "editor/panels/windows/place_list.h"
#include "validate/diagnostic.h"
#include "validate/validator.h"

class Editor;

struct ValidationWindow {
    ~ValidationWindow() { stop = true; }

    bool open = false, live = true;
    PlaceList list;

    bool deepWanted = false;  // from the next check

    // A check in the background, on a copy of the map.
    std::atomic<bool> stop = false;
    int checkedRevision = -1;
    std::future<ValidationReport> check;  // goes first, and waits for its task
};

struct MapFindings {
    std::vector<Diagnostic> list;
    int errorCount = 0, warningCount = 0, noteCount = 0;
    bool deep = false;
    double validationMs = 0;
    double validationTime = 0;  // s of ImGui's clock
    int validatedRevision = -1;
    bool revalidate = true;
    int hovered = -1;

    // px of each finding's row when it was last laid out at this width: most rows of a city's list are out of sight.
    std::vector<float> rowHeights;
    float rowWidth = 0;
};

std::string simulatorOf(const Editor& editor);  // the one that the map is checked and exported for

void validateSoon(Editor& editor);                   // in the background, where the map is large
void checkAgain(Editor& editor, bool deep = false);  // the same when the user asks for it
void runValidation(Editor& editor, bool deep);       // at once
void goTo(Editor& editor, const Diagnostic& finding);

// Whether the map is to be checked again by itself: it changed, nobody is in the middle of a drag or a road, and since the
// last check at least `quiet` seconds passed.
bool validationDue(const Editor& editor, double quiet);
