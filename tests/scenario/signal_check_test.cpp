// A safe program of two phases, spoilt in one way at a time. Group 0 releases the roads from the west (1) and the east (3), group
// 1 those from the north (2) and the south (4).

#include "scenario/signal_check.h"

#include <gtest/gtest.h>

#include <functional>

#include "scenario/signal_templates.h"
#include "support/lane_geometry.h"
#include "support/maps.h"

namespace {

constexpr SignalState R = SignalState::Red, G = SignalState::Green, A = SignalState::Amber;

// Holds its own map, with `node` and `program` as references into it. Members are initialised in
// the order they are declared, so `map` has to stay first. A copy would still refer to the map of
// the object it was copied from, so each case builds a new one.
struct Spoilt {
    Network map = crossingMap();
    Node& node = map.nodes.front();
    SignalProgram& program = node.program;

    // The template gives six stages: green 25, amber 3 and all red 2 for group 0, then the same
    // for group 1, 60 s in all. The tests rely on these indices, for instance on stage 2 being all
    // red.
    Spoilt() { program = makeSignalProgram(map, laneGeometry(map), node.id, SignalTemplate::TwoPhases, 25); }
    // Turns an index into the id that the messages show: `road(0)` is road 3 and `road(1)` is road
    // 5.
    uint32_t road(int i) const { return map.roads[i].id; }
    // Adds the walkers as the last group and one state at the end of each stage, so that the
    // position of a state still matches its group. There must not be more states than stages, and
    // with fewer the later stages would have none for the walkers.
    void walk(std::vector<uint32_t> roads, std::vector<SignalState> states) {
        program.groups.push_back({"Walkers", SignalGroup::Kind::Pedestrians, std::move(roads), 0});
        for (size_t i = 0; i < states.size(); ++i) program.stages[i].states.push_back(states[i]);
    }
    // One line for each issue in the order of the check, severity first, so that a match at
    // position 0 tests both the severity and which issue comes first. The lane geometry is
    // computed anew here because a test may have changed the roads since the constructor ran.
    std::string issues() const {
        std::string text;
        for (const SignalIssue& issue : signalIssues(map, laneGeometry(map), node.id))
            text += (issue.error ? "Error: " : "Warning: ") + issue.text + "\n";
        return text;
    }
};

}  // namespace

TEST(SignalCheck, LongNamesCutNoSentenceShort) {
    Spoilt s;
    s.program.groups[0].name = std::string(400, 'n');
    s.program.stages[0].states = {G, G};
    EXPECT_NE(s.issues().find("are released together but their movements cross (4 point(s))."), std::string::npos);
}

TEST(SignalCheck, FindsWhatIsUnsafe) {
    // The unspoilt cycle is 60 s, of which stage 0 takes 25 and the rest 35. A first stage of 115
    // s thus gives 150 s, which raises nothing, and one of 146 s gives 181 s, which draws the
    // warning.
    const struct {
        std::function<void(Spoilt&)> spoil;
        const char* issue;  // part of the first one; empty for none
    } cases[] = {
        {[](Spoilt&) {}, ""},
        {[](Spoilt& s) { s.program.stages.clear(); }, "Error: The program has no signal groups or no stages."},
        {[](Spoilt& s) {
             s.program.stages[0].states = {G, G};
         },
         "Error: \"West/East green\": West/East and North/South are released together but their movements cross (4 point(s))."},
        {[](Spoilt& s) { s.program.groups[0].roads.push_back(s.road(1)); },
         "Error: \"West/East green\": West/East releases crossing movements of its own"},
        {[](Spoilt& s) { s.program.groups[0].turns = kTurnStraight; },
         "Error: 2 movement(s) from the West approach (road 3) belong to no signal group: they never get green."},
        {[](Spoilt& s) { s.program.groups[0].roads.push_back(77); },
         "Error: \"West/East\" refers to road 77, which no longer meets this junction."},
        {[](Spoilt& s) { s.program.stages[0].states[0] = R; }, "Warning: \"West/East\" is never green."},
        {[](Spoilt& s) { s.program.stages.erase(s.program.stages.begin() + 1); },
         "Error: West/East goes from green straight to red (\"West/East green\" to \"All red\") with no amber."},
        {[](Spoilt& s) { s.program.stages[1].duration = 0; }, "Warning: \"West/East amber\" lasts no time."},
        {[](Spoilt& s) { s.program.stages[0].actuated = true; },
         "Error: \"West/East green\" is actuated but no detector calls it: it never runs."},
        {[](Spoilt& s) { s.program.stages[0].detectors = {0}; },
         "Error: \"West/East green\" refers to a detector that does not exist."},
        {[](Spoilt& s) {
             // No stage uses this detector; its missing road is reported all the same.
             s.program.detectors.push_back({"Old", 77});
         },
         "Error: Detector \"Old\" is on road 77, which no longer meets this junction."},
        {[](Spoilt& s) { s.program.stages[0].duration = 115; }, ""},  // a cycle of 150 s
        {[](Spoilt& s) { s.program.stages[0].duration = 146; }, "Warning: The cycle is 181 s"},
        {[](Spoilt& s) { s.program.enabled = false, s.program.stages.clear(); }, ""},
    };
    for (const auto& c : cases) {
        Spoilt spoilt;
        c.spoil(spoilt);
        const std::string issues = spoilt.issues();
        // An empty string is found at position 0 of any text, so this line proves nothing for the
        // cases without an issue. The next one does: it wants the text to be empty exactly when no
        // issue is expected.
        EXPECT_EQ(0u, issues.find(c.issue)) << "expected: " << c.issue << "\nfound: " << issues;
        EXPECT_EQ(!*c.issue, issues.empty()) << issues;
    }
}

