#pragma once
// How the map's OpenDRIVE export numbers its roads and lanes. Found out in the background, on a copy: a city takes seconds.

#include <atomic>
#include <cstdint>
#include <future>
#include <string>

#include "formats/opendrive/odr_export.h"
#include "topology/lane_router.h"

class Editor;

class LanePosition {
public:
    ~LanePosition() { stop_ = true; }

    // The car's place in two lines: as the export has it, and as the map does.
    struct Lines {
        std::string exported, map;
    };
    Lines describe(Editor& editor, const LaneFix& fix, float heading);

private:
    void update(Editor& editor);

    OdrStats stats_;
    int revision_ = -1;  // of the map that is or was exported
    std::atomic<bool> stop_ = false;
    std::future<OdrStats> job_;  // declared last, so it goes first: it waits for its task, which uses the rest
};
