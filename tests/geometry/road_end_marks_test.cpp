#include <gtest/gtest.h>

#include <cmath>

#include "support/geometry_checks.h"
#include "support/maps.h"
#include "support/road_build.h"

namespace {

void paintStart(RoadBuild& build) { paintRoadEnd(build, true); }
void paintEnd(RoadBuild& build) { paintRoadEnd(build, false); }

std::vector<int> arrowsAtEnd(const Network& map) {
    std::vector<int> kinds;
    for (const MarkTag& tag : tagsOf(buildPhases(map, {paintEnd}), MarkKind::Arrow)) kinds.push_back(tag.decal);
    return kinds;
}

}  // namespace

TEST(RoadEndMarks, FollowTheJunctionsControl) {
    const struct {
        JunctionControl control;
        size_t stop, giveWay, text, arrows;
    } cases[] = {
        {JunctionControl::Priority, 1, 0, 0, 1},     {JunctionControl::Signals, 1, 0, 0, 1},
        {JunctionControl::AllWayStop, 1, 0, 1, 0},   {JunctionControl::Yield, 0, 1, 0, 1},
        {JunctionControl::Uncontrolled, 0, 0, 0, 0}, {JunctionControl::Roundabout, 0, 1, 0, 0},
    };
    Network map = straightRoadMap(lanesProfile({-1, 1}));
    for (const auto& c : cases) {
        map.node(map.roads.front().b)->control = c.control;
        const MeshData mesh = buildPhases(map, {paintEnd});
        const char* name = junctionControlName(c.control);
        EXPECT_EQ(tagsOf(mesh, MarkKind::StopLine).size(), c.stop) << name;
        EXPECT_EQ(tagsOf(mesh, MarkKind::YieldLine).size(), c.giveWay) << name;
        EXPECT_EQ(tagsOf(mesh, MarkKind::Text).size(), c.text) << name;
        EXPECT_EQ(tagsOf(mesh, MarkKind::Arrow).size(), c.arrows) << name;
        EXPECT_EQ(tagsOf(mesh, MarkKind::Crosswalk).size(), 1u) << name;
    }
}

// They stood across the priority road, too, and a rule that the user chose changed nothing on the road.
TEST(RoadEndMarks, LinesStopWhoHasToWait) {
    Network map = crossingMap(4);
    map.removeRoad(map.roads[0].id, true);  // north, east, south
    GeoCache geometry = builtFrom(map);
    const auto lines = [&] {
        std::string found;
        for (const Road& road : map.roads) {
            const MeshData& mesh = geometry.road(road.id)->mesh;
            found += !tagsOf(mesh, MarkKind::StopLine).empty() ? 's' : !tagsOf(mesh, MarkKind::YieldLine).empty() ? 'y' : '-';
        }
        return found;
    };
    EXPECT_EQ(lines(), "-y-");
    map.nodes[0].rules = {{map.roads[1].id, Node::Rule::Stop}};
    geometry.dirtyNodes.insert(map.nodes[0].id);
    geometry.update(map);
    EXPECT_EQ(lines(), "-s-");
    map.nodes[0].rules = {{map.roads[1].id, Node::Rule::Priority}};
    geometry.dirtyNodes.insert(map.nodes[0].id);
    geometry.update(map);
    EXPECT_EQ(lines(), "y-y") << "the other roads follow";
    for (Road& road : map.roads) road.stopLineA = road.stopLineB = false;
    geometry.allDirty = true;
    geometry.update(map);
    EXPECT_EQ(lines(), "---");
}

