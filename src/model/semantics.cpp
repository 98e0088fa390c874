#include "model/semantics.h"

#include <algorithm>
#include <initializer_list>
#include <iterator>
#include <string>

#include "model/catalog.h"
#include "model/text.h"

namespace {

constexpr SemClassInfo kClasses[] = {
    {"unlabeled", 0, {0, 0, 0}},
    {"road", 1, {128, 64, 128}},
    {"sidewalk", 2, {244, 35, 232}},
    {"building", 3, {70, 70, 70}},
    {"wall", 4, {102, 102, 156}},
    {"fence", 5, {190, 153, 153}},
    {"pole", 6, {153, 153, 153}},
    {"traffic_light", 7, {250, 170, 30}},
    {"traffic_sign", 8, {220, 220, 0}},
    {"vegetation", 9, {107, 142, 35}},
    {"terrain", 10, {152, 251, 152}},
    {"sky", 11, {70, 130, 180}},
    {"pedestrian", 12, {220, 20, 60}},
    {"rider", 13, {255, 0, 0}},
    {"car", 14, {0, 0, 142}},
    {"truck", 15, {0, 0, 70}},
    {"bus", 16, {0, 60, 100}},
    {"train", 17, {0, 80, 100}},
    {"motorcycle", 18, {0, 0, 230}},
    {"bicycle", 19, {119, 11, 32}},
    {"static", 20, {110, 190, 160}},
    {"dynamic", 21, {170, 120, 50}},
    {"other", 22, {55, 90, 80}},
    {"water", 23, {45, 60, 150}},
    {"road_line", 24, {157, 234, 50}},
    {"ground", 25, {81, 0, 81}},
    {"bridge", 26, {150, 100, 100}},
    {"rail_track", 27, {230, 150, 140}},
    {"guard_rail", 28, {180, 165, 180}},
};
static_assert(std::size(kClasses) == kSemClassCount);

constexpr char kRoadPaintUnit[] = "RL mcd/m2/lx";
constexpr char kSheetingUnit[] = "RA cd/lx/m2";

constexpr SensorMatInfo kMaterials[] = {
    // name, albedo, roughness, metallic, nir905, retroreflectivity, its unit, radar sigma0, its class, friction, candela
    {"asphalt", {0.09f, 0.09f, 0.09f}, 0.9f, 0, 0.1f, 0, "", -22, "low", 0.8f, 0},
    {"concrete", {0.36f, 0.35f, 0.33f}, 0.85f, 0, 0.3f, 0, "", -16, "low", 0.75f, 0},
    {"grass", {0.1f, 0.2f, 0.06f}, 0.95f, 0, 0.45f, 0, "", -14, "low", 0.35f, 0},
    {"soil", {0.2f, 0.16f, 0.12f}, 0.95f, 0, 0.25f, 0, "", -15, "low", 0.5f, 0},
    {"road_paint_white", {0.75f, 0.75f, 0.73f}, 0.6f, 0, 0.6f, 300, kRoadPaintUnit, -20, "low", 0.55f, 0},
    {"road_paint_yellow", {0.7f, 0.52f, 0.08f}, 0.6f, 0, 0.5f, 200, kRoadPaintUnit, -20, "low", 0.55f, 0},
    {"retroreflective_sheeting", {0.8f, 0.8f, 0.8f}, 0.3f, 0, 0.9f, 250, kSheetingUnit, 10, "high", 0, 0},
    {"galvanized_steel", {0.55f, 0.56f, 0.57f}, 0.4f, 1, 0.35f, 0, "", 5, "high", 0, 0},
    {"concrete_barrier", {0.42f, 0.41f, 0.39f}, 0.85f, 0, 0.32f, 0, "", -10, "medium", 0, 0},
    {"signal_housing", {0.04f, 0.04f, 0.04f}, 0.5f, 0, 0.05f, 0, "", 0, "medium", 0, 0},
    {"signal_lamp", {0.3f, 0.3f, 0.3f}, 0.1f, 0, 0.1f, 0, "", -5, "medium", 0, 400},
    {"foliage", {0.08f, 0.16f, 0.05f}, 0.9f, 0, 0.5f, 0, "", -12, "low", 0, 0},
    {"water", {0.02f, 0.03f, 0.04f}, 0.05f, 0, 0.02f, 0, "", -30, "specular", 0, 0},
    {"masonry", {0.3f, 0.27f, 0.24f}, 0.9f, 0, 0.3f, 0, "", -8, "medium", 0, 0},
    {"glass", {0.05f, 0.06f, 0.07f}, 0.05f, 0, 0.05f, 0, "", -5, "specular", 0, 0},
    {"vehicle_paint", {0.3f, 0.3f, 0.32f}, 0.3f, 0.5f, 0.4f, 0, "", 10, "high", 0, 0},
    {"generic", {0.3f, 0.3f, 0.3f}, 0.8f, 0, 0.3f, 0, "", -12, "medium", 0, 0},
};
static_assert(std::size(kMaterials) == kSensorMatCount);

constexpr const char* kMarkKinds[] = {
    "centre_line",    "edge_line", "lane_separator", "stop_line",   "yield_line",      "crosswalk", "arrow",
    "bicycle_symbol", "text",      "hatching",       "parking_bay", "roundabout_line", "symbol",
};
static_assert(std::size(kMarkKinds) == kMarkKindCount);

struct Keywords {
    SemClass value;
    std::initializer_list<const char*> words;
};

// The first row with a word in the model's names decides; words also count inside longer ones.
const Keywords kModelWords[] = {
    {SemClass::TrafficLight, {"traffic_light", "trafficlight", "traffic light", "semaphore"}},
    {SemClass::TrafficSign, {"sign"}},
    // Before the plants, because "street" contains "tree".
    {SemClass::Pole, {"streetlight", "street_light", "streetlamp", "street_lamp", "light_square", "light_curved"}},
    {SemClass::Vegetation, {"tree", "bush", "plant", "hedge", "shrub", "flower", "palm", "grass", "foliage"}},
    {SemClass::Pole, {"lamp", "light_pole", "pole", "post"}},
    {SemClass::Truck, {"truck", "lorry"}},
    {SemClass::Bus, {"bus"}},
    {SemClass::Bicycle, {"bike", "bicycle"}},
    {SemClass::Motorcycle, {"motorcycle", "scooter"}},
    {SemClass::Car, {"car", "van", "taxi", "vehicle", "sedan", "suv"}},
    {SemClass::Fence, {"fence"}},
    {SemClass::Wall, {"wall"}},
    {SemClass::GuardRail, {"rail"}},
    {SemClass::Building, {"building", "house", "shop", "tower", "office", "apartment", "store", "skyscraper"}},
    {SemClass::Pedestrian, {"person", "human", "character", "pedestrian"}},
};

// The text in which a model's keywords are looked for.
std::string modelText(const CatalogEntry& entry) {
    // Our own pack sorts its models into folders that say what they are; its label says nothing about them.
    std::string text = lowerCase(entry.pack == kStarterPack ? entry.file.substr(entry.pack.size())
                                                            : entry.name + " " + entry.pack + " " + entry.category);
    std::ranges::replace(text, '-', '_');
    return text;
}

bool has(const std::string& text, std::initializer_list<const char*> words) {
    return std::any_of(words.begin(), words.end(), [&](const char* word) { return text.find(word) != std::string::npos; });
}

}  // namespace

