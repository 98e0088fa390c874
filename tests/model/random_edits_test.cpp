// Whatever is done to a map, in whatever order, leaves a sound map and nothing else changed.

#include "support/random_edits.h"

#include <gtest/gtest.h>

#include <cmath>
#include <set>
#include <unordered_map>

#include "model/references.h"
#include "support/maps.h"
#include "support/record_bytes.h"

namespace {

// A streets-and-junctions map with one of everything on each road.
Network furnishedCity() {
    Network map = cityMap(5);
    const std::vector<Profile> profiles = builtinProfiles();
    for (size_t i = 0; i < map.roads.size(); ++i) {
        if (i % 3 == 0) map.roads[i].profile = profiles[i / 3 % profiles.size()];
        furnish(map, map.roads[i].id);
    }
    map.translate({-200, 0, -200});
    return map;
}

template <class Visit>
void eachElement(const Network& map, const Visit& visit) {
    for (const auto& e : map.decals) visit("decal", e);
    for (const auto& e : map.signs) visit("sign", e);
    for (const auto& e : map.piers) visit("pier", e);
    for (const auto& e : map.tunnels) visit("tunnel", e);
    for (const auto& e : map.barriers) visit("barrier", e);
    for (const auto& e : map.areas) visit("area", e);
}

bool finite(const glm::vec3& p) { return std::isfinite(p.x) && std::isfinite(p.y) && std::isfinite(p.z); }

void expectSoundProfile(const Profile& profile) {
    const size_t boundaries = profile.lanes.size() + 1;
    EXPECT_EQ(profile.marks.size(), boundaries);
    for (size_t size : {profile.shape.size(), profile.spans.size(), profile.easeA.d.size(), profile.easeB.d.size()})
        EXPECT_TRUE(size == 0 || size == boundaries) << size;
    for (const auto& keys : profile.shape)
        for (size_t i = 1; i < keys.size(); ++i) EXPECT_LE(keys[i - 1].s, keys[i].s);
    for (const auto& spans : profile.spans)
        for (size_t i = 1; i < spans.size(); ++i) EXPECT_LE(spans[i - 1].to, spans[i].from + 0.001f);
}

void expectSound(const Network& map) {
    std::set<uint32_t> ids;
    const auto expectNew = [&](uint32_t id) {
        EXPECT_TRUE(ids.insert(id).second) << "id " << id << " is given twice";
        EXPECT_TRUE(id > 0 && id < map.nextId) << id;
    };
    for (const Node& node : map.nodes) {
        expectNew(node.id);
        EXPECT_TRUE(finite(node.pos));
        EXPECT_TRUE(node.trunk == 0 || map.road(node.trunk)) << "trunk " << node.trunk << " of node " << node.id;
    }
    for (const Road& road : map.roads) {
        expectNew(road.id);
        EXPECT_TRUE(map.node(road.a) && map.node(road.b)) << "road " << road.id << " ends nowhere";
        for (const glm::vec3& p : road.ctrl) EXPECT_TRUE(finite(p));
        expectSoundProfile(road.profile);
    }
    eachElement(map, [&](const char* kind, const auto& e) {
        expectNew(e.id);
        EXPECT_TRUE(map.road(e.road)) << kind << ' ' << e.id << " stands on no road";
    });
}

// Every record's bytes, by id.
struct Snapshot {
    std::unordered_map<uint32_t, std::string> nodes, roads;
    std::unordered_map<uint32_t, std::pair<uint32_t, std::string>> elements;  // with their road
    std::vector<ScenarioPoint> positions;
};

std::vector<ScenarioPoint> positionsOf(Network& map) {
    std::vector<ScenarioPoint> positions;
    eachPosition(map, [&](const PositionRef& p) { positions.push_back({p.road, p.lane, p.s, p.lateral}); });
    return positions;
}

Snapshot snapshotOf(Network& map) {
    Snapshot shot;
    for (const Node& node : map.nodes) shot.nodes[node.id] = bytesOf(node);
    for (const Road& road : map.roads) shot.roads[road.id] = bytesOf(road);
    eachElement(map, [&](const char*, const auto& e) { shot.elements[e.id] = {e.road, bytesOf(e)}; });
    shot.positions = positionsOf(map);
    return shot;
}

void expectOnlyTouchedChanged(const Snapshot& before, const Snapshot& after, const MapEdit& edit) {
    if (edit.everything()) return;
    const std::set<uint32_t> roads(edit.roads.begin(), edit.roads.end()), nodes(edit.nodes.begin(), edit.nodes.end());
    const auto expectSame = [](const char* kind, const auto& was, const auto& is, const auto& touched) {
        for (const auto& [id, bytes] : was) {
            if (touched(id, bytes)) continue;
            const auto now = is.find(id);
            EXPECT_TRUE(now != is.end() && now->second == bytes) << kind << ' ' << id << " has changed";
        }
        for (const auto& [id, bytes] : is) EXPECT_TRUE(touched(id, bytes) || was.count(id)) << kind << ' ' << id << " is new";
    };
    expectSame("road", before.roads, after.roads, [&](uint32_t id, const auto&) { return roads.count(id) > 0; });
    expectSame("node", before.nodes, after.nodes, [&](uint32_t id, const auto&) { return nodes.count(id) > 0; });
    expectSame("element", before.elements, after.elements,
               [&](uint32_t, const auto& element) { return roads.count(element.first) > 0; });
    if (edit.kind == MapEdit::Kind::AddRoad) return;  // brings positions of its own
    ASSERT_EQ(before.positions.size(), after.positions.size());
    for (size_t i = 0; i < before.positions.size(); ++i)
        EXPECT_TRUE(roads.count(before.positions[i].road) || before.positions[i] == after.positions[i]) << "position " << i;
}

// What each node says about roads that do end there, in a fixed order; and all other names of roads that exist.
struct References {
    std::unordered_map<uint32_t, std::vector<bool>> nodes;
    std::vector<bool> others;
};

References referencesOf(Network& map) {
    References refs;
    const auto endsAt = [&](uint32_t road, uint32_t node) {
        const Road* r = map.road(road);
        return r && (r->a == node || r->b == node);
    };
    for (Node& node : map.nodes) {
        std::vector<bool>& list = refs.nodes[node.id];
        eachRoadNamed(node, [&](uint32_t& road, int* lane) {
            list.push_back(endsAt(road, node.id) && (!lane || *lane < int(map.road(road)->profile.lanes.size())));
        });
        list.push_back(!node.split || endsAt(node.trunk, node.id));
    }
    eachCondition(map, [&](ScenarioCondition& c) {
        refs.others.push_back(map.road(c.road) && (!map.node(c.node) || endsAt(c.road, c.node)));
    });
    eachPosition(map, [&](const PositionRef& p) { refs.others.push_back(map.road(p.road)); });
    for (Scenario& scenario : map.scenarios)
        for (ScenarioEvent& event : scenario.events) refs.others.push_back(map.road(event.road));
    return refs;
}

void expectNoneBroken(const References& before, const References& after) {
    const auto expectKept = [](const std::vector<bool>& was, const std::vector<bool>& is, const std::string& where) {
        ASSERT_EQ(was.size(), is.size());
        for (size_t i = 0; i < was.size(); ++i) EXPECT_TRUE(is[i] || !was[i]) << where << " lost its road, reference " << i;
    };
    for (const auto& [id, list] : after.nodes)
        if (before.nodes.count(id)) expectKept(before.nodes.at(id), list, "node " + std::to_string(id));
    expectKept(before.others, after.others, "a scenario or route");
}

// Beside a lane that was widened or removed, every other is as wide as before, all along the road.
void expectOtherLanesKept(const Profile& before, const Profile& after, const MapEdit& edit, float length) {
    const int removed = int(before.lanes.size() - after.lanes.size());
    for (float s = 0; s <= length; s += 0.5f) {
        const std::vector<float> was = edgesAt(before, s), is = edgesAt(after, s);
        for (int i = 0; i < laneCount(before); ++i) {
            if (i == edit.lane) continue;
            const int now = i > edit.lane ? i - removed : i;
            ASSERT_NEAR(was[i + 1] - was[i], is[now + 1] - is[now], 0.002f) << "lane " << i << " at " << s;
        }
    }
}

bool keepsReferences(const MapEdit& edit) {
    using Kind = MapEdit::Kind;
    return edit.kind == Kind::Split || edit.kind == Kind::Reverse || edit.kind == Kind::Dissolve;
}

TEST(RandomEdits, LeaveASoundMapAndTouchNothingElse) {
    std::vector<int> done(MapEdit::kKindCount);
    for (uint32_t seed = 1; seed <= 5; ++seed) {
        Network map = furnishedCity();
        RandomEdits edits(map, seed);
        Snapshot before = snapshotOf(map);
        References named = referencesOf(map);
        std::vector<Road> roads = map.roads;
        for (int i = 0; i < 1000; ++i) {
            const MapEdit edit = edits.next();
            SCOPED_TRACE("seed " + std::to_string(seed) + ", edit " + std::to_string(i) + ": " + edit.what);
            ++done[int(edit.kind)];
            expectSound(map);
            Snapshot after = snapshotOf(map);
            expectOnlyTouchedChanged(before, after, edit);
            References kept = referencesOf(map);
            if (keepsReferences(edit)) expectNoneBroken(named, kept);
            if (testing::Test::HasFailure()) return;  // the first fault tells, the rest only follows
            if (edit.lane >= 0) {
                const auto old = std::find_if(roads.begin(), roads.end(), [&](const Road& r) { return r.id == edit.roads[0]; });
                const Road& road = *map.road(edit.roads[0]);
                expectOtherLanesKept(old->profile, road.profile, edit, map.roadCurve(road).length);
            }
            if (testing::Test::HasFailure()) return;
            roads = map.roads;
            before = std::move(after);
            named = std::move(kept);
        }
    }
    for (int kind = 0; kind < MapEdit::kKindCount; ++kind) EXPECT_GT(done[kind], 20) << "kind of edit " << kind;
}

}  // namespace