TEST(RoadEndMarks, LieOnTheLanesThatArrive) {
    const Network map = straightRoadMap(lanesProfile({-1, 1}));
    const MeshData mesh = buildPhases(map, {paintStart, paintEnd});
    const auto lines = tagsOf(mesh, MarkKind::StopLine), crosswalks = tagsOf(mesh, MarkKind::Crosswalk);
    ASSERT_EQ(lines.size(), 2u);
    ASSERT_EQ(crosswalks.size(), 2u);

    const Box atA = boundsOf(mesh, lines[0]), atB = boundsOf(mesh, lines[1]);
    EXPECT_LT(glm::distance(atA.lo, glm::vec3(3.98f, 0, -3.4f)), 0.001f);  // behind the crosswalk, on the left lane
    EXPECT_LT(glm::distance(atA.hi, glm::vec3(4.42f, 0, -0.1f)), 0.001f);
    EXPECT_LT(glm::distance(atB.lo, glm::vec3(95.58f, 0, 0.1f)), 0.001f);
    const Box crosswalk = boundsOf(mesh, crosswalks[1]);
    EXPECT_LT(glm::distance(crosswalk.lo, glm::vec3(96.4f, 0, -3.2f)), 0.001f);
    EXPECT_LT(glm::distance(crosswalk.hi, glm::vec3(99.4f, 0, 3.2f)), 0.001f);
}

TEST(RoadEndMarks, CrosswalksHaveWholeStripesFromKerbToKerb) {
    for (const float width : {2.75f, 3.f, 3.25f, 3.5f}) {
        for (const std::vector<int>& dirs : {std::vector{1}, {-1, 1}, {1, 1, 1}}) {
            Profile profile = lanesProfile(dirs);
            for (Lane& lane : profile.lanes) lane.width = width;
            const MeshData mesh = buildPhases(straightRoadMap(profile), {paintEnd});
            const MarkTag tag = tagsOf(mesh, MarkKind::Crosswalk).front();
            const Box box = boundsOf(mesh, tag);
            const float stripes = (box.hi.z - box.lo.z + tag.gap) / (tag.dash + tag.gap);
            EXPECT_NEAR(stripes, std::round(stripes), 0.001f) << dirs.size() << " lanes of " << width << " m";
            EXPECT_NEAR(tag.dash, 0.55f, 0.2f);
        }
    }
}

TEST(RoadEndMarks, CrosswalksLieOnARoadThatLevelsOut) {
    Network map = straightRoadMap(lanesProfile({-1, 1}));
    map.roads[0].ctrl = {{98.9f, 14, 0}};
    map.node(map.roads[0].b)->pos.y = 14;
    const MeshData mesh = buildPhases(map, {paintEnd});
    const Curve curve = map.roadCurve(map.roads[0]);
    const MarkTag tag = tagsOf(mesh, MarkKind::Crosswalk).front();
    float sunk = 0;
    for (size_t i = 0; i + 2 < mesh.markIndices.size(); i += 3) {
        glm::vec3 middle(0);
        for (size_t k = i; k < i + 3; ++k) middle += mesh.markVerts[mesh.markIndices[k]].pos / 3.f;
        const float s = curve.closest(middle);
        if (s > tag.s0 && s < tag.s1) sunk = std::max(sunk, curve.at(s).pos.y - middle.y);
    }
    EXPECT_LT(sunk, 0.01f);
}

TEST(RoadEndMarks, RaisedAndNarrowLanesDivideTheBands) {
    Profile profile = lanesProfile({1, 0, 1, 1});
    profile.lanes[1].type = LaneType::Median;
    profile.lanes[1].height = 0.15f;
    const MeshData mesh = buildPhases(straightRoadMap(profile), {paintEnd});
    const auto lines = tagsOf(mesh, MarkKind::StopLine);
    ASSERT_EQ(lines.size(), 2u);
    EXPECT_EQ(lines[0].lane, 0);
    EXPECT_EQ(lines[1].lane, -1);  // two lanes share it
    EXPECT_EQ(tagsOf(mesh, MarkKind::Crosswalk).size(), 2u);
}

// A pocket between two lanes that is there at the road's other end only.
TEST(RoadEndMarks, ClosedLanesDivideNothing) {
    Profile profile = lanesProfile({-1, 1, 1});
    addClosedLane(profile, 2);
    const MeshData mesh = buildPhases(straightRoadMap(profile), {paintEnd});
    EXPECT_EQ(tagsOf(mesh, MarkKind::StopLine).size(), 1u);
    EXPECT_EQ(tagsOf(mesh, MarkKind::Crosswalk).size(), 1u);
}

