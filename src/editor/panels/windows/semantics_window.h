#pragma once
// A road's paint and surfaces as a perception system names them.

#include <cstdint>
#include <utility>

class Editor;

struct RoadSemantics {
    uint32_t road = 0;  // 0 = closed
    std::pair<uint32_t, int> hoveredMarking{0, -1};
};

void uiRoadSemantics(Editor& editor, uint32_t road);
