/*
 * Sends small scenario texts through scenarioFromJson and back through scenarioToJson, and
 * compares one spot of the result as text. Reading fills in defaults, pulls numbers into their
 * range and turns older forms into the present one, while values of a wrong type throw. A last
 * test asks that the fingerprint change with a value that has an effect, and stay the same
 * otherwise.
 */
#include "document/scenario_json.h"

#include <gtest/gtest.h>

#include <nlohmann/json.hpp>

#include "document/map_json.h"

using nlohmann::json;

TEST(ScenarioJson, TakesDefaultsAndRepairsWhatItCan) {
    // Numbers out of range go to the nearest bound: friction 3 becomes 1.5, cloud 12 becomes 8,
    // wetness -1 becomes 0. A date or wind with too few entries is replaced as a whole. An event's
    // own trigger 5 with value 40 turns into a condition of kind 2 in "when".
    const struct {
        const char *scenario, *where, *expected;
    } cases[] = {
        {"{}", "", R"({"actors":[],"duration":30.0,"events":[],"kind":"","name":"Scenario"})"},
        {R"({"environment":{}})", "/environment",
         R"({"animate":false,"cloud":0,"date":[2026,6,21],"fog":0.0,"friction":1.0,"hour":12.0,"precip":0,"precipRate":0.0,)"
         R"("temperature":20.0,"wetness":0,"wind":[0.0,0.0]})"},
        {R"({"environment":{"date":[2026,1],"wind":[3],"friction":3,"cloud":12,"wetness":-1}})", "/environment",
         R"({"animate":false,"cloud":8,"date":[2026,6,21],"fog":0.0,"friction":1.5,"hour":12.0,"precip":0,"precipRate":0.0,)"
         R"("temperature":20.0,"wetness":0,"wind":[0.0,0.0]})"},
        {R"({"actors":[{"control":5,"kind":9,"speed":4,"route":7}]})", "/actors/0",
         R"({"control":1,"ego":false,"kind":7,"lane":-1,"lateral":0.0,"name":"NPC","reverse":false,"road":0,)"
         R"("route":[{"lane":-1,"lateral":0.0,"road":0,"s":0.0}],"s":0.0,"speed":4.0})"},
        {R"({"events":[{"trigger":5,"value":40,"other":2,"action":5}]})", "/events/0",
         R"({"action":5,"actor":0,"duration":2.0,"gap":20.0,"lane":-1,"other":2,"road":0,"target":0.0,"timeGap":false,)"
         R"("when":[{"kind":2,"other":2,"subject":-1,"value":40.0}]})"},
        {R"({"events":[{"delay":-1,"gap":35,"when":[{"kind":20,"step":4,"at":{"lane":3}}]}]})", "/events/0",
         R"({"action":0,"actor":0,"duration":2.0,"lane":-1,"road":0,"target":0.0,)"
         R"("when":[{"end":false,"event":-1,"kind":12,"other":0,"subject":-1,"value":2.0}]})"},
        {R"({"events":[{"when":[{"kind":3,"greater":true},{"kind":6,"greater":true},{"kind":3,"above":true}]}]})",
         "/events/0/when",
         R"([{"kind":3,"other":0,"subject":-1,"value":2.0},{"greater":true,"kind":6,"other":0,"subject":-1,"value":2.0},)"
         R"({"above":true,"greater":true,"kind":3,"other":0,"subject":-1,"value":2.0}])"},
        // Maps of 26 December 2026 have no "above", but these keys beside "greater".
        {R"({"events":[{"when":[{"kind":4,"greater":true,"rising":true}]}]})", "/events/0/when/0/above", "true"},
        {R"({"events":[{"when":[{"kind":4,"greater":true,"centres":true}]}]})", "/events/0/when/0/above", "true"},
        {R"({"events":[{"action":8,"path":[[1,2,3,4]]}]})", "/events/0/path", "[[1.0,2.0,3.0]]"},
        {R"({"criteria":[{}]})", "/criteria/0", R"({"actor":-1,"kind":0,"value":1.5})"},
        {R"({"params":[{"list":[1,true,2.5]}]})", "/params/0/list", "[1.0,1.0,2.5]"},
        {R"({"params":[{}]})", "/bindings", "[]"},
        {R"({"bindings":[{}]})", "/bindings", "null"},
    };
    for (const auto& c : cases) {
        const json written = scenarioToJson(scenarioFromJson(json::parse(c.scenario)));
        // The dump sorts its keys and prints floats with a decimal point, so 0 and 0.0 also tell
        // the types apart. A place that was not written reads as null, as with bindings that have
        // no params.
        EXPECT_EQ(c.expected, written.value(json::json_pointer(c.where), json()).dump()) << c.scenario;
    }
}

TEST(ScenarioJson, RefusesWhatIsNoScenario) {
    // A path point of two coordinates is refused, though a fourth one is merely dropped; a list
    // takes true as 1.0 but no string.
    for (const char* scenario :
         {"3", R"({"actors":[1]})", R"({"traffic":null})", R"({"events":[{"action":8,"path":[[1,2]]}]})",
          R"({"params":[{"list":["1"]}]})", R"({"tags":[1]})", R"({"duration":null})", R"({"environment":{"animate":1}})"})
        EXPECT_THROW(scenarioFromJson(json::parse(scenario)), json::exception) << scenario;
}

TEST(ScenarioJson, FingerprintFollowsOnlyWhatPlaysAPart) {
    Scenario scenario;
    scenario.events.emplace_back().gap = 35;
    const std::string before = scenarioFingerprint(scenario);
    scenario.events[0].gap = 36;  // of an event that keeps no gap
    EXPECT_EQ(before, scenarioFingerprint(scenario));
    // An event without an action writes its target but not its gap, so this change must show.
    scenario.events[0].target = 5;
    EXPECT_NE(before, scenarioFingerprint(scenario));
}
