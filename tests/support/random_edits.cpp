#include "support/random_edits.h"

#include <algorithm>

#include "support/maps.h"
#include "topology/lane_operations.h"

namespace {

constexpr int kFewRoads = 20, kManyRoads = 80;

}  // namespace

// Not the distributions of <random>: they differ between libraries.
int RandomEdits::pick(int count) { return int(rng_() % uint32_t(std::max(count, 1))); }
float RandomEdits::between(float lo, float hi) { return lo + (hi - lo) * float(rng_() % 100001) / 100000; }

void RandomEdits::touch(MapEdit& edit, uint32_t id) const {
    edit.roads.push_back(id);
    if (const Road* road = map_.road(id)) edit.nodes.insert(edit.nodes.end(), {road->a, road->b});
}

void RandomEdits::touchNode(MapEdit& edit, uint32_t node) const {
    edit.nodes.push_back(node);
    for (uint32_t road : map_.roadsAt(node)) touch(edit, road);
}

MapEdit RandomEdits::next() {
    using Kind = MapEdit::Kind;
    for (;;) {
        MapEdit edit;
        edit.kind = Kind(pick(MapEdit::kKindCount));
        const int roads = int(map_.roads.size());
        if (roads < kFewRoads) edit.kind = Kind::AddRoad;
        if (roads > kManyRoads && (edit.kind == Kind::Split || edit.kind == Kind::AddRoad)) edit.kind = Kind::RemoveRoad;

        const bool done = edit.kind <= Kind::FillPiers    ? editRoad(edit)
                          : edit.kind <= Kind::RemoveNode ? editNode(edit)
                                                          : editMap(edit);
        if (done) return edit;
    }
}

// Where roads go on in one another, all keep their line.
void RandomEdits::touchBeyond(MapEdit& edit, uint32_t road, uint32_t node) const {
    touch(edit, road);
    const uint32_t first = road;
    for (auto roads = map_.roadsAt(node); roads.size() == 2; roads = map_.roadsAt(node)) {
        road = roads[roads[0] == road];
        if (road == first) return;
        touch(edit, road);
        node = map_.road(road)->a == node ? map_.road(road)->b : map_.road(road)->a;
    }
}

bool RandomEdits::editRoad(MapEdit& edit) {
    using Kind = MapEdit::Kind;
    const uint32_t id = map_.roads[pick(int(map_.roads.size()))].id;
    const float length = map_.roadCurve(*map_.road(id)).length;
    const float s = between(-2, length + 2);
    touch(edit, id);
    const std::string name = std::to_string(id), at = " at " + std::to_string(s);
    switch (edit.kind) {
        case Kind::Split: {
            if (length < 10) return false;
            for (const uint32_t end : {map_.road(id)->a, map_.road(id)->b}) touchBeyond(edit, id, end);
            uint32_t second = 0;
            map_.splitRoad(id, s, nullptr, &second);
            touch(edit, second);
            edit.what = "split " + name + at;
            return true;
        }
        case Kind::Reverse:
            map_.reverseRoad(id);
            edit.what = "reverse " + name;
            return true;
        case Kind::InsertPoint: {
            if (map_.road(id)->ctrl.size() > 6) return false;
            const int index = map_.insertCtrl(id, s);
            map_.road(id)->ctrl[index] += glm::vec3(between(-5, 5), between(-1, 1), between(-5, 5));
            edit.what = "insert a point into " + name + at;
            return true;
        }
        case Kind::RemoveRoad:
            map_.removeRoad(id, pick(2) == 0);
            edit.what = "remove road " + name;
            return true;
        case Kind::FillBarriers:
            map_.fillBarriers(id, BarrierKind(pick(kBarrierKindCount)));
            edit.what = "fill barriers of " + name;
            return true;
        case Kind::ChangeLane: {
            const int lane = pick(laneCount(map_.road(id)->profile));
            const LaneOp op = LaneOp(pick(laneCount(map_.road(id)->profile) < 12 ? 4 : 2));
            const int side = pick(2) ? 1 : -1;
            bool done = false;
            map_.editLanes(id, [&](Profile& lanes) {
                done = laneOperation(lanes, {op, lane, side, s, between(0, 40), TaperShape(pick(4))}, length);
            });
            edit.what = "change lane " + std::to_string(lane) + " of " + name + at;
            return done;
        }
        case Kind::WidenLane:
            edit.lane = pick(laneCount(map_.road(id)->profile));
            map_.road(id)->profile.setLaneWidth(edit.lane, between(0.5f, 5));
            edit.what = "widen lane " + std::to_string(edit.lane) + " of " + name;
            return true;
        case Kind::RemoveLane:
            if (laneCount(map_.road(id)->profile) < 2) return false;
            edit.lane = pick(laneCount(map_.road(id)->profile));
            map_.editLanes(id, [&](Profile& lanes) { lanes.removeLane(edit.lane); });
            edit.what = "remove lane " + std::to_string(edit.lane) + " of " + name;
            return true;
        default:
            map_.fillPiers(id, between(0, 40));
            edit.what = "fill piers of " + name;
            return true;
    }
}

