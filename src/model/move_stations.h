#pragma once
// Keeps what stands on a road in its place when the road's stations change (network_stations.cpp).

#include <cstdint>
#include <functional>
#include <unordered_map>

#include "model/network.h"

// From an old station of a road to the new one.
using StationMoves = std::unordered_map<uint32_t, std::function<float(float)>>;

// Everything at a station of one of these roads, and the shape of its lanes.
void moveStations(Network& map, const StationMoves& moves);
