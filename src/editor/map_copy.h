#pragma once
// Copies a large map within milliseconds. Most of the time of a copy goes into memory that the system has to hand out page by
// page, so that is prepared beforehand, on another thread.

#include <future>
#include <memory>
#include <vector>

#include "model/network.h"

class MapCopier {
public:
    // On another thread. Until the future is ready the map stays as it is, and nobody copies it.
    std::future<void> prepareForNewMap(const Network& map);
    void prepare(const Network& map);  // between edits; does nothing while there is memory for a copy
    Network copy(const Network& map);
    void recycle(Network map);  // one that nobody needs any more gives its memory to the next copy

private:
    std::shared_ptr<const Network> pattern_;  // an older state of the map; others may read it while the map changes
    std::future<Network> spare_;              // being made
    std::vector<Network> spares_;
};
