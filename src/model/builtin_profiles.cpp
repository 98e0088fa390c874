#include "model/profile.h"

#include <algorithm>

namespace {

constexpr int kBack = -1, kForth = 1;

Lane lane(LaneType type, float width, int dir = 0, float height = 0) {
    Lane result;
    result.type = type;
    result.width = width;
    result.dir = dir;
    result.height = height;
    return result;
}

Lane sidewalk(float width) { return lane(LaneType::Sidewalk, width, 0, 0.15f); }
Lane verge(float width) { return lane(LaneType::Verge, width, 0, 0.1f); }
Lane shoulder(float width) { return lane(LaneType::Shoulder, width); }

struct Preset {
    const char* name;
    std::vector<Lane> lanes;
    std::vector<Marking> marks;
};

std::vector<Preset> streets() {
    using enum LaneType;
    using enum Marking;
    return {
        {"2-lane street",
         {sidewalk(2.5f), lane(Driving, 3.5f, kBack), lane(Driving, 3.5f, kForth), sidewalk(2.5f)},
         {None, None, DoubleYellow, None, None}},
        {"Residential + parking",
         {sidewalk(2), lane(Parking, 2.3f, kBack), lane(Driving, 3.2f, kBack), lane(Driving, 3.2f, kForth),
          lane(Parking, 2.3f, kForth), sidewalk(2)},
         {None, None, SolidWhite, DashedYellow, SolidWhite, None, None}},
        {"Avenue 4-lane divided",
         {sidewalk(3), lane(Driving, 3.5f, kBack), lane(Driving, 3.5f, kBack), lane(Median, 2.5f, 0, 0.15f),
          lane(Driving, 3.5f, kForth), lane(Driving, 3.5f, kForth), sidewalk(3)},
         {None, None, DashedWhite, None, None, DashedWhite, None, None}},
        {"One-way 2-lane",
         {sidewalk(2.5f), lane(Driving, 3.5f, kForth), lane(Driving, 3.5f, kForth), sidewalk(2.5f)},
         {None, None, DashedWhite, None, None}},
        {"Highway 3+3",
         {shoulder(2.5f), lane(Driving, 3.7f, kBack), lane(Driving, 3.7f, kBack), lane(Driving, 3.7f, kBack), shoulder(1),
          lane(Barrier, 0.6f, 0, 0.85f), shoulder(1), lane(Driving, 3.7f, kForth), lane(Driving, 3.7f, kForth),
          lane(Driving, 3.7f, kForth), shoulder(2.5f)},
         {None, SolidWhite, DashedWhite, DashedWhite, SolidYellow, None, None, SolidYellow, DashedWhite, DashedWhite, SolidWhite,
          None}},
        {"Country road",
         {verge(1.5f), shoulder(0.6f), lane(Driving, 3.2f, kBack), lane(Driving, 3.2f, kForth), shoulder(0.6f), verge(1.5f)},
         {None, None, SolidWhite, DashedWhite, SolidWhite, None, None}},
        {"Bike boulevard",
         {sidewalk(2.5f), lane(Bike, 1.8f, kBack), lane(Driving, 3.2f, kBack), lane(Driving, 3.2f, kForth),
          lane(Bike, 1.8f, kForth), sidewalk(2.5f)},
         {None, None, SolidWhite, DashedYellow, SolidWhite, None, None}},
        {"Bus corridor",
         {sidewalk(3), lane(Bus, 3.5f, kBack), lane(Driving, 3.5f, kBack), lane(Hatched, 1.2f), lane(Driving, 3.5f, kForth),
          lane(Bus, 3.5f, kForth), sidewalk(3)},
         {None, None, SolidWhite, SolidYellow, SolidYellow, SolidWhite, None, None}},
    };
}

std::vector<Preset> specialRoads() {
    using enum LaneType;
    using enum Marking;
    return {
        {"Ramp 1-lane", {shoulder(1), lane(Driving, 4, kForth), shoulder(1)}, {None, SolidWhite, SolidWhite, None}},
        {"3-lane with centre turn",
         {sidewalk(2.5f), lane(Driving, 3.4f, kBack), lane(CentreTurn, 3.6f), lane(Driving, 3.4f, kForth), sidewalk(2.5f)},
         {None, SolidWhite, SolidDashedYellow, DashedSolidYellow, SolidWhite, None}},
        {"Tram street",
         {sidewalk(3), lane(Driving, 3.5f, kBack), lane(Tram, 3.2f, kBack), lane(Tram, 3.2f, kForth), lane(Driving, 3.5f, kForth),
          sidewalk(3)},
         {None, None, DashedWhite, SolidWhite, DashedWhite, None, None}},
        {"Alley", {lane(Driving, 4.5f)}, {None, None}},
        {"Driveway", {lane(Driving, 3)}, {None, None}},
        {"Parking aisle", {lane(Parking, 5), lane(Driving, 6), lane(Parking, 5)}, {None, SolidWhite, SolidWhite, None}},
        {"Tram track", {verge(0.8f), lane(Tram, 3.2f), verge(0.8f)}, {None, None, None, None}},
        {"Footpath", {sidewalk(3)}, {None, None}},
    };
}

}  // namespace

std::vector<Profile> builtinProfiles() {
    std::vector<Profile> result;
    for (const auto& group : {streets(), specialRoads()}) {
        for (const Preset& preset : group) {
            Profile profile;
            profile.name = preset.name;
            profile.lanes = preset.lanes;
            profile.marks = preset.marks;
            profile.fixup();
            result.push_back(profile);
        }
    }
    return result;
}

Profile builtinProfile(std::string_view name) {
    const std::vector<Profile> all = builtinProfiles();
    const auto found = std::find_if(all.begin(), all.end(), [&](const Profile& profile) { return profile.name == name; });
    return found == all.end() ? all.front() : *found;
}
