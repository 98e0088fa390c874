#pragma once
// Seeded random edits of a map, for tests that something holds after any sequence of them.

#include <cstdint>
#include <random>
#include <string>
#include <vector>

#include "model/network.h"

struct MapEdit {
    enum class Kind {
        // of one road
        Split,
        Reverse,
        InsertPoint,
        RemoveRoad,
        FillBarriers,
        ChangeLane,  // one begins, ends or opens beside another
        WidenLane,
        RemoveLane,
        FillPiers,
        // of one node
        Dissolve,
        MakeSplit,
        FoldSplit,
        MergeNodes,
        RemoveNode,
        // of the map
        AddRoad,
        ContinueTunnels,
        TidySplits,
        Translate,
    };
    static constexpr int kKindCount = 18;

    Kind kind = Kind::Split;
    std::string what;             // for the test's message, such as "split 12 at 40.5"
    std::vector<uint32_t> roads;  // that it may have changed, made or removed...
    std::vector<uint32_t> nodes;  // ...and their end nodes, before and after
    int lane = -1;                // that was widened or removed

    bool everything() const { return kind == Kind::Translate; }
};

class RandomEdits {
public:
    RandomEdits(Network& map, uint32_t seed) : map_(map), rng_(seed) {}

    // Applies one edit. The map neither dies out nor grows without end.
    MapEdit next();

private:
    int pick(int count);  // 0 to count - 1
    float between(float lo, float hi);
    uint32_t pickNode(MapEdit::Kind kind);
    void touch(MapEdit& edit, uint32_t road) const;
    void touchNode(MapEdit& edit, uint32_t node) const;
    void touchBeyond(MapEdit& edit, uint32_t road, uint32_t node) const;
    bool editRoad(MapEdit& edit);
    bool editNode(MapEdit& edit);
    bool editMap(MapEdit& edit);

    Network& map_;
    std::mt19937 rng_;
};
