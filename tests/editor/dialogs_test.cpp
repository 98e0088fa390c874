// What becomes of the files that a user names, in the desktop's dialogs and in the program's own.

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>

#include "document/map_file.h"
#include "editor/dialogs.h"
#include "editor/editor.h"
#include "editor/panels/windows/heightmap_popup.h"
#include "model/terrain_water.h"
#include "services/files.h"
#include "support/imgui_frames.h"
#include "support/maps.h"
#include "support/press_widget.h"

namespace fs = std::filesystem;

namespace {

struct Dialogs : testing::Test {
    Dialogs() {
        setenv("KORVANTIS_NO_DIALOGS", "1", 1);
        fs::remove_all(folder);
        fs::create_directories(folder);
        editor.geoCache.gpu = false;
        editor.mapsDir = folder;
        editor.network = crossingMap();
        editor.documentOpen = editor.dirty = true;
        ImGui::GetIO().DisplaySize = {1280, 800};
    }
    ~Dialogs() { unsetenv("KORVANTIS_NO_DIALOGS"); }

    void frame() {
        frames.run([&] { editor.frame(nullptr, 1 / 60.f); });
    }
    void enter() {  // of the number block, where numbers are typed
        input::key(GLFW_KEY_KP_ENTER, true);
        input::key(GLFW_KEY_KP_ENTER, false);
        frame();
    }
    void press(const char* window, const char* button) {
        frame();  // the text field took the keyboard in the one before
        pressWidget(window, {button});
        frame();
    }
    void type(const std::string& path) { editor.dialogs->pathInput = path; }
    // The user answers the desktop's dialog.
    void answer(int kind, const std::string& path) {
        std::promise<std::string> answer;
        answer.set_value(path);
        editor.dialogs->dialog.kind = kind;
        editor.dialogs->dialog.result = answer.get_future();
    }
    void importHeightmap(const std::string& heightmap, const char* samples) {
        replaceFile(heightmap, samples);
        answer(kImportHeightmapDialog, heightmap);
        frame();
        frame();
        enter();
        while (!editor.dialogs->readings.empty()) pollReadings(editor);
    }

    const std::string folder = std::string(std::getenv("KORVANTIS_HOME")) + "/dialogs";
    ImGuiFrames frames;
    Renderer renderer;
    Editor editor{renderer};
};

}  // namespace

TEST_F(Dialogs, TheOwnSaveDialogReplacesAnotherFileOnlyWhenToldSo) {
    replaceFile(folder + "/Untitled map.json", "somebody's");
    saveAsDialog(editor);
    frame();
    EXPECT_EQ(folder + "/Untitled map 2.json", editor.dialogs->pathInput);
    press("Save map", "Save");
    EXPECT_EQ(folder + "/Untitled map 2.json", editor.mapPath);

    saveAsDialog(editor);
    frame();
    frame();
    ImGui::ClearActiveID();
    type("Untitled map");
    enter();
    std::string text;
    readFile(folder + "/Untitled map.json", text);
    EXPECT_EQ("somebody's", text);
    press("Save map", "Replace");
    EXPECT_EQ(folder + "/Untitled map.json", editor.mapPath);
    Network saved;
    EXPECT_TRUE(loadNetwork(saved, editor.mapPath, nullptr));
}

TEST_F(Dialogs, TheOwnOpenDialogAsksTheShell) {
    openMapDialog(editor);
    frame();
    type("Town.json");
    press("Open map", "Open");
    EXPECT_EQ(Editor::kOpenPath, editor.mainRequest);
    EXPECT_EQ(folder + "/Town.json", editor.mainRequestPath);
}

TEST_F(Dialogs, AnAnswerMeantForTheMapBeforeIsDropped) {
    editor.save(folder + "/Old.json");
    for (const bool switched : {false, true}) {
        answer(kSaveAsDialog, folder + (switched ? "/Late.json" : "/New.json"));
        EXPECT_TRUE(!switched || editor.openFile(folder + "/Old.json"));
        frame();
        EXPECT_EQ(folder + (switched ? "/Old.json" : "/New.json"), editor.mapPath);
    }
}

TEST_F(Dialogs, AHeightmapIsOneStep) {
    editor.network.props.push_back({editor.network.nextId++, "tree_oak", {40, 0, 40}});
    for (const bool good : {true, false}) {
        const std::string file = folder + "/hills.r16", before = networkToString(editor.network, -1, true);
        importHeightmap(file, good ? "\1\1\2\2\3\3\4\4" : "\1");
        EXPECT_EQ(good ? "Heightmap imported" : "Heightmap import failed: a RAW heightmap must be square, 16-bit little-endian",
                  editor.toastText);
        EXPECT_EQ(good, before != networkToString(editor.network, -1, true));
        EXPECT_EQ(1u, editor.undoStack.size());
        EXPECT_NEAR(editor.network.terrain.heightAt(40, 40), editor.network.props[0].pos.y, 0.01f) << "trees stand on it";
    }
}

TEST_F(Dialogs, AHeightmapNamesTheWaterThatItHides) {
    waterArea(editor.network.terrain, {{-40, -40}, {40, -40}, {40, 40}, {-40, 40}}, 0, false, 2, 6);
    editor.heightmap->white = 500;
    importHeightmap(folder + "/mountain.r16", "\1\1\1\1\377\377\377\377");
    EXPECT_EQ("Heightmap imported. The new ground has no place for a lake", editor.toastText);
}
