#include "editor/junction_control.h"

#include "editor/editor.h"
#include "editor/panels/conform_terrain.h"

bool controlJunctions(Editor& editor, const std::vector<uint32_t>& nodes, JunctionControl control) {
    const bool changed = edit(editor, [&](Network& map) {
        const Network::IndexScope index(map);
        for (const uint32_t id : nodes)
            if (Node* node = map.node(id)) node->control = control;
    });
    if (changed && control == JunctionControl::Roundabout) shapeGroundAround(editor, nodes);
    return changed;
}
