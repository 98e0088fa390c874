#pragma once
// Every click of the Roads tool ends one road and begins the next, so a long street is many short ones.

#include <cstdint>

struct Network;

// Joins a road with those that go on from it with the same lanes, until it reaches `toA` metres beyond the station towards its
// end `a` and `toB` metres towards its end `b`, or another street meets it there. Returns the road, which runs the same way as
// before; `s` is the same place on it. The road `apart` stays as it is.
uint32_t joinPieces(Network& map, uint32_t road, float& s, float toA, float toB, uint32_t apart = 0);
