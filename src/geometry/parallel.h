#pragma once
// Work on many roads or junctions at once.

#include <atomic>
#include <cstddef>
#include <functional>

#include "model/network.h"

// Calls `work` for 0 to count - 1, each once, in any order and on up to `threads` threads (0 = one per core), all of which
// use the given index of the map. Returns when everything is done.
void inParallel(const Network::IndexScope& index, int threads, size_t count, const std::function<void(size_t)>& work);

// While it lives, the work that this thread shares out by the function above ends early once `stop` is set. What was built is
// then only good to be thrown away.
class StopScope {
public:
    explicit StopScope(const std::atomic<bool>& stop);
    ~StopScope();
    StopScope(const StopScope&) = delete;
    StopScope& operator=(const StopScope&) = delete;
};

// The same for work that asks for no map and is long enough to be worth a thread each time.
void inParallel(size_t count, const std::function<void(size_t)>& work);
