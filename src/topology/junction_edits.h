#pragma once
// Edits of all that meets at a node at once.

#include <cstdint>

#include "model/network.h"

// The first road keeps the node. The others end a little before it, each at a node of its own.
void detachRoads(Network& map, uint32_t node);

// Arms of a roundabout may reach its middle through the same points, as imported ones do that leave its ring at one place. Where
// the ring goes, each gets a way of its own.
void dropSharedPoints(Network& map, uint32_t node);

// What is painted on the roads in front of a junction.
enum class ApproachPaint : int { Crosswalks, StopLines, Arrows };
void paintApproaches(Network& map, uint32_t node, ApproachPaint paint, bool on);
