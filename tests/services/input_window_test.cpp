// Input as a window with a clock of its own reports it.

#include <gtest/gtest.h>

#include "services/input.h"
#include "support/gl_window.h"
#include "support/imgui_frames.h"

class InputWindowTests : public testing::Test {
protected:
    GlWindow window{64, 64};
};

// Software OpenGL and remote desktops show five pictures a second.
TEST_F(InputWindowTests, TwoQuickClicksAreADoubleClickHoweverSlowThePictures) {
    ImGuiFrames frames;
    int doubleClicks = 0;
    const auto slowFrames = [&] {
        do {
            ImGui::GetIO().DeltaTime = 0.2f;
            input::feed();
            ImGui::NewFrame();
            doubleClicks += ImGui::IsMouseDoubleClicked(0);
            ImGui::EndFrame();
        } while (input::waiting());
    };
    input::moveMouse(10, 10);
    for (int click = 0; click < 2; ++click) {
        input::button(0, true);
        input::button(0, false);
    }
    slowFrames();
    EXPECT_EQ(1, doubleClicks);
}
