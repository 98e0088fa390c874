#include "model/speed_signs.h"

#include <algorithm>
#include <cmath>

#include "model/country.h"
#include "model/sign_catalogue.h"

namespace {

// What a sign would show of the limit on the lanes that read it, 0 where there is none.
float limitToShow(const Network& map, const Sign& sign) {
    const Road* road = map.road(sign.road);
    if (!road) return 0;
    float limit = 0;  // km/h
    for (const Lane& lane : road->profile.lanes)
        if (trafficLane(lane) && lane.dir != -sign.facing) limit = std::max(limit, lane.speed);
    const CountryProfile& country = countryProfile(map.country);
    return limit > 0 ? nearestOffered(sign.kind, country.mph, speedShown(limit, country)) : 0;
}

}  // namespace

void changeLimits(Network& map, const std::function<void()>& change) {
    const int kind = signIndex("speed_limit");
    std::vector<Sign*> followers;
    for (Sign& sign : map.signs)
        if (sign.kind == kind && std::abs(sign.value - limitToShow(map, sign)) < 0.5f) followers.push_back(&sign);
    change();
    for (Sign* sign : followers)
        if (const float limit = limitToShow(map, *sign); limit > 0) sign->value = limit;
}
