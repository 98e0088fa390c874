#pragma once
// Plays a run of the autopilot again: in real time, or its highlights, fast where nothing happens and slowly at each finding.

#include <memory>

#include "drive/autopilot_run.h"

struct Replay {
    std::shared_ptr<const AutopilotRun> run;  // with frames
    float time = 0;                           // s of the run
    bool paused = false;
    bool realTime = false;
    float speed = 1;  // of the last `advance`

    // Goes on by seconds of the viewer's time and returns what is seen then.
    const AutopilotFrame& advance(float seconds);
    // To just before the next (+1) or the previous finding (-1), else to the end or the start.
    void jump(int direction);
    const ApFinding* finding() const;  // shown now; null = none
    float length() const { return run->frames.back().time; }
};
