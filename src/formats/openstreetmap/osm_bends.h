#pragma once
// The bends of streets as they are built: mappers draw a hairpin with as little as one corner.

#include "model/network.h"

// Gives every bend that is sharper than cars can take the width to go round in, as near to its mapped line as that gets.
// Dead ends may move for it.
void roundBends(Network& map);