const SemClassInfo& semClass(SemClass value) { return kClasses[std::clamp(int(value), 0, kSemClassCount - 1)]; }

const SensorMatInfo& sensorMaterial(SensorMat value) { return kMaterials[std::clamp(int(value), 0, kSensorMatCount - 1)]; }

SemClass surfaceSemClass(int surface) {
    return surface == kMaterialPaved ? SemClass::Road : surface == kMaterialConcrete ? SemClass::Sidewalk : SemClass::Terrain;
}

SensorMat surfaceSensorMat(int surface) {
    return surface == kMaterialPaved ? SensorMat::Asphalt : surface == kMaterialConcrete ? SensorMat::Concrete : SensorMat::Grass;
}

SemClass laneSemClass(LaneType type) {
    switch (type) {
        case LaneType::Median:
            return laneInfo(type).surface == kMaterialGround ? SemClass::Terrain : SemClass::Sidewalk;
        case LaneType::Sidewalk:
            return SemClass::Sidewalk;
        case LaneType::Verge:
            return SemClass::Terrain;
        case LaneType::Barrier:
            return SemClass::GuardRail;
        case LaneType::Tram:
            return SemClass::RailTrack;
        case LaneType::Driving:
        case LaneType::Parking:
        case LaneType::Bus:
        case LaneType::Bike:
        case LaneType::Shoulder:
        case LaneType::Hatched:
        case LaneType::CentreTurn:
            return SemClass::Road;
    }
    return SemClass::Road;
}

SensorMat laneSensorMat(LaneType type) { return surfaceSensorMat(laneInfo(type).surface); }

SemClass barrierSemClass(BarrierKind kind) {
    switch (kind) {
        case BarrierKind::GuardRail:
        case BarrierKind::DoubleGuardRail:
        case BarrierKind::Concrete:
        case BarrierKind::Cable:
            return SemClass::GuardRail;
        case BarrierKind::Fence:
            return SemClass::Fence;
        case BarrierKind::Bollards:
            return SemClass::Static;
        default:
            return SemClass::Wall;
    }
}

SensorMat barrierSensorMat(BarrierKind kind) {
    switch (kind) {
        case BarrierKind::GuardRail:
        case BarrierKind::DoubleGuardRail:
        case BarrierKind::Cable:
        case BarrierKind::Fence:
        case BarrierKind::Bollards:
            return SensorMat::GalvanizedSteel;
        default:
            return SensorMat::ConcreteBarrier;
    }
}

SemClass modelSemClass(int model) {
    if (model < 0 || model >= int(catalog().size())) return SemClass::Static;
    const std::string text = modelText(catalog()[model]);
    for (const Keywords& row : kModelWords)
        if (has(text, row.words)) return row.value;
    return SemClass::Static;
}

SensorMat modelSensorMat(int model) {
    switch (modelSemClass(model)) {
        case SemClass::Building:
        case SemClass::Wall:
            return SensorMat::Masonry;
        case SemClass::Fence:
        case SemClass::Pole:
        case SemClass::GuardRail:
            return SensorMat::GalvanizedSteel;
        case SemClass::TrafficLight:
            return SensorMat::SignalHousing;
        case SemClass::TrafficSign:
            return SensorMat::RetroreflectiveSheeting;
        case SemClass::Vegetation:
            return SensorMat::Foliage;
        case SemClass::Car:
        case SemClass::Truck:
        case SemClass::Bus:
        case SemClass::Motorcycle:
        case SemClass::Bicycle:
            return SensorMat::VehiclePaint;
        default:
            return SensorMat::Generic;
    }
}

const char* markKindName(MarkKind kind) { return kMarkKinds[std::min(int(kind), kMarkKindCount - 1)]; }
