#include <gtest/gtest.h>

#include "editor/tools/road_tool.h"
#include "support/panel_frames.h"
#include "support/stage.h"

TEST(RoadsPanel, APresetIsChosenByItsPictureToo) {
    PanelFrames panel(longRoad(), &uiRoadsPanel);
    const int preset = 5;
    const std::string name = builtinProfiles()[preset].name;
    panel.pointAt({preset, (name + "##preset").c_str()});
    input::moveMouse(300, ImGui::GetIO().MousePos.y);
    panel.frame();
    panel.click();
    EXPECT_EQ(name, panel.editor.roadTool->drawProfile.name);
}

// Nothing brings a preset back, and the next one has moved under the pointer.
TEST(RoadsPanel, ADoubleClickRemovesOnePreset) {
    Network map = longRoad();
    map.library.assign(3, builtinProfiles()[0]);
    PanelFrames panel(std::move(map), &uiRoadsPanel);
    panel.pointAt({1000, "x"});
    for (const size_t left : {2, 2, 1}) {
        panel.click();
        panel.frame();
        EXPECT_EQ(left, panel.editor.network.library.size());
    }
}
