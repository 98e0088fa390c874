#include <gtest/gtest.h>

#include <algorithm>

#include "editor/panels/inspectors/inspectors.h"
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

// From 0, which stands for it in the map, the tunnel would vanish under the pointer.
TEST(TunnelPanel, AnAutomaticDiameterIsDraggedFromWhatItIs) {
    const struct {
        std::initializer_list<float> pulls;  // px
        float least, most;                   // m
    } cases[] = {{{20, 40}, 14.5f, 16.5f}, {{-20, -40}, 11.5f, 13.5f}, {{-300, -600}, 0, 0}, {{-300, -600, -580}, 0.5f, 2}};
    for (const auto& c : cases) {
        PanelFrames panel(tunnelMap(), [](Editor& editor) { uiTunnelInspector(editor, editor.network.tunnels[0]); });
        Tunnel& tunnel = panel.editor.network.tunnels[0];
        tunnel.diameter = 0;
        ASSERT_EQ(14, panel.editor.network.tunnelDiameter(tunnel));
        panel.pull({"##Diameter"}, c.pulls);
        EXPECT_GE(tunnel.diameter, c.least) << *c.pulls.begin();
        EXPECT_LE(tunnel.diameter, c.most) << *c.pulls.begin();
    }
}
