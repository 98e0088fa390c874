#include "model/vocabulary.h"

#include <algorithm>
#include <iterator>

#include "model/lane_type.h"
#include "model/network.h"
#include "model/scenario.h"

namespace {

constexpr LaneInfo kLaneInfo[] = {
    // name, width, height, surface, tint, swatch, traffic
    {"Driving", 3.5f, 0, kMaterialPaved, {1, 1, 1}, {0.32f, 0.33f, 0.36f}, true},
    {"Parking", 2.5f, 0, kMaterialPaved, {1.08f, 1.08f, 1.1f}, {0.4f, 0.41f, 0.45f}, false},
    {"Bus", 3.5f, 0, kMaterialPaved, {1.55f, 0.62f, 0.55f}, {0.62f, 0.25f, 0.22f}, true},
    {"Bike", 1.8f, 0, kMaterialPaved, {0.7f, 1.35f, 0.8f}, {0.22f, 0.52f, 0.3f}, true},
    {"Shoulder", 1.5f, 0, kMaterialPaved, {1.12f, 1.12f, 1.12f}, {0.45f, 0.45f, 0.47f}, false},
    {"Hatched", 1.5f, 0, kMaterialPaved, {1, 1, 1}, {0.5f, 0.48f, 0.3f}, false},
    {"Median", 2, 0.15f, kMaterialGround, {0.55f, 0.72f, 0.38f}, {0.35f, 0.55f, 0.25f}, false},
    {"Sidewalk", 2.5f, 0.15f, kMaterialConcrete, {1, 1, 1}, {0.7f, 0.7f, 0.68f}, false},
    {"Verge", 1.5f, 0.1f, kMaterialGround, {0.55f, 0.72f, 0.38f}, {0.3f, 0.5f, 0.22f}, false},
    {"Barrier", 0.6f, 0.85f, kMaterialConcrete, {0.92f, 0.92f, 0.9f}, {0.85f, 0.85f, 0.82f}, false},
    {"Centre turn", 3.6f, 0, kMaterialPaved, {1, 1, 1}, {0.55f, 0.48f, 0.22f}, false},
    {"Tram", 3.2f, 0, kMaterialPaved, {0.86f, 0.86f, 0.9f}, {0.5f, 0.38f, 0.3f}, false},
};
static_assert(std::size(kLaneInfo) == kLaneTypeCount);

constexpr bool trafficFollowsFromUse() {
    for (int i = 0; i < kLaneTypeCount; ++i)
        if (kLaneInfo[i].traffic != motorOrBikeLane({.type = LaneType(i)})) return false;
    return true;
}
static_assert(trafficFollowsFromUse());

constexpr DecalInfo kDecals[] = {
    // name, place in the atlas, mirrored, rotated, length
    {"Arrow straight", {356, 582, 104, 236}, false, false, 5},
    {"Arrow right", {482, 578, 200, 246}, false, false, 5},
    {"Arrow left", {482, 578, 200, 246}, true, false, 5},
    {"Arrow straight+right", {612, 812, 296, 202}, true, true, 5},
    {"Arrow straight+left", {612, 812, 296, 202}, false, true, 5},
    {"STOP", {34, 578, 300, 160}, false, false, 2.4f},
    {"SLOW", {688, 578, 322, 156}, false, false, 2.4f},
    {"ONLY", {298, 832, 306, 172}, false, false, 2.4f},
    {"Bike", {32, 742, 236, 228}, false, false, 1.6f},
    {"Stop bar", {342, 88, 342, 54}, false, false, 0.4f},
    {"Crosswalk", {18, 150, 986, 318}, false, false, 3},
};
static_assert(std::size(kDecals) == kDecalKindCount);

constexpr BarrierInfo kBarriers[] = {
    {"Guard rail", "guardRail", "Steel W-beam on posts, facing the traffic. Roadsides and bridge edges.", 0.75f, 0.35f},
    {"Double guard rail", "guardRail", "W-beams on both sides of the posts. Medians between opposite directions.", 0.75f, 0.45f},
    {"Concrete barrier", "jerseyBarrier", "Safety-shape (New Jersey) concrete barrier. Medians, work zones, narrow shoulders.",
     0.81f, 0.6f},
    {"Bridge parapet", "wall", "A solid concrete wall at a bridge or viaduct edge.", 1.1f, 0.35f},
    {"Cable barrier", "guardRail", "Steel cables on thin posts. Wide grass medians.", 0.85f, 0.2f},
    {"Noise wall", "noiseBarrier", "A 4 m sound wall beside a motorway.", 4, 0.3f},
    {"Fence", "fence", "A 1.8 m mesh fence on posts.", 1.8f, 0.12f},
    {"Bollards", "bollard", "Posts every 1.5 m that keep vehicles out but let people through.", 0.9f, 0.2f},
};
static_assert(std::size(kBarriers) == kBarrierKindCount);

constexpr const char* kMarkingNames[] = {
    "None",          "Solid white",        "Dashed white",        "Short dash white",
    "Double white",  "Solid|dashed white", "Dashed|solid white",  "Solid yellow",
    "Dashed yellow", "Double yellow",      "Solid|dashed yellow", "Dashed|solid yellow",
};
static_assert(std::size(kMarkingNames) == kMarkingCount);

constexpr const char* kTaperNames[] = {"Smooth", "Straight", "Gentle start", "Gentle end"};
static_assert(std::size(kTaperNames) == kTaperShapeCount);

constexpr const char* kBankNames[] = {"Level", "Automatic", "Fixed slope"};
static_assert(std::size(kBankNames) == kBankModeCount);

constexpr const char* kAreaNames[] = {"Painted area", "Raised island"};
static_assert(std::size(kAreaNames) == int(Area::Kind::Island) + 1);

constexpr const char* kControlNames[] = {"Priority", "Traffic signals", "All-way stop", "Yield", "Uncontrolled", "Roundabout"};
static_assert(std::size(kControlNames) == kJunctionControlCount);

constexpr const char* kBarrierLineNames[] = {"Left edge", "Right edge", "Left curb", "Right curb", "Median", "Offset"};
static_assert(std::size(kBarrierLineNames) == kBarrierLineCount);

constexpr const char* kSignalStateNames[] = {"Red", "Red-amber", "Green", "Amber", "Flashing amber", "Off"};
static_assert(std::size(kSignalStateNames) == kSignalStateCount);

constexpr const char* kActorNames[] = {"Car",   "Truck", "Bus", "Motorbike", "Bicycle", "Pedestrian", "Emergency vehicle",
                                       "Object"};
static_assert(std::size(kActorNames) == kActorKindCount);

constexpr const char* kConditionNames[] = {
    "At time",         "Closer than", "After travelling", "Time to collision below", "Time gap below", "Relative speed", "Speed",
    "Reaches a point", "Collides",    "Stands still for", "Off the road for",        "Signal step",    "After event",
};
static_assert(std::size(kConditionNames) == kConditionKindCount);

// Of those whose name says "below".
constexpr struct {
    ScenarioCondition::Kind kind;
    const char* name;
} kAboveNames[] = {
    {ScenarioCondition::Kind::CloserThan, "Farther than"},
    {ScenarioCondition::Kind::TimeToCollision, "Time to collision above"},
    {ScenarioCondition::Kind::TimeGap, "Time gap above"},
    {ScenarioCondition::Kind::ReachesPoint, "Is away from a point"},
};

constexpr const char* kActionNames[] = {
    "Change speed",  "Change lane",    "Stop",          "Walk across", "Take road", "Keep a gap",
    "Move sideways", "Arrive in sync", "Follow a path", "Set signal",  "Disappear", "Appear",
};
static_assert(std::size(kActionNames) == kActionCount);

constexpr const char* kCriterionNames[] = {
    "No collision",      "Time to collision at least",
    "Distance at least", "Braking at most",
    "Stops before",      "Reaches",
    "Speed at most",     "Seen in time",
};
static_assert(std::size(kCriterionNames) == kCriterionKindCount);

template <typename Row, size_t N, typename Enum>
constexpr const Row& row(const Row (&table)[N], Enum value) {
    return table[std::clamp(static_cast<int>(value), 0, static_cast<int>(N) - 1)];
}

}  // namespace

