// Taking edits back. A step is the whole map as it was before an edit; its label is made by comparing it with what came next.

#include <algorithm>

#include "document/map_diff.h"
#include "editor/editor.h"
#include "editor/map_copy.h"
#include "editor/panels/signal_views.h"
#include "editor/tools/road_tool.h"
#include "editor/touch.h"
#include "editor/undo.h"
#include "services/platform.h"

namespace {

constexpr size_t kMostSteps = 200;
// A city of 50,000 roads takes about 30 MB a step: 200 of them would exhaust the memory of most machines and end the program
// with the user's work. So the oldest steps go earlier on large maps.
constexpr size_t kMostBytes = 1500u << 20;
constexpr size_t kFewestSteps = 10;  // however large the map is

template <class Element>
size_t listBytes(const std::vector<Element>& list, size_t ownLists = 0) {
    return list.size() * (sizeof(Element) + ownLists);
}

// A rough size, without the terrain's arrays: what records hold in lists of their own is counted as a typical amount.
size_t recordBytes(const Network& map) {
    constexpr size_t kRoadLists = 300, kText = 32;
    return listBytes(map.nodes) + listBytes(map.roads, kRoadLists) + listBytes(map.props, kText) + listBytes(map.signs) +
           listBytes(map.decals) + listBytes(map.piers) + listBytes(map.barriers) + listBytes(map.tunnels) +
           listBytes(map.areas, kText);
}

// What the steps hold together. Neighbours share the ground until an edit changes it.
size_t historyBytes(const std::deque<Network>& steps, const Network& now) {
    const Terrain* newer = &now.terrain;
    size_t bytes = 0;
    for (auto step = steps.rbegin(); step != steps.rend(); ++step) {
        const Terrain& terrain = step->terrain;
        bytes += recordBytes(*step);
        if (terrain.heights && terrain.heights != newer->heights) bytes += listBytes(*terrain.heights);
        if (terrain.water && terrain.water != newer->water) bytes += listBytes(*terrain.water);
        newer = &terrain;
    }
    return bytes;
}

template <class Element>
void removeById(std::vector<Element>& list, uint32_t id) {
    std::erase_if(list, [id](const Element& element) { return element.id == id; });
}

}  // namespace

void Editor::pushUndo() {
    Network& step = undoStack.emplace_back(copier->copy(network));
    if (work->road->drawing) {  // taking a step back never brings a half-drawn road
        removeById(step.roads, work->road->drawRoad);
        removeById(step.nodes, work->road->drawNode);
    }
    while (undoStack.size() > kMostSteps || (undoStack.size() > kFewestSteps && historyBytes(undoStack, network) > kMostBytes))
        undoStack.pop_front();
    redoStack.clear();
    noteUndoPushed();
    dirty = true;
}

void Editor::noteUndoPushed() {
    undoHistory.push_back({nowSeconds(), "", -1});
    while (undoHistory.size() > undoStack.size()) undoHistory.pop_front();
    redoHistory.clear();
}

void Editor::dropUndo() {
    if (undoStack.empty()) return;
    undoStack.pop_back();
    if (!undoHistory.empty()) undoHistory.pop_back();
}

void Editor::undo() {
    endDraw(*this);
    drag = {};
    if (undoStack.empty()) return;
    historyLabel(*this, undoStack.size() - 1);  // while what the step led to is still here
    if (!undoHistory.empty()) {
        redoHistory.push_back(std::move(undoHistory.back()));
        undoHistory.pop_back();
    }
    redoStack.push_back(std::move(network));
    network = std::move(undoStack.back());
    undoStack.pop_back();
    touchDifferences(*this, redoStack.back());
    validateSelection();
    work->signals->signalPreviewReady = false;
    dirty = true;
}

void Editor::redo() {
    endDraw(*this);
    drag = {};
    if (redoStack.empty()) return;
    undoStack.push_back(std::move(network));
    network = std::move(redoStack.back());
    redoStack.pop_back();
    touchDifferences(*this, undoStack.back());
    if (!redoHistory.empty()) {
        undoHistory.push_back(std::move(redoHistory.back()));
        redoHistory.pop_back();
        undoHistory.back().labelKey = -2;
    }
    validateSelection();
    work->signals->signalPreviewReady = false;
    dirty = true;
}

std::string historyLabel(Editor& editor, size_t step) {
    if (step >= editor.undoStack.size() || step >= editor.undoHistory.size()) return {};
    HistoryInfo& info = editor.undoHistory[step];
    const bool newest = step + 1 == editor.undoStack.size();
    if (!info.label.empty() && (!newest || info.labelKey == editor.revision)) return info.label;
    info.label = changeSummary(editor.undoStack[step], newest ? editor.network : editor.undoStack[step + 1]);
    info.labelKey = newest ? editor.revision : -1;
    return info.label;
}

void goToHistory(Editor& editor, int steps) {
    const size_t wanted = std::max(steps, 0);
    while (wanted < editor.undoStack.size()) editor.undo();
    while (wanted > editor.undoStack.size() && !editor.redoStack.empty()) editor.redo();
}
