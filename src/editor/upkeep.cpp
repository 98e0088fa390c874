#include "editor/upkeep.h"

#include <imgui.h>

#include <unordered_set>
#include <utility>
#include <vector>

#include "editor/editor.h"
#include "editor/tools/structure_tools.h"
#include "model/tunnels_near.h"
#include "topology/keep_joins.h"

namespace {

// The end nodes of the edited roads, also of those that are gone, and all edited nodes.
void noteMoved(const Editor& editor, std::unordered_set<uint32_t>& nodes) {
    nodes.insert(editor.geoCache.dirtyNodes.begin(), editor.geoCache.dirtyNodes.end());
    for (const uint32_t id : editor.geoCache.dirtyRoads) {
        if (const Road* road = editor.network.road(id)) nodes.insert({road->a, road->b});
        if (const RoadGeo* built = editor.geoCache.road(id)) nodes.insert({built->from, built->to});
    }
}

// Returns the roads on which it changed something.
std::vector<uint32_t> keepTunnelsSound(Editor& editor, bool later) {
    StructureWork& work = *editor.work->structure;
    work.allMoved |= editor.geoCache.allDirty;
    noteMoved(editor, work.movedNodes);
    if (later) return {};
    const std::unordered_set<uint32_t> moved = std::exchange(work.movedNodes, {});
    return std::exchange(work.allMoved, false) ? editor.network.normalizeTunnels() : normalizeTunnelsNear(editor.network, moved);
}

void keepSound(Editor& editor, bool tunnelsLater) {
    if (std::exchange(editor.work->structure->restored, false)) return;
    const std::vector<uint32_t> tunnelRoads = keepTunnelsSound(editor, tunnelsLater);
    if (!tunnelRoads.empty()) {
        const Network::IndexScope index(editor.network);
        for (const uint32_t id : tunnelRoads)
            if (const Road* road = editor.network.road(id))
                for (const uint32_t node : {road->a, road->b})
                    for (const uint32_t neighbour : editor.network.roadsAt(node)) editor.touchRoad(neighbour);
    }
    const bool wholeMap = editor.geoCache.allDirty;
    for (const uint32_t id : keepJoins(editor.network, wholeMap ? nullptr : &editor.geoCache.dirtyNodes)) editor.touchRoad(id);
}

}  // namespace

void keepMapSound(Editor& editor) { keepSound(editor, ImGui::IsMouseDown(0)); }

void finishUpkeep(Editor& editor) {
    const StructureWork& work = *editor.work->structure;
    if (editor.geoCache.dirty() || work.allMoved || !work.movedNodes.empty()) keepSound(editor, false);
}

void skipUpkeep(Editor& editor) {
    StructureWork& work = *editor.work->structure;
    work.movedNodes.clear();
    work.allMoved = false;
    work.restored = true;
}
