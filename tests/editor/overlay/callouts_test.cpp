// Findings on the map, their fixes, and hints at the tool that fits.

#include <gtest/gtest.h>

#include "editor/fixes.h"
#include "editor/overlay/affordance.h"
#include "editor/overlay/callouts.h"
#include "editor/panels/windows/map_size.h"
#include "support/editor_screen.h"
#include "support/maps.h"

namespace {

bool windowShown(const char* name) {
    const ImGuiWindow* window = ImGui::FindWindowByName(name);
    return window && window->WasActive;
}

}  // namespace

TEST(Callouts, AMarksSecondClickClosesIt) {
    EditorScreen screen(crossingMap());
    Editor& editor = screen.editor;
    const auto click = [&](glm::vec2 at) {
        input::moveMouse(at.x, at.y);
        input::button(0, true);
        bool taken = false;
        screen.frames.run([&] {
            editor.mousePos = {ImGui::GetIO().MousePos.x, ImGui::GetIO().MousePos.y};
            editor.mouseOverUi = false;
            taken |= markerClickInput(editor);
        });
        input::button(0, false);
        screen.frames.run([] {});
        return taken;
    };
    editor.work->callouts->markers = {{"near", {700, 400}}, {"nearer", {706, 400}}};
    EXPECT_TRUE(click({705, 400}));
    EXPECT_EQ("nearer", editor.work->callouts->expanded);
    EXPECT_TRUE(click({705, 400}));
    EXPECT_EQ("", editor.work->callouts->expanded);
    EXPECT_TRUE(click({700, 400}));
    EXPECT_FALSE(click({900, 500})) << "the tool gets this click";
    EXPECT_EQ("", editor.work->callouts->expanded);
}

TEST(Callouts, ASelectedJunctionOffersItsEditorOnce) {
    EditorScreen screen(crossingMap());
    Editor& editor = screen.editor;
    const uint32_t junction = editor.network.nodes.front().id;
    editor.sel = {SelKind::Node, junction};
    const auto draw = [&](bool finding) {
        screen.frames.frame([&] {
            overlayAffordance(editor, ImGui::GetBackgroundDrawList());
            MapCallout callout;
            callout.key = "finding";
            callout.anchor = {600, 400};
            callout.fixes.resize(1);
            callout.fixes[0].id = junction;
            if (finding) addCallout(editor, callout);
            uiMapCallouts(editor);
        });
    };
    draw(false);
    draw(false);
    EXPECT_TRUE(windowShown("##calloutjbadge"));
    draw(true);
    draw(true);
    EXPECT_FALSE(windowShown("##calloutjbadge")) << "the finding's own button opens it";
    EXPECT_TRUE(windowShown("##calloutfinding"));
}

TEST(Callouts, ThePointerMayReachOneAsADialogOpens) {
    EditorScreen screen(crossingMap());
    Editor& editor = screen.editor;
    editor.sel = {SelKind::Node, editor.network.nodes.front().id};
    for (int i = 0; i < 3; ++i) screen.frame();
    ASSERT_TRUE(windowShown("##calloutjbadge"));
    const ImVec2 badge = ImGui::FindWindowByName("##calloutjbadge")->Rect().GetCenter();
    editor.mapSize->popupRequest = true;
    screen.point(badge.x, badge.y);
    screen.frame();
    EXPECT_TRUE(windowShown("Map size"));
}

TEST(Fixes, AreOneUndoStepAndNoneWhenNothingChanged) {
    EditorScreen screen(crossingMap());
    Editor& editor = screen.editor;
    DiagFix fix;
    fix.type = DiagFix::kDeleteRoad;
    fix.label = "Delete it";
    fix.id = editor.network.roads[0].id;
    editor.sel = {SelKind::Road, fix.id};
    applyFix(editor, fix);
    EXPECT_EQ(3u, editor.network.roads.size());
    EXPECT_EQ(SelKind::None, editor.sel.kind);
    EXPECT_EQ(1u, editor.undoStack.size());
    applyFix(editor, fix);
    EXPECT_EQ("Delete it: nothing to change", editor.toastText);
    EXPECT_EQ(1u, editor.undoStack.size());
    editor.undo();
    EXPECT_EQ(4u, editor.network.roads.size());
}

TEST(Affordance, PointsToTheToolThatEditsWhatIsUnderThePointer) {
    const struct {
        Tool tool;
        SelKind kind;
        bool acts;
        Tool fits;
    } cases[] = {{Tool::Piers, SelKind::Sign, false, Tool::Roads},
                 {Tool::Piers, SelKind::Road, true, Tool::Select},
                 {Tool::Lanes, SelKind::Tunnel, false, Tool::Tunnels},
                 {Tool::Traffic, SelKind::Node, true, Tool::Traffic},
                 {Tool::Select, SelKind::Prop, true, Tool::Prop}};
    for (const auto& c : cases) {
        EXPECT_EQ(c.acts, toolActsOn(c.tool, c.kind)) << int(c.kind);
        EXPECT_EQ(c.fits, toolFor(c.kind)) << int(c.kind);
    }
}
