#pragma once
// Copies a large map within milliseconds. Nearly all the time of a copy goes into memory that the system has to hand out page
// by page, so it is made ready beforehand, on another thread.

#include <future>

#include "model/network.h"

class MapCopier {
public:
    void prepare(const Network& map);  // between edits; does nothing while there is memory for a copy
    Network copy(const Network& map);

private:
    std::future<Network> spare_;
    size_t roads_ = 0;  // of the map that it is made for
};