// A random node, one that suits the edit where there is any.
uint32_t RandomEdits::pickNode(MapEdit::Kind kind) {
    const auto suits = [&](const Node& node) {
        if (kind == MapEdit::Kind::FoldSplit) return node.split;
        if (kind == MapEdit::Kind::MakeSplit) return !node.split && map_.degree(node.id) == 3;
        return kind != MapEdit::Kind::Dissolve || map_.degree(node.id) == 2;
    };
    const int count = int(map_.nodes.size()), start = pick(count);
    for (int i = 0; i < count; ++i)
        if (const Node& node = map_.nodes[(start + i) % count]; suits(node)) return node.id;
    return map_.nodes[start].id;
}

bool RandomEdits::editNode(MapEdit& edit) {
    using Kind = MapEdit::Kind;
    const uint32_t id = pickNode(edit.kind);
    touchNode(edit, id);
    const std::string name = std::to_string(id);
    const std::vector<uint32_t> here = map_.roadsAt(id);
    switch (edit.kind) {
        case Kind::Dissolve: {
            const uint32_t joined = map_.dissolveNode(id);
            if (joined) touch(edit, joined);
            edit.what = "dissolve " + name;
            return joined != 0;
        }
        case Kind::MakeSplit: {
            Node& node = *map_.node(id);
            if (node.split || here.size() != 3 || map_.degree(id) != 3) return false;
            node.split = true;
            node.trunk = here[pick(3)];
            for (uint32_t road : here)
                if (road != node.trunk)
                    (map_.road(road)->a == id ? map_.road(road)->offA : map_.road(road)->offB) = between(-3, 3);
            edit.what = "make a split of " + name;
            return true;
        }
        case Kind::FoldSplit: {
            if (here.empty()) return false;
            const uint32_t branch = here[pick(int(here.size()))];
            const uint32_t kept = map_.foldSplit(id, branch);
            if (kept) touch(edit, kept);
            edit.what = "fold " + name + " without " + std::to_string(branch);
            return kept != 0;
        }
        case Kind::MergeNodes: {
            uint32_t drop = map_.nodes[pick(int(map_.nodes.size()))].id;
            if (!here.empty() && pick(2) == 0) drop = otherEnd(*map_.road(here[0]), id);  // along a road
            touchNode(edit, drop);
            map_.mergeNodes(id, drop);
            edit.what = "merge " + std::to_string(drop) + " into " + name;
            return true;
        }
        default:
            map_.removeNode(id);
            edit.what = "remove node " + name;
            return true;
    }
}

bool RandomEdits::editMap(MapEdit& edit) {
    using Kind = MapEdit::Kind;
    switch (edit.kind) {
        case Kind::AddRoad: {
            const glm::vec3 pos(between(-400, 400), between(0, 12), between(-400, 400));
            const uint32_t a = map_.addNode(pos);
            const uint32_t b = pick(4) == 0 ? map_.addNode(pos + glm::vec3(between(20, 90), 0, between(20, 90)))
                                            : map_.nodes[pick(int(map_.nodes.size()) - 1)].id;
            const std::vector<Profile> profiles = builtinProfiles();
            const uint32_t road = map_.addRoad(a, b, profiles[pick(int(profiles.size()))]);
            map_.road(road)->bankMode = Road::Bank(pick(kBankModeCount));
            touch(edit, road);
            furnish(map_, road);
            edit.what = "add road " + std::to_string(road);
            return true;
        }
        case Kind::ContinueTunnels:
            for (uint32_t road : map_.normalizeTunnels()) touch(edit, road);
            edit.what = "continue tunnels";
            return true;
        case Kind::TidySplits:
            for (const Node& node : map_.nodes)
                if (node.split) touchNode(edit, node.id);
            map_.validateSplits();
            edit.what = "tidy splits";
            return true;
        default:
            map_.translate({between(-10, 10), between(-1, 1), between(-10, 10)});
            edit.what = "translate";
            return true;
    }
}
