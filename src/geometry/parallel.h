#pragma once
// Work on many roads or junctions at once. A `StopScope` (model/stop.h) ends it early.

#include <cstddef>
#include <functional>

#include "model/network.h"

// Calls `work` for 0 to count - 1, each once, in any order and on up to `threads` threads (0 = one per core), all of which
// use the given index of the map. Returns when everything is done.
void inParallel(const Network::IndexScope& index, int threads, size_t count, const std::function<void(size_t)>& work);

// The same for work that asks for no map and is long enough to be worth a thread each time.
void inParallel(size_t count, const std::function<void(size_t)>& work);
