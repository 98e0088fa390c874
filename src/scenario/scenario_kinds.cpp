#include "scenario/scenario_kinds.h"

#include <algorithm>
#include <iterator>

namespace {

constexpr ScenarioKindInfo kInfo[] = {
    {"rear-end", "Rear-end", "The vehicle ahead brakes hard to a stop.", "a lane with 110 m ahead", false},
    {"cut-in", "Cut-in", "A vehicle in the next lane changes into the ego's lane just ahead of it.",
     "two lanes in the same direction", false},
    {"lane-change", "Lane change", "The ego changes lane in front of a faster vehicle in the target lane.",
     "two lanes in the same direction", false},
    {"merging", "Merging", "A vehicle whose lane ends merges into the next lane.",
     "two lanes in the same direction (ideally one ending)", false},
    {"crossing-pedestrian", "Crossing pedestrian", "A pedestrian crosses the road ahead.", "a road with 90 m ahead", false},
    {"sudden-pedestrian", "Pedestrian suddenly enters", "A pedestrian runs into the road close in front of the ego.",
     "a road with 65 m ahead", false},
    {"oncoming", "Oncoming vehicle", "A vehicle comes the other way in the opposite lane.", "a two-way road with 170 m ahead",
     false},
    {"wrong-way", "Wrong-way vehicle", "A vehicle drives towards the ego in the ego's own lane.", "a lane with 190 m ahead",
     false},
    {"emergency", "Emergency vehicle", "An emergency vehicle comes up fast from behind; the ego makes way.",
     "a lane with 50 m behind", false},
    {"red-light", "Traffic-light violation", "A vehicle on a crossing road runs the red light as the ego crosses.",
     "a signal-controlled junction ahead", false},
    {"stop-sign", "Stop-sign violation", "A vehicle drives through its stop sign as the ego crosses.",
     "a junction ahead where a road has a stop sign", false},
    {"unprotected-left", "Unprotected left turn", "The ego turns left across an oncoming vehicle.",
     "a junction ahead with a left turn and an opposite road", false},
    {"roundabout", "Roundabout conflict", "A vehicle enters the roundabout as the ego reaches it.", "a roundabout ahead", false},
    {"highway-merge", "Highway merge", "The ego joins the motorway from an entrance ramp beside a vehicle on it.",
     "an entrance ramp ahead (Lanes > Ramps)", false},
    {"highway-exit", "Highway exit", "The ego leaves the motorway at an exit while a vehicle carries on beside it.",
     "an exit ramp ahead (Lanes > Ramps)", false},
    {"overtaking", "Overtaking", "The ego overtakes a slower vehicle and pulls back in.",
     "a second lane to overtake in (same or opposite direction)", false},
    {"follow-lead", "Follow a slower vehicle", "The ego closes up on a slower vehicle and keeps a two-second gap.",
     "a lane with 230 m ahead", false},
    {"ncap-ccrs", "AEB car-to-car rear, stationary (CCRs)",
     "The ego approaches a stationary target car: ego 10 - 80 km/h, overlap 100 % / 50 %.", "a lane with 140 m ahead", true},
    {"ncap-ccrm", "AEB car-to-car rear, moving (CCRm)",
     "The ego approaches a target driving at 20 km/h: ego 30 - 80 km/h, overlap 100 % / 50 %.", "a lane with 260 m ahead", true},
    {"ncap-ccrb", "AEB car-to-car rear, braking (CCRb)", "Both at 50 km/h; the target brakes at 2 or 6 m/s^2, 12 or 40 m ahead.",
     "a lane with 260 m ahead", true},
    {"ncap-cpna", "AEB pedestrian, near side (CPNA)",
     "An adult walks out from the near side at 5 km/h into the car's path (25 % / 75 %): ego 20 - 60 km/h.",
     "a road with 80 m ahead", true},
    {"ncap-cpfa", "AEB pedestrian, far side (CPFA)",
     "An adult runs out from the far side at 6.5 km/h into the car's path (50 %): ego 20 - 60 km/h.", "a road with 80 m ahead",
     true},
    {"ncap-cpla", "AEB pedestrian, longitudinal (CPLA)",
     "An adult walks ahead along the lane at 5 km/h (25 % / 50 %): ego 20 - 60 km/h.", "a lane with 160 m ahead", true},
    {"ncap-cbla", "AEB cyclist, longitudinal (CBLA)",
     "A cyclist rides ahead along the lane at 15 km/h (25 % / 50 %): ego 25 - 60 km/h.", "a lane with 160 m ahead", true},
};
static_assert(std::size(kInfo) == kScenarioKindCount);

}  // namespace

const ScenarioKindInfo& scenarioKindInfo(ScenarioKind kind) {
    return kInfo[std::clamp(static_cast<int>(kind), 0, kScenarioKindCount - 1)];
}

bool scenarioKindFromId(std::string_view id, ScenarioKind& kind) {
    for (int i = 0; i < kScenarioKindCount; ++i) {
        if (id != kInfo[i].id) continue;
        kind = static_cast<ScenarioKind>(i);
        return true;
    }
    return false;
}
