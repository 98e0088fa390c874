#pragma once
// The editor of a junction's signal program, and the preview that runs it.

#include <imgui.h>
#include <functional>

#include "editor/editor.h"
#include "scenario/signal_controller.h"
#include "scenario/signal_templates.h"

ImU32 stateColour(SignalState state);

// One row per signal group, one box per stage; a click selects the stage (signal_preview.cpp).
void signalTimingBar(Editor& editor, const SignalProgram& program);

// Runs the preview, and shows how far it is.
void signalPreviewRow(Editor& editor, const SignalProgram& program);

struct SignalSettings {
    SignalTemplate signalTemplate{};
    float speed = 1;
};

// A junction's signal program and its preview.
struct SignalPreview {
    int selectedStage = -1;
    bool playing = false;
    SignalController controller;
    bool previewReady = false;         // it runs the program as it is now
    std::vector<float> detectorFlash;  // s that a simulated vehicle still stands on each detector
};

// The editor (signal_program.cpp); a row to begin with where there is no program. Returns whether an edit was made.
bool uiSignalProgram(Editor& editor, uint32_t node, const std::vector<RoadEnd>& ends);
// Draws the program's heads, crossings and detectors into the junction's plan, as the preview has them.
void drawSignalPlan(Editor& editor, ImDrawList* list, uint32_t node, const std::vector<RoadEnd>& ends,
                    const std::function<ImVec2(const glm::vec3&)>& toCanvas, bool interactive);
