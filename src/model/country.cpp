#include "model/country.h"

#include <algorithm>

namespace {

constexpr float kKmPerMile = 1.609344f;

// Lanes within these widths are standard ones; others are narrow or wide on purpose.
constexpr float kNarrowLane = 2.75f, kWideLane = 4;  // m

Marking yellowTwin(Marking marking) {
    switch (marking) {
        case Marking::SolidWhite:
            return Marking::SolidYellow;
        case Marking::DashedWhite:
        case Marking::ShortDashWhite:
            return Marking::DashedYellow;
        case Marking::DoubleWhite:
            return Marking::DoubleYellow;
        case Marking::SolidDashedWhite:
            return Marking::SolidDashedYellow;
        case Marking::DashedSolidWhite:
            return Marking::DashedSolidYellow;
        default:
            return marking;
    }
}

Marking whiteTwin(Marking marking) {
    switch (marking) {
        case Marking::SolidYellow:
            return Marking::SolidWhite;
        case Marking::DashedYellow:
            return Marking::DashedWhite;
        case Marking::DoubleYellow:
            return Marking::DoubleWhite;
        case Marking::SolidDashedYellow:
            return Marking::SolidDashedWhite;
        case Marking::DashedSolidYellow:
            return Marking::DashedSolidWhite;
        default:
            return marking;
    }
}

void paintCentreYellow(Profile& profile) {
    for (size_t i = 1; i < profile.lanes.size() && i < profile.marks.size(); ++i) {
        const Lane &left = profile.lanes[i - 1], &right = profile.lanes[i];
        if (trafficLane(left) && trafficLane(right) && left.dir != right.dir) profile.marks[i] = yellowTwin(profile.marks[i]);
    }
}

}  // namespace

const std::vector<CountryProfile>& countryProfiles() {
    static const std::vector<CountryProfile> table = {
        // key, name, drives left, mph, lane width, yellow centre line
        {"", "Germany / Austria", false, false, 3.25f, false},
        {"US", "United States (MUTCD)", false, true, 3.65f, true},
        {"GB", "United Kingdom", true, true, 3.65f, false},
        {"JP", "Japan", true, false, 3.25f, false},
    };
    return table;
}

const CountryProfile& countryProfile(std::string_view key) {
    const auto& table = countryProfiles();
    const auto found = std::find_if(table.begin(), table.end(), [&](const CountryProfile& each) { return each.key == key; });
    return found == table.end() ? table.front() : *found;
}

uint8_t swappedTurns(int turns) {
    return uint8_t((turns & ~(kTurnLeft | kTurnRight)) | (turns & kTurnLeft ? kTurnRight : 0) |
                   (turns & kTurnRight ? kTurnLeft : 0));
}

void swapSides(Profile& profile) {
    profile.mirror();
    for (Lane& lane : profile.lanes) {
        lane.dir = -lane.dir;
        lane.turns = swappedTurns(lane.turns);
    }
}

Profile adaptProfile(const Profile& profile, const CountryProfile& country) {
    Profile adapted = profile;
    if (country.drivesLeft) swapSides(adapted);
    for (Lane& lane : adapted.lanes)
        if (lane.type == LaneType::Driving && lane.width >= kNarrowLane && lane.width <= kWideLane)
            lane.width = country.laneWidth;
    if (country.yellowCentre)
        paintCentreYellow(adapted);
    else
        std::transform(adapted.marks.begin(), adapted.marks.end(), adapted.marks.begin(), whiteTwin);
    adapted.fixup();
    return adapted;
}

bool keepsLeft(const Profile& profile, const CountryProfile& country) {
    double against = 0, along = 0;  // sums of lane indices
    int countAgainst = 0, countAlong = 0;
    for (size_t i = 0; i < profile.lanes.size(); ++i) {
        if (!trafficLane(profile.lanes[i])) continue;
        (profile.lanes[i].dir < 0 ? against : along) += double(i);
        ++(profile.lanes[i].dir < 0 ? countAgainst : countAlong);
    }
    if (countAgainst == 0 || countAlong == 0) return country.drivesLeft;
    return against / countAgainst > along / countAlong;
}

float speedShown(float kmh, const CountryProfile& country) { return country.mph ? kmh / kKmPerMile : kmh; }
float speedFromShown(float shown, const CountryProfile& country) { return country.mph ? shown * kKmPerMile : shown; }
float speedInUnit(float speed, bool wasMph, bool mph) {
    return wasMph == mph ? speed : mph ? speed / kKmPerMile : speed * kKmPerMile;
}

const char* speedUnit(const CountryProfile& country) { return country.mph ? "mph" : "km/h"; }
