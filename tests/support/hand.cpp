#include "support/hand.h"

#include <algorithm>
#include <cstdlib>
#include <filesystem>

#include "document/map_diff.h"
#include "document/map_file.h"
#include "editor/camera_input.h"
#include "editor/panels/screen.h"
#include "editor/tools/foliage_tool.h"
#include "geometry/map_changes.h"
#include "support/maps.h"
#include "support/stage.h"

Network furnishedMap() {
    Network map = crossingMap();
    map.terrain.setSize(400, 400);
    map.terrain.originX = map.terrain.originZ = -200;
    map.roads[0].ctrl = {{-60, 0, 0}};
    const uint32_t west = map.roads[0].id, north = map.roads[1].id, east = map.roads[2].id, south = map.roads[3].id;
    map.barriers.push_back({map.nextId++, north, BarrierKind::GuardRail, 30, 60});
    map.tunnels.push_back({map.nextId++, south, 20, 50});
    map.signs.push_back({.id = map.nextId++, .road = east, .s = 40, .lateral = 8});
    map.decals.push_back({.id = map.nextId++, .road = east, .s = 20, .t = 2});
    map.props.push_back({map.nextId++, "tree_oak", {40, 0, 40}});
    map.piers.push_back({.id = map.nextId++, .road = east, .s = 70});
    Area& area = map.areas.emplace_back();
    area.id = map.nextId++;
    area.road = north;
    area.pts = {{70, 0}, {78, 0}, {78, 1}};

    const std::vector<Lane>& lanes = map.roads[0].profile.lanes;
    const auto forwards = [](const Lane& lane) { return trafficLane(lane) && lane.dir > 0; };
    const int lane = int(std::ranges::find_if(lanes, forwards) - lanes.begin());
    Scenario& scenario = map.scenarios.emplace_back();
    scenario.duration = 10;
    scenario.actors = {actorAt(map.roads[0], lane, 20, 5), actorAt(map.roads[0], lane, 50, 5)};
    scenario.actors[0].ego = true;
    addEvent(scenario, 1, ScenarioEvent::Action::Stop, 4);
    addEvent(scenario, 1, ScenarioEvent::Action::FollowPath, 8).path = {{-30, 0.05f, 30}, {-20, 0.05f, 40}};
    addEvent(scenario, 1, ScenarioEvent::Action::Stop).when = {
        {.kind = ScenarioCondition::Kind::CloserThan, .subject = 1, .other = 0, .value = 15, .at = {}},
        {.kind = ScenarioCondition::Kind::ReachesPoint, .at = {west, lane, 85, 0}}};
    return map;
}

Hand::Hand(ImVec2 size) : EditorScreen(furnishedMap(), size), folder_(std::string(std::getenv("KORVANTIS_HOME")) + "/hand") {
    std::filesystem::create_directories(folder_);
    app_.paths.support = app_.paths.maps = app_.paths.autosave = folder_;
    editor.app = &app_;
    editor.mapsDir = editor.exportsDir = folder_;
    editor.viewState->unframed = false;
    editor.screen->showUi = true;
    set2D(editor, true);
    editor.camera.target = {0, 0, 0};
    editor.camera.halfHeight = 150;
    setFoliagePreset(editor, 0);
    editor.foliageTool->density = 60;
    rest();
    std::filesystem::remove(mapFile());
    EXPECT_EQ("", editor.save(mapFile()));
}

void Hand::rest(int frames) {
    for (int i = 0; i < frames; ++i) frame();
}

void Hand::hold() {
    input::button(0, true);
    frame();
    holds_ = true;
    pressedAt_ = editor.mousePos;
}

void Hand::letGo() {
    if (!holds_) return;
    input::button(0, false);
    frame();
    holds_ = false;
}

glm::vec2 Hand::pixel(const glm::vec3& place) const {
    glm::vec2 at(0);
    editor.project(place, at);
    return at;
}

bool Hand::mayLoseWork() const {
    Network saved;
    if (editor.dirty || !loadNetwork(saved, mapFile(), nullptr)) return !editor.dirty;
    saved.nextId = editor.network.nextId;  // a road that was only begun has counted on
    return networkToString(saved, -1, true) != networkToString(editor.network, -1, true);
}

HistoryWatch::HistoryWatch(const Editor& editor) : map_(editor.network), redo_(editor.redoStack.size()) {
    for (const UndoStep& step : editor.undoStack) past_.push_back(step.map);
}

std::string HistoryWatch::breach(const Editor& editor) const {
    const std::deque<UndoStep>& steps = editor.undoStack;
    if (steps.size() < past_.size()) return "a finished edit is lost";
    for (size_t i = 0; i < past_.size(); ++i)
        if (!sameMap(past_[i], steps[i].map)) return "an older step is another one";
    if (steps.size() == past_.size()) {
        if (!sameMap(map_, editor.network)) return "a change without a step: " + changeSummary(map_, editor.network);
        return editor.redoStack.size() == redo_ ? "" : "redo is lost";
    }
    if (!sameMap(map_, steps[past_.size()].map)) return "undo leads elsewhere: " + changeSummary(map_, steps[past_.size()].map);
    for (size_t i = past_.size(); i < steps.size(); ++i)
        if (sameMap(steps[i].map, i + 1 < steps.size() ? steps[i + 1].map : editor.network)) return "an empty step";
    return "";
}
