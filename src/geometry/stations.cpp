#include "geometry/stations.h"

std::vector<float> stationsEvery(float step, float first, float end) {
    std::vector<float> stations;
    if (!(step > 0) || !(first < end)) return stations;
    for (int k = 0; k < kMostStations; ++k) {
        const float s = first + static_cast<float>(k) * step;
        if (!(s < end)) break;
        stations.push_back(s);
    }
    return stations;
}
