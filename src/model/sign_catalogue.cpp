#include "model/sign_catalogue.h"

#include <algorithm>
#include <cmath>

#include "model/country.h"

namespace {

constexpr char kSpeedLimit[] = "speed_limit";
constexpr char kEndSpeedLimit[] = "end_speed_limit";

const std::vector<SignDef> kSigns = {
    // id, label, category, OpenDRIVE type and subtype, shows a number, shape
    {"stop", "Stop", "Priority", "206", "-1", false, SignFace::Octagon},
    {"give_way", "Give way", "Priority", "205", "-1", false, SignFace::GiveWay},
    {"priority_road", "Priority road", "Priority", "306", "-1", false, SignFace::Diamond},
    {"end_priority_road", "End of priority road", "Priority", "307", "-1", false, SignFace::Diamond},
    {"priority_next", "Priority at next junction", "Priority", "301", "-1", false, SignFace::Warning},
    {kSpeedLimit, "Speed limit", "Speed", "274", "-1", true, SignFace::Round},
    {kEndSpeedLimit, "End of speed limit", "Speed", "278", "-1", true, SignFace::Round},
    {"no_entry", "No entry", "Prohibition", "267", "-1", false, SignFace::Round},
    {"no_vehicles", "No vehicles", "Prohibition", "250", "-1", false, SignFace::Round},
    {"no_overtaking", "No overtaking", "Prohibition", "276", "-1", false, SignFace::Round},
    {"no_stopping", "No stopping", "Prohibition", "283", "-1", false, SignFace::Round},
    {"no_parking", "No parking", "Prohibition", "286", "-1", false, SignFace::Round},
    {"ahead_only", "Ahead only", "Instruction", "209", "30", false, SignFace::Round},
    {"turn_left", "Turn left", "Instruction", "209", "10", false, SignFace::Round},
    {"turn_right", "Turn right", "Instruction", "209", "20", false, SignFace::Round},
    {"keep_right", "Keep right", "Instruction", "222", "-1", false, SignFace::Round},
    {"roundabout", "Roundabout", "Instruction", "215", "-1", false, SignFace::Round},
    {"one_way", "One way", "Information", "220", "20", false, SignFace::Oblong},
    {"pedestrian_crossing", "Pedestrian crossing", "Information", "350", "10", false, SignFace::Square},
    {"parking", "Parking", "Information", "314", "-1", false, SignFace::Square},
    {"danger", "Danger", "Warning", "101", "-1", false, SignFace::Warning},
    {"pedestrians", "Pedestrians", "Warning", "133", "10", false, SignFace::Warning},
    {"children", "Children", "Warning", "136", "10", false, SignFace::Warning},
    {"cyclists", "Cyclists", "Warning", "138", "10", false, SignFace::Warning},
    {"road_works", "Road works", "Warning", "123", "-1", false, SignFace::Warning},
    {"signals_ahead", "Traffic signals ahead", "Warning", "131", "-1", false, SignFace::Warning},
    {"traffic_light", "Traffic light", "Signals", "1000001", "-1", false, SignFace::TrafficLight},
};

const std::vector<int> kSpeeds = {10, 20, 30, 40, 50, 60, 70, 80, 90, 100, 110, 120, 130};
const std::vector<int> kSpeedsBetween = {5, 15, 25, 35, 45, 55, 65, 75};  // for limits in mph, which go in steps of 5
constexpr int kHighestMph = 80;

// The first of the nearest ones.
int nearestTo(float value, const std::vector<int>& speeds) {
    int best = 0;
    for (int i = 1; i < int(speeds.size()); ++i)
        if (std::abs(speeds[i] - value) < std::abs(speeds[best] - value)) best = i;
    return best;
}

// The atlas holds one cell per kind, then one per speed for the limit and one per speed for its end, and last the speeds
// between for the limit.
int atlasCell(int kind, float value) {
    const int kinds = int(kSigns.size()), speeds = int(kSpeeds.size());
    if (kind < 0 || kind >= kinds) return 0;
    const int nearest = nearestTo(value, kSpeeds);
    if (kSigns[kind].id == kEndSpeedLimit) return kinds + speeds + nearest;
    if (kSigns[kind].id != kSpeedLimit) return kind;
    const int between = nearestTo(value, kSpeedsBetween);
    const bool isBetween = std::abs(kSpeedsBetween[between] - value) < std::abs(kSpeeds[nearest] - value);
    return kinds + (isBetween ? 2 * speeds + between : nearest);
}

}  // namespace

const std::vector<SignDef>& signCatalogue() { return kSigns; }

std::vector<int> signSpeedValues(int kind) {
    std::vector<int> numbers;
    if (kind < 0 || kind >= int(kSigns.size()) || !kSigns[kind].hasValue) return numbers;
    numbers = kSpeeds;
    if (kSigns[kind].id == kSpeedLimit) numbers.insert(numbers.end(), kSpeedsBetween.begin(), kSpeedsBetween.end());
    std::sort(numbers.begin(), numbers.end());
    return numbers;
}

std::vector<int> offeredSpeeds(int kind, bool mph) {
    std::vector<int> numbers = signSpeedValues(kind);
    std::erase_if(numbers, [mph](int number) { return mph ? number > kHighestMph : number % 10 != 0; });
    return numbers;
}

float nearestOffered(int kind, bool mph, float speed) {
    const std::vector<int> numbers = offeredSpeeds(kind, mph);
    return numbers.empty() ? speed : float(numbers[nearestTo(speed, numbers)]);
}

float valueInUnit(int kind, float value, bool wasMph, bool mph) {
    if (wasMph == mph || offeredSpeeds(kind, mph).empty()) return value;
    return nearestOffered(kind, mph, speedInUnit(value, wasMph, mph));
}

int signIndex(std::string_view id) {
    for (int i = 0; i < int(kSigns.size()); ++i)
        if (kSigns[i].id == id) return i;
    return -1;
}

glm::vec4 signAtlasRect(int kind, float value) {
    static const int grid = int(std::ceil(std::sqrt(double(kSigns.size() + 2 * kSpeeds.size() + kSpeedsBetween.size()))));
    const int cell = atlasCell(kind, value);
    const float size = 1.f / grid;
    return {float(cell % grid) / grid, float(cell / grid) / grid, size, size};
}

glm::vec4 signFaceRect(int kind, float value, bool drivesLeft) {
    const glm::vec4 rect = signAtlasRect(kind, value);
    const bool mirrored = drivesLeft && kind == signIndex("roundabout");
    return mirrored ? glm::vec4(rect.x + rect.z, rect.y, -rect.z, rect.w) : rect;
}
