// Where lane edges would run after a fix of a join or a gore, shown while the pointer rests on its button.

#include <imgui.h>

#include <algorithm>
#include <cmath>

#include "editor/overlay/join_preview.h"
#include "editor/overlay/map_pen.h"
#include "model/surroundings.h"
#include "topology/gores.h"
#include "topology/lane_joins.h"

namespace {

constexpr ImU32 kCasing = IM_COL32(12, 12, 14, 200), kNewEdge = IM_COL32(120, 210, 255, 255);
constexpr float kSame = 0.02f;  // m

bool blendForPreview(const DiagFix& fix, Network& map) {
    return fix.type == DiagFix::kFillGore ? blendGore(map, fix.id, fix.value > 0.5f) : blendJoin(map, fix.id, fix.other, 0);
}

// Where the two profiles differ, to the metre. False when nowhere.
bool changedStretch(const Profile& before, const Profile& after, float length, float& from, float& to) {
    from = 1e30f;
    to = -1e30f;
    for (int s = 0; s <= length; ++s) {
        if (before.at(s).sameSurface(after.at(s), kSame)) continue;
        from = std::min(from, float(s));
        to = std::max(to, float(s));
    }
    from = std::max(from - 1, 0.f);
    to = std::min(to + 1, length);
    return from < to;
}

// The boundaries of `after` where they leave all those of `before`.
void addMovedEdges(const Profile& before, const Road& after, const Curve& curve, std::vector<std::vector<glm::vec3>>& lines) {
    constexpr float kStep = 0.5f, kLift = 0.05f;  // m
    float from, to;
    if (!changedStretch(before, after.profile, curve.length, from, to)) return;
    const int boundaries = laneCount(after.profile) + 1, steps = int(std::ceil((to - from) / kStep));
    std::vector<std::vector<glm::vec3>> runs(boundaries);
    const auto close = [&](std::vector<glm::vec3>& run) {
        if (!run.empty()) lines.push_back(std::move(run));
        run.clear();
    };
    std::vector<float> old, edges;
    for (int i = 0; i <= steps; ++i) {
        const float s = std::min(from + i * kStep, to);
        edgesAt(before, s, old);
        edgesAt(after.profile, s, edges);
        for (int k = 0; k < boundaries; ++k) {
            const bool moved = std::none_of(old.begin(), old.end(), [&](float t) { return std::abs(t - edges[k]) <= kSame; });
            if (moved)
                runs[k].push_back(curve.pointAt(s, edges[k], after.profile.heightAt(s, edges[k]) + kLift));
            else
                close(runs[k]);
        }
    }
    for (std::vector<glm::vec3>& run : runs) close(run);
}

std::vector<std::vector<glm::vec3>> previewLines(const Network& map, const DiagFix& fix) {
    std::vector<std::vector<glm::vec3>> lines;
    Network fixed = surroundings(map, {fix.id});
    if (!blendForPreview(fix, fixed)) return lines;
    for (const Road& road : fixed.roads) {
        const Road* before = map.road(road.id);
        if (before && before->profile != road.profile) addMovedEdges(before->profile, road, fixed.roadCurve(road), lines);
    }
    return lines;
}

}  // namespace

void overlayJoinPreview(Editor& editor, ImDrawList* list) {
    JoinPreview& preview = *editor.work->joinPreview;
    if (preview.frame < ImGui::GetFrameCount() - 1) {
        preview.built = false;
        return;
    }
    if (!preview.built || preview.key != editor.revision) {
        preview.built = true;
        preview.key = editor.revision;
        preview.lines = previewLines(editor.network, preview.fix);
    }
    const MapPen pen{editor, list};
    for (const std::vector<glm::vec3>& line : preview.lines) {
        pen.polyline(line, {kCasing, 4});
        pen.polyline(line, {kNewEdge, 2});
    }
}
