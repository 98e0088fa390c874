#include "editor/panels/conform_terrain.h"

#include "editor/editor.h"
#include "editor/tools/terrain_tool.h"
#include "editor/tools/tunnel_tool.h"
#include "editor/touch.h"
#include "model/road_bed.h"
#include "model/terrain_sculpt.h"

namespace {

// Whether the ground lies over the road where no tunnel is.
bool buried(const Editor& editor, uint32_t id) {
    constexpr float kDeep = 0.5f;  // m
    for (const Curve& piece : openParts(editor, id))
        for (const CurveSample& sample : piece.samples)
            if (editor.network.terrain.heightAt(sample.pos.x, sample.pos.z) > sample.pos.y + kDeep) return true;
    return false;
}

}  // namespace

void conformTerrain(Editor& editor, const std::vector<uint32_t>& roads) {
    constexpr int kMostLevels = 4;
    constexpr float kVerge = 0.5f;  // m of ground beside the lanes that goes along
    edit(editor, [&](Network& map) {
        std::vector<uint32_t> left = roads;
        // Where roads lie over one another the ground follows the lowest: what a higher one buried is shaped again.
        for (int level = 0; level < kMostLevels && !left.empty(); ++level) {
            for (const uint32_t id : left) {
                const Road* road = map.road(id);
                if (!road) continue;
                // The hills over tunnels stay.
                for (const Curve& piece : openParts(editor, id))
                    sculptRoad(map.terrain, piece, road->profile, kVerge, editor.terrainTool->edgeFalloff, RoadTerrainOp::Conform,
                               0);
            }
            std::erase_if(left, [&](uint32_t id) { return !buried(editor, id); });
        }
    });
}

void shapeGroundUnder(Editor& editor, const std::vector<uint32_t>& drawn) {
    // What was drawn as one road may be two by now: the picture still shows it whole.
    const RoadGeo* shown = drawn.empty() ? nullptr : editor.geoCache.road(drawn.front());
    if (!shown) return;
    const float falloff = editor.terrainTool->edgeFalloff, reach = editor.network.road(drawn.front())->profile.width() + falloff;
    std::vector<uint32_t> near;
    for (const auto& [other, geo] : editor.geoCache.roads)
        if (geo.boundsMax.x + reach > shown->boundsMin.x && geo.boundsMin.x - reach < shown->boundsMax.x &&
            geo.boundsMax.z + reach > shown->boundsMin.z && geo.boundsMin.z - reach < shown->boundsMax.z)
            near.push_back(other);
    float buried = 0;  // m
    for (const uint32_t id : drawn) {
        const RoadBed bed = layRoadBed(editor.network, *editor.network.road(id), near, falloff);
        for (const TerrainRegion& region : bed.changed) applyTerrain(editor, region);
        buried = std::max(buried, bed.buried);  // each looks at the other one, too
    }
    if (buried > 0)
        editor.toast("The road runs under the ground for " + std::to_string(int(buried)) +
                         " m: cover it with the Tunnels tool, or dig it free with the Terrain tool",
                     8);
}
