#pragma once
// Whether traffic finds its way on where a road is eased into line with others.

#include <cstdint>

struct Network;

// Whether `blendJoin` can ease the road into line at the node with everybody still getting where they got before: cars from each
// lane into each lane beyond the node, bicycles and trams from road to road.
bool canEaseJoin(const Network& map, uint32_t node, uint32_t road);
