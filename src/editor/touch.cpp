#include "editor/touch.h"

void touchRoadsAt(Editor& editor, uint32_t node) {
    for (const uint32_t road : editor.network.roadsAt(node)) editor.touchRoad(road);
}