const LaneInfo& laneInfo(LaneType type) { return row(kLaneInfo, type); }
const DecalInfo& decalInfo(DecalKind kind) { return row(kDecals, kind); }
const BarrierInfo& barrierInfo(BarrierKind kind) { return row(kBarriers, kind); }

const char* markingName(Marking marking) { return row(kMarkingNames, marking); }
const char* taperShapeName(TaperShape shape) { return row(kTaperNames, shape); }
const char* junctionControlName(JunctionControl control) { return row(kControlNames, control); }
const char* barrierLineName(BarrierLine line) { return row(kBarrierLineNames, line); }
const char* signalStateName(SignalState state) { return row(kSignalStateNames, state); }
const char* actorKindName(ActorKind kind) { return row(kActorNames, kind); }
const char* bankModeName(Road::Bank mode) { return row(kBankNames, mode); }
const char* areaKindName(Area::Kind kind) { return row(kAreaNames, kind); }
const char* actionName(ScenarioEvent::Action action) { return row(kActionNames, action); }
const char* criterionName(ScenarioCriterion::Kind kind) { return row(kCriterionNames, kind); }

const char* conditionName(ScenarioCondition::Kind kind, bool greater) {
    for (const auto& above : kAboveNames)
        if (greater && above.kind == kind) return above.name;
    return row(kConditionNames, kind);
}

const char* const kLightModels[] = {"light-square", "light-curved", "light-square-double", "light-curved-double"};
const char* const kTreeModels[] = {"tree_default", "tree_oak",      "tree_detailed",   "tree_cone",
                                   "tree_fat",     "tree_palmTall", "tree_pineRoundC", "plant_bushLarge"};
