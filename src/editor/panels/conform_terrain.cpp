#include "editor/panels/conform_terrain.h"

#include "editor/editor.h"
#include "editor/tools/structure_tools.h"
#include "editor/tools/terrain_tool.h"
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
