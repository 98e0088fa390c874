// Everything that the screens are made of, on one sheet. The pictures stay in the temporary folder: look at them after a change.

#include <epoxy/gl.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <set>

#include "support/ui_window.h"
#include "ui/fonts.h"
#include "ui/icons.h"
#include "ui/theme.h"
#include "ui/widgets.h"

namespace {

constexpr int kWidth = 1200, kHeight = 860;
constexpr int kIconCount = int(ui::Icon::Count), kToolArtCount = int(ui::ToolArt::Count);

ImVec2 cell(int index, int columns, ImVec2 from, float step) {
    return ImVec2(from.x + (index % columns + 0.5f) * step, from.y + (index / columns + 0.5f) * step);
}

void beginSheet() {
    ImGui::SetNextWindowPos(ImVec2(0, 0));
    ImGui::SetNextWindowSize(ImGui::GetIO().DisplaySize);
    ImGui::Begin("sheet", nullptr, ImGuiWindowFlags_NoDecoration | ImGuiWindowFlags_NoSavedSettings);
}

void drawPictures() {
    ImDrawList* list = ImGui::GetWindowDrawList();
    ui::separatorText("Icons");
    ImVec2 at = ImGui::GetCursorScreenPos();
    for (int i = 0; i < kIconCount; ++i) {
        const ImVec2 middle = cell(i, 14, at, 48);
        ui::drawIcon(list, ui::Icon(i), middle, 28, ui::packed(ui::kText), 2);
        ui::drawIcon(list, ui::Icon(i), ImVec2(middle.x + 672, middle.y), 17, ui::packed(ui::kTextDim), 1.5f);
    }
    ImGui::Dummy(ImVec2(0, 3 * 48));
    ui::separatorText("Tools");
    at = ImGui::GetCursorScreenPos();
    for (int i = 0; i < kToolArtCount; ++i)
        ui::drawToolArt(list, ui::ToolArt(i), cell(i, 14, at, 48), 34, ui::packed(ui::kText), ui::packed(ui::kBg));
    for (int severity = 0; severity < 3; ++severity) ui::drawSeverityMark(list, cell(14 + severity, 30, at, 48), 9, severity, 1);
    ImGui::Dummy(ImVec2(0, 48));
}

void drawWidgets() {
    const struct {
        const char* name;
        const ImVec4& colour;
    } colours[] = {{"text", ui::kText}, {"dim", ui::kTextDim}, {"faint", ui::kTextFaint}, {"accent", ui::kAccent},
                   {"good", ui::kGood}, {"bad", ui::kBad},     {"warn", ui::kWarn}};
    for (const auto& c : colours) {
        ui::text(uiFonts().body, 0, c.colour, "%s", c.name);
        ImGui::SameLine();
    }
    for (const float size : {11.5f, 13.5f, 24.f}) {
        ui::text(uiFonts().semibold, size, ui::kText, "Korvantis %g", size);
        ImGui::SameLine();
    }
    ui::text(uiFonts().display, 30, ui::kText, "Σίγμα 5 → 7");

    static bool on = true, off = false, open = true;
    static float slider = 0.4f;
    static char typed[32] = "Main Street";
    ImGui::Columns(3, "widgets", false);
    ui::iconButton("plus", ui::Icon::Plus, "New map", ImVec2(0, 0), true);
    ImGui::SameLine();
    ui::iconButton("open", ui::Icon::Open, "Open...");
    ImGui::SameLine();
    ui::iconButton("home", ui::Icon::Home, nullptr);
    ui::optionRow("a", "Flat", "A plain sheet of land to start from", true);
    ui::optionRow("b", "Hills", "Rolling country", false);
    ImGui::NextColumn();
    ui::toggleRow("c", "Shadows", "Soft shadows of trees, signs and bridges", on);
    ui::toggleRow("d", "Grid", "Lines on the ground while you edit", off);
    ui::bullet("A wrapped line of %d words", 6);
    ImGui::NextColumn();
    ImGui::Checkbox("Snap", &on);
    ImGui::SliderFloat("Fog", &slider, 0, 1);
    ImGui::InputText("Name", typed, sizeof typed);
    ImGui::Button("Cancel");
    ImGui::Columns();

    ImGui::SetNextWindowPos(ImVec2(840, 660));
    ui::beginFloating("Floating", &open, ImGuiWindowFlags_AlwaysAutoResize);
    ui::label("Section", ui::kTextDim);
    ImGui::TextUnformatted("A panel over the map");
    ImGui::End();
}

// Pixels of a picture that differ from its corner.
std::vector<bool> ink(const Image& picture, int x, int y, int side) {
    std::vector<bool> drawn;
    const uint8_t* paper = picture.pixel(x, y);
    for (int row = 0; row < side; ++row)
        for (int column = 0; column < side; ++column)
            drawn.push_back(!std::equal(paper, paper + 3, picture.pixel(x + column, y + row)));
    return drawn;
}

}  // namespace

TEST(Sheet, DrawsInBothThemesAtEveryScale) {
    UiWindow window(kWidth, kHeight);
    for (const bool dark : {true, false})
        for (const float scale : {1.f, 0.75f, 1.5f, 2.f}) {
            window.setLook(dark, scale);
            for (int frame = 0; frame < 3; ++frame)
                window.frame([] {
                    beginSheet();
                    drawPictures();
                    drawWidgets();
                    ImGui::End();
                });
            EXPECT_EQ(GLenum(GL_NO_ERROR), glGetError());
            EXPECT_FALSE(fontsStale()) << "every size and letter is baked after two frames";
            char name[60];
            std::snprintf(name, sizeof name, "korvantis-sheet-%s-%g.png", dark ? "dark" : "light", scale);
            EXPECT_TRUE(savePng(window.picture(), testing::TempDir() + name));
        }
}

TEST(Sheet, EveryPictureIsDrawnAndUnlikeTheOthers) {
    constexpr int kSide = 40;
    UiWindow window(kSide * (kIconCount + kToolArtCount), kSide);
    window.frame([] {
        ImDrawList* list = ImGui::GetForegroundDrawList();
        for (int i = 0; i < kIconCount; ++i)
            ui::drawIcon(list, ui::Icon(i), cell(i, 100, ImVec2(0, 0), kSide), 32, IM_COL32_WHITE, 2);
        for (int i = 0; i < kToolArtCount; ++i)
            ui::drawToolArt(list, ui::ToolArt(i), cell(kIconCount + i, 100, ImVec2(0, 0), kSide), 32, IM_COL32_WHITE,
                            IM_COL32_BLACK);
    });
    const Image picture = window.picture();
    std::set<std::vector<bool>> known;
    for (int i = 0; i < kIconCount + kToolArtCount; ++i) {
        const std::vector<bool> drawn = ink(picture, i * kSide, 0, kSide);
        EXPECT_GT(std::count(drawn.begin(), drawn.end(), true), 40) << i;
        EXPECT_TRUE(known.insert(drawn).second) << i;
    }
}
