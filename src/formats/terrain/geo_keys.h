#pragma once
// The keys that say where GeoTIFF and LAS files lie: a list of numbers, four of them a key after the first four.

#include <algorithm>
#include <cstddef>

inline constexpr int kModelTypeKey = 1024, kRasterTypeKey = 1025, kGeographicTypeKey = 2048, kProjectedTypeKey = 3072,
                     kPlaneUnitKey = 3076, kHeightUnitKey = 4099;
inline constexpr int kUserDefinedSystem = 32767;
inline constexpr int kProjectedModel = 1, kGeographicModel = 2;

// The last value stored with a key, 0 = none. `value(i)` gives the i-th of `count` numbers.
template <class Value>
int geoKey(Value value, size_t count, int id) {
    if (count < 4) return 0;
    int found = 0;
    const size_t keys = std::min(size_t(value(3)), count / 4 - 1);
    for (size_t i = 4; i <= 4 * keys; i += 4)
        if (value(i) == id && value(i + 1) == 0) found = int(value(i + 3));
    return found;
}

// Metres in a unit of length, by its code, 0 = none is named; all but feet are taken for metres.
constexpr double lengthUnit(int code) {
    constexpr int kFoot = 9002, kSurveyFoot = 9003;
    if (code == 0) return 0;
    return code == kFoot ? 0.3048 : code == kSurveyFoot ? 1200. / 3937 : 1;
}
