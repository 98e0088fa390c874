#pragma once
// What things are to a sensor: the semantic class that labels them in ground truth, and the material that reflects light,
// lidar and radar.

#include <cstdint>
#include <glm/vec3.hpp>

#include "model/vocabulary.h"

// Tags and colours are those of the CARLA simulator and the Cityscapes palette.
enum class SemClass : int {
    Unlabeled,
    Road,
    Sidewalk,
    Building,
    Wall,
    Fence,
    Pole,
    TrafficLight,
    TrafficSign,
    Vegetation,
    Terrain,
    Sky,
    Pedestrian,
    Rider,
    Car,
    Truck,
    Bus,
    Train,
    Motorcycle,
    Bicycle,
    Static,
    Dynamic,
    Other,
    Water,
    RoadLine,
    Ground,
    Bridge,
    RailTrack,
    GuardRail,
};
inline constexpr int kSemClassCount = 29;

struct SemClassInfo {
    const char* name;
    int tag;
    glm::u8vec3 color;
};
const SemClassInfo& semClass(SemClass value);

enum class SensorMat : int {
    Asphalt,
    Concrete,
    Grass,
    Soil,
    RoadPaintWhite,
    RoadPaintYellow,
    RetroreflectiveSheeting,
    GalvanizedSteel,
    ConcreteBarrier,
    SignalHousing,
    SignalLamp,
    Foliage,
    Water,
    Masonry,
    Glass,
    VehiclePaint,
    Generic,
};
inline constexpr int kSensorMatCount = 17;

struct SensorMatInfo {
    const char* name;
    glm::vec3 albedo;         // 0..1
    float roughness;          // 0..1
    float metallic;           // 0..1
    float nir905;             // reflectance at 905 nm, for lidar
    float retroreflectivity;  // 0 = not given
    const char* retroreflectivityUnit;
    float radarSigma0_dB;    // backscatter
    const char* radarClass;  // "low", "medium", "high" or "specular"
    float friction;          // 0 = not given
    float luminousIntensity_cd;
};
const SensorMatInfo& sensorMaterial(SensorMat value);

// By `LaneInfo::surface`.
SemClass surfaceSemClass(int surface);
SensorMat surfaceSensorMat(int surface);

SemClass laneSemClass(LaneType type);
SensorMat laneSensorMat(LaneType type);

SemClass barrierSemClass(BarrierKind kind);
SensorMat barrierSensorMat(BarrierKind kind);

// By index in the asset catalogue; the class is read from the model's names.
SemClass modelSemClass(int model);
SensorMat modelSensorMat(int model);

// What a piece of road paint says.
enum class MarkKind : uint8_t {
    CentreLine,
    EdgeLine,
    LaneSeparator,
    StopLine,
    YieldLine,
    Crosswalk,
    Arrow,
    BicycleSymbol,
    Text,
    Hatching,
    ParkingBay,
    RoundaboutLine,
    Symbol,
};
inline constexpr int kMarkKindCount = 13;
const char* markKindName(MarkKind kind);
