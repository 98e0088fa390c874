#pragma once
// Small maps that each show one thing. The node that matters is the first one and lies at the origin; roads are in the
// order told, each from its node `a` to its node `b`.

#include <functional>
#include <vector>

#include "model/network.h"

// Plain driving lanes of 3.5 m at grade, left to right: -1 against the road, +1 with it.
Profile lanesProfile(const std::vector<int>& dirs);

// Puts a lane between others that has no width anywhere, as an exit's has before it opens. The others stay where they are.
void addClosedLane(Profile& profile, int at);

// Two level roads in a line. The node between them is the first one; the second road may be drawn towards it.
Network joinedRoads(const Profile& west, const Profile& east, bool headOn = false, float length = 200);

// Two-way streets of 100 m from the outer nodes into one junction, the first from the west, then clockwise.
Network crossingMap(int arms = 4);
Network roundaboutMap(int arms = 4);

// Two divided streets cross at four signalled nodes, the first ones, so far apart. Their carriageways are one-way.
Network dividedCrossingMap(float apart);

// A one-way road of two lanes from the west (the first road) divides into two of one lane each, left and right.
Network splitMap();

// A road from west to east crosses over another one, 8 m above flat ground.
Network bridgeMap();

using Height = std::function<float(float x, float z)>;
void setGround(Terrain& terrain, const Height& height);
void raiseGround(Terrain& terrain, float height);  // makes flat land of it

// A level road of 400 m from west to east through a ridge of 30 m, with a tunnel from 100 to 300.
Network tunnelMap();

// n by n junctions 100 m apart, joined by two-way streets; the first is the north-western corner.
Network cityMap(int n);

// The same place seen in a mirror, where traffic keeps left.
Network mirrored(Network map);

// Puts one of everything that can stand on a road onto it, with an actor, a trigger and a route point, and has both end
// nodes name it in their bans, lane links, rules and signals.
void furnish(Network& map, uint32_t road);