TEST(RoadEndMarks, CrosswalksLeadOverTheCarriagewayOnly) {
    Profile profile = lanesProfile({0, 0, -1, 1, 0});
    profile.lanes[0].type = profile.lanes[4].type = LaneType::Verge;
    profile.lanes[1].type = LaneType::Sidewalk;  // all as low as the lanes, as many files have it
    const MeshData mesh = buildPhases(straightRoadMap(profile), {paintEnd});
    const auto crosswalks = tagsOf(mesh, MarkKind::Crosswalk);
    ASSERT_EQ(crosswalks.size(), 1u);
    const Box crosswalk = boundsOf(mesh, crosswalks[0]);
    EXPECT_NEAR(crosswalk.hi.z - crosswalk.lo.z, 2 * 3.5f - 0.6f, 0.01f);
}

TEST(RoadEndMarks, ShortRoadsKeepOnlyTheirLines) {
    const struct {
        float length;
        bool crosswalks, arrows;
    } cases[] = {{8, false, false}, {30, true, false}, {31, true, true}};
    for (const auto& c : cases) {
        const MeshData mesh = buildPhases(straightRoadMap(lanesProfile({-1, 1}), c.length), {paintStart, paintEnd});
        EXPECT_EQ(tagsOf(mesh, MarkKind::Crosswalk).size(), c.crosswalks ? 2u : 0u) << c.length;
        EXPECT_EQ(tagsOf(mesh, MarkKind::Arrow).size(), c.arrows ? 2u : 0u) << c.length;
    }
}

TEST(RoadEndMarks, ArrowsShowWhatWasSetForTheirLane) {
    const struct {
        int turns;
        DecalKind arrow;
    } cases[] = {
        {kTurnLeft, DecalKind::ArrowLeft},
        {kTurnRight, DecalKind::ArrowRight},
        {kTurnLeft | kTurnStraight | kTurnRight, DecalKind::ArrowStraightLeft},
        {kTurnStraight | kTurnRight, DecalKind::ArrowStraightRight},
        {kTurnU, DecalKind::ArrowStraight},
    };
    for (const auto& c : cases) {
        Profile profile = lanesProfile({1});
        profile.lanes[0].turns = static_cast<uint8_t>(c.turns);
        EXPECT_EQ(arrowsAtEnd(straightRoadMap(profile)), std::vector{static_cast<int>(c.arrow)}) << c.turns;
    }
}

// An arrow never shows another turn than its lane makes; a lane without an arrow for its turns stays bare.
TEST(RoadEndMarks, ArrowsShowWhereTheirLaneLeads) {
    const auto arrowsOf = [](const Network& map, size_t road) {
        std::vector<std::pair<int, int>> turns;  // by lane
        const GeoCache geometry = builtFrom(map);
        for (const MarkTag& tag : tagsOf(geometry.road(map.roads[road].id)->mesh, MarkKind::Arrow))
            turns.emplace_back(tag.lane, tag.turns);
        return turns;
    };
    using Turns = std::vector<std::pair<int, int>>;
    Network map = crossingMap(3);  // from the west, the north-east and the south-east
    map.nodes[2].pos = {100, 0, 0};
    map.nodes[3].pos = {0, 0, 100};
    EXPECT_EQ(arrowsOf(map, 0), (Turns{{2, kTurnStraight | kTurnRight}}));
    EXPECT_EQ(arrowsOf(map, 2), Turns{}) << "left and right have no arrow together";
    map.nodes[0].banned = {{map.roads[2].id, map.roads[0].id}};
    EXPECT_EQ(arrowsOf(map, 2), (Turns{{2, kTurnRight}}));
    map.nodes[0].manualLinks = true;
    map.nodes[0].links = {{map.roads[0].id, map.roads[2].id, 2, 1}};
    EXPECT_EQ(arrowsOf(map, 0), (Turns{{2, kTurnRight}}));
    EXPECT_EQ(arrowsOf(map, 1), Turns{});

    map = crossingMap();
    for (Road& road : map.roads) road.profile = builtinProfile("Bus corridor");
    EXPECT_EQ(arrowsOf(map, 0),
              (Turns{{4, kTurnLeft | kTurnStraight}, {4, kTurnStraight | kTurnRight}, {5, kTurnStraight | kTurnRight}}))
        << "cars turn every way beside the bus lane";
}
