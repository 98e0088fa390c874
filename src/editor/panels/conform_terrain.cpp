#include "editor/panels/conform_terrain.h"

#include <algorithm>

#include "editor/editor.h"
#include "editor/tools/structure_tools.h"
#include "editor/tools/terrain_tool.h"
#include "editor/touch.h"

namespace {

void extend(TerrainRegion& region, const TerrainRegion& more) {
    if (!region.changed) region = more;
    if (!more.changed) return;
    region = {true, std::min(region.minX, more.minX), std::min(region.minZ, more.minZ), std::max(region.maxX, more.maxX),
              std::max(region.maxZ, more.maxZ)};
}

}  // namespace

void conformTerrain(Editor& editor, const std::vector<uint32_t>& roads) {
    constexpr float kVerge = 0.5f;  // m of ground beside the lanes that goes along
    editor.pushUndo();
    TerrainRegion changed;
    for (const uint32_t id : roads) {
        const Road* road = editor.network.road(id);
        if (!road) continue;
        // The hills over tunnels stay.
        for (const Curve& piece : openParts(editor, id))
            extend(changed, sculptRoad(editor.network.terrain, piece, road->profile.width() / 2 + kVerge,
                                       editor.terrainTool->edgeFalloff, RoadTerrainOp::Conform, 0));
    }
    applyTerrain(editor, changed);
}
