#pragma once
// A minute's tour for newcomers.

class Editor;

struct Tour {
    bool active = false;
    int step = 0, roads = 0;
    float validateButtonSpan[2] = {}, paletteButtonSpan[2] = {};  // left and right, px
    float roadsButtonSpan[2] = {};                                // top and bottom
};

void startTour(Editor& editor);
