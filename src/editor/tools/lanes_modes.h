#pragma once
// The modes of the Lanes tool: what each does with the pointer in one frame. `lanesToolInput` calls them.

#include "editor/editor.h"
#include "editor/tools/lanes_tool.h"

// A place on a lane, snapped to the step that the panel sets.
float snappedStation(const Editor& editor, float s);

// Leaves what the tool was in the middle of; settings and selection stay.
void setLanesMode(Editor& editor, LanesMode mode);

void selectOneLane(Editor& editor, const Sel& lane);

void lanePickInput(Editor& editor, const Hit& lane, bool clicked);
void laneChangeInput(Editor& editor, const Hit& lane, bool clicked);
void rampInput(Editor& editor, const Hit& lane, bool clicked, const PlanPreview& previous);
void laneWidthInput(Editor& editor, const Hit& lane, bool clicked);
void laneLineInput(Editor& editor, const Hit& lane, bool clicked);
void areaInput(Editor& editor, const Ray& ray, bool clicked);
void areaKeys(Editor& editor);  // take the outline back, wherever the pointer is
void roadJoinInput(Editor& editor, const Ray& ray);

// While the button is held.
extern const MouseHold kLaneWidthDrag, kLaneLineStroke;
void dragLaneWidth(Editor& editor, const Ray& ray);
void dragLaneLine(Editor& editor, const Ray& ray);
