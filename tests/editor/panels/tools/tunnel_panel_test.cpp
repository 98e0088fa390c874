#include <gtest/gtest.h>

#include <algorithm>

#include "editor/tools/tunnel_tool.h"
#include "support/maps.h"
#include "support/panel_frames.h"

// A level road under flat land: its new tunnel lies wholly in the ground, or there is none.
TEST(TunnelPanel, NoNewTunnelShowsInTheGrass) {
    int tunnels = 0;
    for (const float ground : {3.5f, 4.1f, 4.25f, 4.5f, 8.f}) {
        Network map;
        map.addRoad(map.addNode({-100, 0, 0}), map.addNode({100, 0, 0}), lanesProfile({-1, 1}));
        raiseGround(map.terrain, ground);
        PanelFrames panel(std::move(map), &uiTunnelPanel);
        panel.press({"Tunnel roads where they run under ground"});
        if (panel.editor.network.tunnels.empty()) continue;
        ++tunnels;
        for (const SurfVtx& corner : panel.editor.geoCache.roads.begin()->second.mesh.surfVerts) ASSERT_LT(corner.pos.y, ground);
    }
    EXPECT_EQ(2, tunnels);
}
