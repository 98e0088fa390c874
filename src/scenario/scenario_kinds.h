#pragma once
// The ready-made scenarios: what each shows, and what the road must offer for it.

#include <string_view>

enum class ScenarioKind : int {
    RearEnd,
    CutIn,
    LaneChange,
    Merging,
    CrossingPedestrian,
    SuddenPedestrian,
    Oncoming,
    WrongWay,
    Emergency,
    RedLight,
    StopSign,
    UnprotectedLeft,
    Roundabout,
    HighwayMerge,
    HighwayExit,
    Overtaking,
    FollowLead,
    // Emergency-braking tests, by the names that Euro NCAP gives them.
    Ccrs,
    Ccrm,
    Ccrb,
    Cpna,
    Cpfa,
    Cpla,
    Cbla,
};
inline constexpr int kScenarioKindCount = 24;

struct ScenarioKindInfo {
    const char* id;  // stored in `Scenario::kind`, and typed on the command line
    const char* name;
    const char* description;
    const char* requirement;  // completes "It needs ..."
    bool ncap;
};
const ScenarioKindInfo& scenarioKindInfo(ScenarioKind kind);

// False, and `kind` as it was, when no kind has the id.
bool scenarioKindFromId(std::string_view id, ScenarioKind& kind);
