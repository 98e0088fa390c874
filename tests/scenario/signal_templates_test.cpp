// The first road of the maps comes from the west, the others follow clockwise.

#include "scenario/signal_templates.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "scenario/signal_check.h"
#include "scenario/signal_controller.h"
#include "support/lane_geometry.h"
#include "support/maps.h"

namespace {

SignalProgram made(const Network& map, SignalTemplate kind, float green = 25) {
    return makeSignalProgram(map, laneGeometry(map), map.nodes.front().id, kind, green);
}

// Gives "name duration states" for each stage, with one letter per group. `%g` prints 25 without
// decimals, and text beyond the buffer of 80 characters is cut off.
std::vector<std::string> stagesOf(const SignalProgram& program) {
    std::vector<std::string> stages;
    for (const SignalStage& stage : program.stages) {
        std::string states;
        for (const SignalState state : stage.states) states += "R-GAFO"[int(state)];
        char text[80];
        std::snprintf(text, sizeof text, "%s %g %s", stage.name.c_str(), stage.duration, states.c_str());
        stages.push_back(text);
    }
    return stages;
}

}  // namespace

TEST(SignalTemplates, AxisByAxis) {
    const SignalProgram program = made(crossingMap(), SignalTemplate::TwoPhases);
    EXPECT_EQ((std::vector<std::string>{"West/East green 25 GR", "West/East amber 3 AR", "All red 2 RR",
                                        "North/South green 25 RG", "North/South amber 3 RA", "All red 2 RR"}),
              stagesOf(program));
    EXPECT_EQ(60, cycleLength(program));
}

TEST(SignalTemplates, TheRoadThroughATeeIsTheMainOne) {
    Network map = crossingMap();
    map.removeRoad(map.roads[0].id, true);  // north, east, south
    const SignalProgram program = made(map, SignalTemplate::ActuatedSideRoad);
    // The 25 s asked for are not used as they are: the main road gets 30 and the side road 15.
    EXPECT_EQ((std::vector<std::string>{"North/South green 30 GR", "North/South amber 3 AR", "All red 2 RR", "East green 15 RG",
                                        "East amber 3 RA", "All red 2 RR"}),
              stagesOf(program));
    EXPECT_TRUE(program.stages[3].actuated);
    ASSERT_EQ(1u, program.detectors.size());
    // Index 1 is the east here, since removing the first road moved the others up.
    EXPECT_EQ(map.roads[1].id, program.detectors[0].road);
    EXPECT_EQ(std::vector{0}, program.stages[3].detectors);
}

TEST(SignalTemplates, WalkersGetAcrossTheWidestRoad) {
    // At 1.2 m/s, 8 m take 6.7 s, rounded up to 7, and 14 m take 11.7 s, rounded up to 12.
    const struct {
        int lanes;
        float clearance;            // s
    } cases[] = {{2, 7}, {4, 12}};  // 7 m count as 8; 14 m
    for (const auto& c : cases) {
        Network map = crossingMap();
        for (Road& road : map.roads) road.profile = lanesProfile({-1, 1});
        // One road of four is widened, and the clearance has to follow that one because the
        // walkers cross all roads in the same stage.
        if (c.lanes == 4) map.roads[2].profile = lanesProfile({-1, -1, 1, 1});
        const SignalProgram program = made(map, SignalTemplate::PedestrianPhase);
        ASSERT_EQ(9u, program.stages.size());
        EXPECT_EQ("Walk amber", program.stages[7].name);
        EXPECT_EQ(c.clearance, program.stages[7].duration);
    }
}

// Every template is safe from the start, on either side of the road; only the permissive turns are left to the drivers.
TEST(SignalTemplates, GiveProgramsWithoutProblems) {
    Network fork = crossingMap(2);  // who comes from the east and bears off to the left goes almost straight on
    fork.addRoad(fork.addNode({-90, 0, 42}), fork.nodes.front().id, fork.roads[0].profile);
    // `map` is a copy, so that each program can be stored in its node, where the check reads it.
    // Here a warning fails the test just as an error does.
    for (Network map : {crossingMap(3), crossingMap(4), crossingMap(5), mirrored(crossingMap(4)), fork, mirrored(fork)})
        for (int kind = 0; kind < kSignalTemplateCount; ++kind) {
            map.nodes.front().program = made(map, SignalTemplate(kind), 10);
            for (const SignalIssue& issue : signalIssues(map, laneGeometry(map), map.nodes.front().id))
                ADD_FAILURE() << map.roads.size() << " roads, " << signalTemplateName(SignalTemplate(kind)) << ": " << issue.text;
        }
}

