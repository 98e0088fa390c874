#pragma once
// What a check or an export in the background reads of a copy of the map.

#include <atomic>
#include <cstddef>

#include "geometry/geo_cache.h"
#include "model/stop.h"

// Maps with no more roads are looked at within a frame, without a copy.
inline constexpr size_t kAtOnce = 300;

// Built on one thread: the others go on drawing. Incomplete once `stop` is set.
inline GeoCache backgroundGeometry(const Network& map, const std::atomic<bool>& stop) {
    const StopScope scope(stop);
    return geometryOf(map, GeoDetail::Paint, 1);
}
