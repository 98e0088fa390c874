#include <gtest/gtest.h>

#include <functional>

#include "editor/editor.h"
#include "editor/tools/road_tool.h"
#include "editor/undo.h"
#include "geometry/geo_frame.h"
#include "support/geometry_checks.h"
#include "support/maps.h"
#include "support/random_edits.h"

namespace {

struct Undo : testing::Test {
    Undo() {
        editor.geoCache.gpu = false;
        editor.network = crossingMap();
    }
    void rename(const std::string& name) {
        editor.pushUndo();
        editor.network.roads[0].profile.name = name;
    }
    const std::string& name() const { return editor.network.roads[0].profile.name; }

    Renderer renderer;
    Editor editor{renderer};
};

}  // namespace

TEST_F(Undo, StepsAreTakenBackAndReplayedInOrder) {
    const std::string first = name();
    rename("a");
    rename("b");
    goToHistory(editor, 0);
    EXPECT_EQ(first, name());
    editor.redo();
    EXPECT_EQ("a", name());
    goToHistory(editor, 9);
    EXPECT_EQ("b", name());

    editor.undo();
    rename("c");
    editor.redo();
    EXPECT_EQ("c", name()) << "a new edit ends what could be replayed";
    EXPECT_EQ(2u, editor.undoStack.size());
}

TEST_F(Undo, TheOldestOf200StepsGoes) {
    for (int i = 0; i <= 200; ++i) rename(std::to_string(i));
    goToHistory(editor, 0);
    EXPECT_EQ("0", name());
    EXPECT_EQ(200u, editor.redoStack.size());
}

// Every other step holds 160 MB of ground.
TEST_F(Undo, LargeStepsGoEarlierSoThatMemoryLasts) {
    const auto ground = std::make_shared<std::vector<float>>(40'000'000);
    for (int i = 0; i < 60; ++i) {
        editor.pushUndo();
        editor.network.terrain.heights = i % 2 ? ground : nullptr;
    }
    EXPECT_GE(editor.undoStack.size(), 10u);
    EXPECT_LE(editor.undoStack.size(), 22u);
}

TEST_F(Undo, AHalfDrawnRoadIsNoPartOfAStep) {
    Network& map = editor.network;
    editor.work->segment->drawing = true;
    editor.work->segment->from = map.nodes.back().id;
    editor.work->segment->end = map.addNode({150, 0, 50});
    editor.work->segment->road = map.addRoad(editor.work->segment->from, editor.work->segment->end, lanesProfile({1}));
    editor.pushUndo();
    editor.work->segment->drawing = false;
    editor.undo();
    EXPECT_EQ(4u, editor.network.roads.size());
    EXPECT_EQ(5u, editor.network.nodes.size());
}

TEST_F(Undo, LabelsSayWhatAStepDid) {
    rename("a");
    EXPECT_EQ("1 road changed", historyLabel(editor, 0));
    editor.network.roads[1].profile.name = "b";
    ++editor.revision;
    EXPECT_EQ("2 roads changed", historyLabel(editor, 0)) << "the newest step goes on while a drag lasts";
    editor.pushUndo();
    EXPECT_EQ("no change", historyLabel(editor, 1));
    EXPECT_EQ("", historyLabel(editor, 2));
}

// Only what differs is rebuilt. It must look as if everything had been.
TEST_F(Undo, TheGeometryFollowsWhateverWasEdited) {
    Network& map = editor.network;
    map = cityMap(4);
    for (const uint32_t road : {map.roads[3].id, map.roads[9].id}) furnish(map, road);
    editor.geoCache.update(map);
    RandomEdits edits(map, 7);
    const auto checkGeometry = [&](const std::string& after) {
        editor.geoCache.update(map);
        ASSERT_EQ("", firstDifference(builtFrom(map), editor.geoCache)) << after;
    };
    for (int round = 0; round < 40; ++round) {
        std::string what;
        for (int i = 0; i < 3; ++i) {
            editor.pushUndo();
            what += edits.next().what + ", ";
        }
        editor.geoCache.update(map);
        const int steps = int(editor.undoStack.size());
        goToHistory(editor, steps - 3);
        checkGeometry("undo of " + what);
        goToHistory(editor, steps);
        checkGeometry("redo of " + what);
        if (HasFatalFailure()) return;
    }
}

// Scenarios go on as before because the second half, which has a new id, stands beside the first in the list.
TEST_F(Undo, CuttingAStreetLeavesTheRestOfTheMapAlone) {
    Network& map = editor.network;
    map = cityMap(4);
    map.scenarios.emplace_back();
    editor.geoCache.update(map);
    const uint32_t street = map.roads[0].id, next = map.roads[1].id, last = map.roads.back().id;
    const auto rebuilt = [&](uint32_t road, const std::function<void()>& change) {
        const int before = editor.geoCache.road(road)->version;
        change();
        editor.geoCache.update(map);
        return editor.geoCache.road(road)->version != before;
    };
    const auto cut = [&] { edit(editor, [&](Network& open) { open.splitRoad(street, 50); }); };
    const auto undo = [&] { editor.undo(); };
    EXPECT_FALSE(rebuilt(last, cut));
    EXPECT_NE(next, map.roads[1].id);
    EXPECT_FALSE(rebuilt(last, undo));
    EXPECT_TRUE(rebuilt(street, cut));
    EXPECT_TRUE(rebuilt(street, undo));
}

TEST_F(Undo, AnEditThatChangesNothingLeavesNoTrace) {
    rename("a");
    editor.undo();
    editor.dirty = false;
    const auto refused = [](Network& map) {
        map.roads.clear();
        return false;
    };
    const auto idle = [](Network& map) {
        map.roads[0].profile.name = map.roads[0].profile.name;
        return true;
    };
    for (const auto& change : {std::function<bool(Network&)>(refused), std::function<bool(Network&)>(idle)}) {
        EXPECT_FALSE(edit(editor, change));
        EXPECT_EQ(4u, editor.network.roads.size());
        EXPECT_TRUE(editor.undoStack.empty());
        EXPECT_EQ(1u, editor.redoStack.size());
        EXPECT_FALSE(editor.dirty);
    }
    const auto route = [](Network& map) {
        map.routes.emplace_back();
        return true;
    };
    EXPECT_TRUE(edit(editor, route)) << "what is not drawn counts too";
    EXPECT_EQ(1u, editor.undoStack.size());
}

TEST_F(Undo, PresetsSavedMeanwhileStay) {
    rename("a");
    editor.network.library.push_back(editor.network.roads[0].profile);
    editor.undo();
    EXPECT_EQ(1u, editor.network.library.size());
    editor.redo();
    EXPECT_EQ(1u, editor.network.library.size());
}

// The simulation origin went elsewhere: the same ground stays in view.
TEST_F(Undo, TheViewFollowsAMapThatMovesAsAWhole) {
    editor.camera.target = {100, 0, 50};
    editor.pushUndo();
    moveOrigin(editor.network, {500, 0, 300});
    editor.camera.target -= glm::vec3(500, 0, 300);
    editor.undo();
    EXPECT_EQ(glm::vec3(100, 0, 50), editor.camera.target);
    editor.redo();
    EXPECT_EQ(glm::vec3(-400, 0, -250), editor.camera.target);
}
