#include "editor/panels/conform_terrain.h"

#include "editor/editor.h"

void conformTerrain(Editor& editor, const std::vector<uint32_t>& roads) {
    constexpr float kVerge = 0.5f;  // m of ground beside the lanes that goes along
    editor.pushUndo();
    for (const uint32_t id : roads) {
        const Road* road = editor.network.road(id);
        const RoadGeo* geo = editor.geoCache.road(id);
        if (!road || !geo) continue;
        editor.applyTerrain(sculptRoad(editor.network.terrain, geo->curve, road->profile.width() / 2 + kVerge, editor.edgeFalloff,
                                       RoadTerrainOp::Conform, 0));
    }
}
