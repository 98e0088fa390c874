#include "app/script_runner.h"

#include <gtest/gtest.h>

#include <fstream>

#include "support/imgui_frames.h"

namespace {

std::string scriptFile(const std::string& text) {
    const std::string path = testing::TempDir() + "script.txt";
    std::ofstream(path) << text;
    return path;
}

}  // namespace

TEST(ScriptRunner, ClicksTypesAndTakesPicturesInOrder) {
    ScriptRunner script;
    script.load(scriptFile(
        "# a comment\n\nmouse click 30 40 right\nshot first.png\nkey shift+F5\nwait 3 frames\nshot second.png\nquit\n"));
    ImGuiFrames frames;
    std::string story;
    int frame = 0, firstShot = 0;
    for (; frame < 50 && !script.quit(); ++frame) {
        script.step();
        frames.frame([&] {
            if (ImGui::IsMouseClicked(1) && ImGui::GetIO().MousePos.x == 30) story += "click ";
            if (ImGui::IsKeyPressed(GLFW_KEY_F5, false) && ImGui::GetIO().KeyShift) story += "key ";
        });
        const std::string shot = script.takeShot();
        if (shot == "first.png") firstShot = frame;
        if (!shot.empty()) story += shot + " ";
        if (shot == "second.png") {
            EXPECT_GE(frame, firstShot + 3);
        }
    }
    EXPECT_EQ("click first.png key second.png ", story);
    EXPECT_TRUE(script.quit());
    EXPECT_FALSE(script.failed());
}

// Nobody watches a scripted run: what it cannot do must end it as a failure.
TEST(ScriptRunner, FailsOnWhatMakesNoSense) {
    for (const char* line : {"jump", "mouse here", "mouse click 1", "key", "key ctrl+nokey", "wait", "shot"}) {
        ScriptRunner script;
        script.load(scriptFile(line));
        script.step();
        EXPECT_TRUE(script.quit() && script.failed()) << line;
    }
    ScriptRunner script;
    script.load(testing::TempDir() + "no such script");
    EXPECT_TRUE(script.failed());
}
