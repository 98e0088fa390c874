#pragma once

class Editor;

// Clicks of the Traffic tool pick junctions and roads for its inspector.
void trafficToolInput(Editor& editor);
