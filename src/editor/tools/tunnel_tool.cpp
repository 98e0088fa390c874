#include "editor/tools/tunnel_tool.h"

#include <imgui.h>

#include <algorithm>

#include "editor/editor.h"
#include "editor/picking.h"
#include "editor/selection.h"
#include "editor/tools/structure_picking.h"
#include "editor/tools/structure_tools.h"

namespace {

void endTunnel(Editor& editor, const Hit& road) {
    const StructureWork& start = *editor.work->structure;
    if (road.id != start.pendingRoad) return editor.toast("End the tunnel on the same road", 2);
    const auto [from, to] = std::minmax({road.s, start.pendingS});
    if (to - from < kShortestTunnel) return editor.toast("A tunnel is at least 4 m long", 2);
    const uint32_t tunnel = editor.network.nextId;
    edit(editor, [&, from = from, to = to](Network& map) {
        map.tunnels.push_back({map.nextId++, road.id, from, to, editor.structureTools->newTunnelDiameter, false});
        map.normalizeTunnels();  // the frame's own upkeep waits for the button
    });
    selectOnly(editor, {SelKind::Tunnel, tunnel, -1});
    cancelSpan(editor);
}

}  // namespace

void tunnelToolInput(Editor& editor) {
    if (spanCancelled(editor) || editor.mouseOverUi) return;
    const bool pending = editor.work->structure->pending;
    const Hit tunnel = pickTunnel(editor, editor.mouseRay()), road = pickRoadAt(editor, editor.mousePos, 0);
    const bool onTunnel = tunnel.kind != SelKind::None && tunnel.dist <= road.dist + 1 && !pending;
    editor.hover = onTunnel ? tunnel : road;
    if (!ImGui::IsMouseClicked(0)) return;
    if (editor.hover.kind != SelKind::Road)
        selectOnly(editor, editor.hover.sel());
    else if (pending)
        endTunnel(editor, road);
    else
        startSpan(editor, road, "Now click where the tunnel ends (Esc cancels)");
}

const char* tunnelHint(const Editor& editor) {
    return editor.work->structure->pending ? "TUNNELS  click where it ends | Esc: cancel"
                                           : "TUNNELS  click the start on a road, then the end | select one to drag its ends";
}
