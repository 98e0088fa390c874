#pragma once
// The enums of the map and their tables: one row per value, shared by the editor, the geometry, the files and the
// exporters. Every accessor clamps, so that a bad value read from a file never indexes outside its table.

#include <cstdint>
#include <glm/vec3.hpp>
#include <glm/vec4.hpp>

// What each type is for, and who drives on it, is asked in model/lane_type.h.
enum class LaneType : int {
    Driving,
    Parking,
    Bus,
    Bike,
    Shoulder,
    Hatched,
    Median,
    Sidewalk,
    Verge,
    Barrier,
    CentreTurn,
    Tram,
};
inline constexpr int kLaneTypeCount = 12;

// What a surface is made of.
inline constexpr int kMaterialPaved = 0;     // road surface
inline constexpr int kMaterialConcrete = 1;  // kerbs, sidewalks, structures
inline constexpr int kMaterialGround = 2;    // soil and green

struct LaneInfo {
    const char* name;  // also the value in map files
    float width;       // m, a new lane's
    float height;      // m above the road surface
    int surface;       // `kMaterial...`
    glm::vec3 tint;    // multiplies the surface's texture in the 3-D mesh
    glm::vec3 swatch;  // the lane's colour in the cross-section editor
    bool traffic;      // cars, buses or bicycles drive along it
};
const LaneInfo& laneInfo(LaneType type);

// "A|B" stands for a pair of lines: A left of the boundary, B right of it.
enum class Marking : int {
    None,
    SolidWhite,
    DashedWhite,
    ShortDashWhite,
    DoubleWhite,
    SolidDashedWhite,
    DashedSolidWhite,
    SolidYellow,
    DashedYellow,
    DoubleYellow,
    SolidDashedYellow,
    DashedSolidYellow,
};
inline constexpr int kMarkingCount = 12;
const char* markingName(Marking marking);

// How a width change runs from its start to its end.
enum class TaperShape : uint8_t { Smooth, Straight, GentleStart, GentleEnd };
inline constexpr int kTaperShapeCount = 4;
const char* taperShapeName(TaperShape shape);

enum class DecalKind : int {
    ArrowStraight,
    ArrowRight,
    ArrowLeft,
    ArrowStraightRight,
    ArrowStraightLeft,
    Stop,
    Slow,
    Only,
    Bike,
    StopBar,
    Crosswalk,
};
inline constexpr int kDecalKindCount = 11;

struct DecalInfo {
    const char* name;
    glm::vec4 rect;  // x, y, width, height in pixels of the 1024 x 1024 road-marking atlas
    bool mirrored;   // drawn mirrored across the road
    bool rotated;    // the picture lies in the atlas: its length runs along the atlas x axis
    float length;    // m along the road, of a new one
};
const DecalInfo& decalInfo(DecalKind kind);

enum class JunctionControl : int { Priority, Signals, AllWayStop, Yield, Uncontrolled, Roundabout };
inline constexpr int kJunctionControlCount = 6;
const char* junctionControlName(JunctionControl control);  // also the value in map files

enum class BarrierKind : int {
    GuardRail,
    DoubleGuardRail,
    Concrete,
    Parapet,
    Cable,
    NoiseWall,
    Fence,
    Bollards,
};
inline constexpr int kBarrierKindCount = 8;

struct BarrierInfo {
    const char* name;
    const char* model;
    const char* description;
    float height;  // m
    float width;   // m; a barrier stands half its width off its line
};
const BarrierInfo& barrierInfo(BarrierKind kind);

// Where a barrier runs across its road.
enum class BarrierLine : int { LeftEdge, RightEdge, LeftCurb, RightCurb, Median, Offset };
inline constexpr int kBarrierLineCount = 6;
const char* barrierLineName(BarrierLine line);

enum class SignalState : int { Red, RedAmber, Green, Amber, FlashingAmber, Off };
inline constexpr int kSignalStateCount = 6;
const char* signalStateName(SignalState state);

enum class ActorKind : int { Car, Truck, Bus, Motorbike, Bicycle, Pedestrian, Emergency, Object };
inline constexpr int kActorKindCount = 8;
const char* actorKindName(ActorKind kind);

// Turn kinds are bits, so that a lane's allowed turns are one byte of them.
enum Turn : uint8_t { kTurnAuto = 0, kTurnLeft = 1, kTurnStraight = 2, kTurnRight = 4, kTurnU = 8 };

inline constexpr int kLightModelCount = 4;
extern const char* const kLightModels[kLightModelCount];  // street lights, by `Road::lightModel`
inline constexpr int kTreeModelCount = 8;
extern const char* const kTreeModels[kTreeModelCount];  // street trees, by `Road::treeModel`
