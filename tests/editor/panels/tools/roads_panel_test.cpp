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