TEST(SignalCheck, WalkersAndTraffic) {
    // The states are those of the walkers, one per stage. Stage 2 is an all red of 2 s, while 7.0
    // m at 1.2 m/s take 5.8 s, rounded up to 6. In the last case they walk in stages 2 and 5,
    // which do not touch, so their times are not added up.
    const struct {
        int road;
        std::vector<SignalState> states;
        const char* issue;
    } cases[] = {
        // Over the northern road while the traffic from west and east turns into it.
        {1,
         {G, A, A, R, R, R},
         "Warning: \"West/East green\": Walkers walk across road 5 while 2 turning movement(s) cross them"},
        {0, {G, A, A, R, R, R}, "Error: \"West/East green\": Walkers walk across road 3 while its traffic goes straight"},
        {1, {R, R, G, R, R, R}, "Warning: Walkers: 2 s of walk and clearance, but crossing 7.0 m at 1.2 m/s takes 6 s."},
        {1, {R, R, G, R, R, G}, "Warning: Walkers: 2 s"},
    };
    for (const auto& c : cases) {
        Spoilt spoilt;
        spoilt.walk({spoilt.road(c.road)}, c.states);
        EXPECT_EQ(0u, spoilt.issues().find(c.issue)) << "expected: " << c.issue << "\nfound: " << spoilt.issues();
    }

    // Traffic that leaves straight over a crossing is as dangerous as what arrives there.
    Spoilt leaving;
    // With its lanes turned round the northern road only leads away from the junction, so what
    // meets the walkers there in stage 3 is the straight traffic from the south.
    for (Lane& lane : leaving.map.roads[1].profile.lanes) lane.dir = -1;
    leaving.walk({leaving.road(1)}, {R, R, R, G, A, R});
    EXPECT_NE(std::string::npos, leaving.issues().find("goes straight through the crossing")) << leaving.issues();

    // A walk that runs over the end of the cycle is one walk.
    Spoilt around;
    // The all red stage is copied to the front, which makes seven stages and lets the walk start
    // in the last one and go on in the first. Joined, it has 8 + 2 = 10 s, enough for the 6 s
    // needed; the first stage alone would be too short and raise a warning.
    around.program.stages = {around.program.stages[2], around.program.stages[0], around.program.stages[1],
                             around.program.stages[2], around.program.stages[3], around.program.stages[4],
                             around.program.stages[5]};
    around.program.stages[6].duration = 8;
    // Has to follow the change of the stages, since it appends one state to each of the seven.
    around.walk({around.road(1)}, {G, R, R, R, R, R, G});
    EXPECT_EQ("", around.issues());
}

TEST(SignalCheck, WalkersCrossFromKerbToKerb) {
    using enum LaneType;
    // Two driving lanes make 7.0 m. Outer sidewalks and verges add nothing, whereas parking and
    // bike lanes count (4.3 m together), as does a median between the driving lanes (2 m).
    const struct {
        std::vector<LaneType> lanes;
        const char* width;
        float widening = 0;  // m, of the third lane on the way to the junction
    } cases[] = {
        {{Driving, Driving}, "crossing 7.0 m"},
        {{Sidewalk, Driving, Driving, Verge}, "crossing 7.0 m"},
        {{Sidewalk, Driving, Driving, Sidewalk}, "crossing 8.0 m", 1},
        {{Sidewalk, Parking, Driving, Driving, Bike, Sidewalk}, "crossing 11.3 m"},
        {{Sidewalk, Driving, Median, Driving, Sidewalk}, "crossing 9.0 m"},  // one green for all of it
    };
    // The same widths are expected with all lanes at height 0, so the kerb must not be looked for
    // by height alone.
    for (const bool kerbs : {true, false})
        for (const auto& c : cases) {
            Spoilt s;
            Profile& profile = s.map.roads[1].profile;
            profile = {};
            for (const LaneType type : c.lanes)
                profile.lanes.push_back(
                    {.type = type, .width = laneInfo(type).width, .height = kerbs ? laneInfo(type).height : 0});
            profile.fixup();
            profile.addRamp(3, laneCount(profile), 50, 10, 0, c.widening, TaperShape::Smooth);
            // The 2 s of walk are too short for each of these widths on purpose: the warning about
            // that is where the width can be read.
            s.walk({s.road(1)}, {R, R, G, R, R, R});
            EXPECT_NE(std::string::npos, s.issues().find(c.width)) << c.width << ", but: " << s.issues();
        }
}