TEST(SignalTemplates, TheTurnAcrossOncomingTrafficIsProtected) {
    // In the mirrored map traffic keeps to the other side, so the right turn is the one that
    // crosses the oncoming traffic. U-turns cross it too and share the group.
    const struct {
        Network map;
        const char* name;
        int turns;
    } cases[] = {{crossingMap(), "West/East left", kTurnLeft | kTurnU},
                 {mirrored(crossingMap()), "West/East right", kTurnRight | kTurnU}};
    for (const auto& c : cases) {
        const SignalProgram program = made(c.map, SignalTemplate::ProtectedTurns, 10);
        ASSERT_EQ(4u, program.groups.size());
        EXPECT_EQ(c.name, program.groups[0].name);
        EXPECT_EQ(c.turns, program.groups[0].turns);
        EXPECT_EQ(8, program.stages[0].duration);
    }
}

TEST(SignalTemplates, TheOffsetOfTheOldProgramStays) {
    Network map = crossingMap();
    // The program is otherwise empty; its offset alone has to survive when a template replaces it.
    map.nodes.front().program.offset = 12;
    EXPECT_EQ(12, made(map, SignalTemplate::OneApproach).offset);
    // An unknown node gives a program without stages.
    EXPECT_TRUE(makeSignalProgram(map, laneGeometry(map), 999, SignalTemplate::TwoPhases, 25).stages.empty());
}

// One-way streets: the north only leads out, and from the west nobody can turn left.
TEST(SignalTemplates, NobodyWaitsForAGreenThatNobodyUses) {
    Network map = crossingMap();
    // At -1 the traffic lanes lead away from the junction, so nobody arrives on this road. Lanes
    // without a direction keep their 0 and do not become traffic lanes.
    for (Lane& lane : map.roads[1].profile.lanes) lane.dir = lane.dir ? -1 : 0;
    for (Lane& lane : map.roads[3].profile.lanes) lane.dir = lane.dir ? -1 : 0;
    Node& node = map.nodes.front();
    // Bans the left turns from west to north and from east to south; the loop below adds the
    // U-turns of both roads. That leaves nothing for a protected turn to serve, so no stage may be
    // named after one.
    node.banned = {{map.roads[0].id, map.roads[1].id}, {map.roads[2].id, map.roads[3].id}};
    for (const auto& [from, to] : {std::pair(0, 0), {2, 2}}) node.banned.push_back({map.roads[from].id, map.roads[to].id});
    for (int kind = 0; kind < kSignalTemplateCount; ++kind) {
        const SignalProgram program = made(map, SignalTemplate(kind));
        for (const SignalStage& stage : program.stages) EXPECT_EQ(std::string::npos, stage.name.find("North")) << stage.name;
        for (const SignalStage& stage : program.stages) EXPECT_EQ(std::string::npos, stage.name.find("left")) << stage.name;
        // Has to be stored before the check, which reads the program from the node. Of the
        // warnings, just those about a group that controls no movement count as failures here.
        node.program = program;
        for (const SignalIssue& issue : signalIssues(map, laneGeometry(map), node.id))
            if (issue.error || issue.text.find("controls no") != std::string::npos) ADD_FAILURE() << kind << ": " << issue.text;
    }
    // The walkers' group comes last. The northern and southern roads bring no traffic in, but what
    // leaves by them still has to be stopped for walkers.
    EXPECT_EQ("Crossings North/South", made(map, SignalTemplate::PedestrianPhase).groups.back().name) << "people still cross it";
    const std::vector<SignalPhase> phases = phasePerApproach(map, laneGeometry(map), node.id);
    // Just the west and the east bring traffic in, in that order, so the second phase belongs to
    // the east.
    ASSERT_EQ(2u, phases.size());
    EXPECT_EQ(std::vector{map.roads[2].id}, phases[1].roads);
}
