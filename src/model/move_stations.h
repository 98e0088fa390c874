#pragma once
// Keeps what stands on a road in its place when the road's stations change (network_stations.cpp), or its lanes shift.

#include <cstdint>
#include <functional>
#include <map>
#include <unordered_map>

#include "model/network.h"

struct LaneHeirs;

// From an old station of a road to the new one.
using StationMoves = std::unordered_map<uint32_t, std::function<float(float)>>;

// Everything at a station of one of these roads, and the shape of its lanes.
void moveStations(Network& map, const StationMoves& moves);

// After points were moved: what stands on a road keeps its place on the ground. What no longer stands where it did in `before`
// was taken along already and is left alone, so this may be called twice. `dragged`: the map was brought up to date at every step
// on the way, so what it did to lanes there is taken back. Returns the roads concerned.
std::vector<uint32_t> keepPlaces(Network& map, const Network& before, bool dragged = false);

// A sign goes along with its lane, or the edge of its road; a symbol, painted area or island with the lanes that it lies on
// (paint_on_lanes.cpp). `was` is how it lay before the road had this profile. False when no lane is left for it.
bool followLanes(Sign& sign, const Sign& was, const LaneHeirs& lanes, const Profile& profile);
bool followLanes(Decal& decal, const Decal& was, const LaneHeirs& lanes, const Profile& profile);
bool followLanes(Area& area, const Area& was, const LaneHeirs& lanes, const Profile& profile);

// What stands on the lanes of these roads, or beside them, goes along after they were lined up elsewhere (network_lanes.cpp).
// `before` has the profiles that they had, with the same lanes.
void followShiftedLanes(Network& map, const std::map<uint32_t, Profile>& before);
