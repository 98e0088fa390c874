#include "editor/file_reading.h"

#include <gtest/gtest.h>

#include <chrono>
#include <thread>

#include "editor/dialogs.h"
#include "model/stop.h"
#include "support/editor_screen.h"
#include "support/maps.h"

TEST(FileReading, ALargeFileIsUsedOnceTheHandsAreFree) {
    EditorScreen screen(crossingMap());
    Editor& editor = screen.editor;
    std::promise<void> whole;
    bool used = false;
    readBeside(editor, "pictures/aerial.png", [&] {
        whole.get_future().wait();
        return [&](Editor&) { used = true; };
    });
    screen.frame();
    EXPECT_TRUE(editor.toastText.starts_with("Reading aerial.png")) << editor.toastText;

    whole.set_value();
    editor.dialogs->readings.front().use.wait();
    input::button(0, true);
    screen.frame();
    EXPECT_FALSE(used) << "in the middle of a stroke";
    input::button(0, false);
    screen.frame();
    screen.frame();
    EXPECT_TRUE(used);
}

TEST(FileReading, AnotherMapStopsIt) {
    EditorScreen screen(crossingMap());
    bool used = false;
    readBeside(screen.editor, "aerial.png", [&] {
        while (!stopWanted()) std::this_thread::sleep_for(std::chrono::milliseconds(1));
        return [&](Editor&) { used = true; };
    });
    screen.editor.newScene(false);
    screen.frame();
    EXPECT_FALSE(used);
}
