/*
 * Turns the tags of one way into the cross-section of a road. classOf finds the table row for the
 * highway tag, which fills in what the way leaves unsaid, and makeProfile lays out the lanes from
 * left to right: sidewalk, shoulder, backward lanes, median, forward lanes, shoulder, sidewalk.
 * Each lane goes in together with the marking on its left, so one more mark has to close the row.
 * The layout is for right-hand traffic until the last step.
 */
#include "formats/openstreetmap/osm_profiles.h"

#include <algorithm>
#include <charconv>
#include <utility>

namespace {

constexpr OsmClass kClasses[] = {
    // highway         lanes  width  sidewalks shoulders rank
    {"motorway", 2, 3.75f, false, true, 9},       {"motorway_link", 1, 3.75f, false, true, 8},
    {"trunk", 2, 3.5f, false, true, 8},           {"trunk_link", 1, 3.5f, false, true, 7},
    {"primary", 1, 3.5f, true, false, 7},         {"primary_link", 1, 3.5f, true, false, 6},
    {"secondary", 1, 3.25f, true, false, 6},      {"secondary_link", 1, 3.25f, true, false, 5},
    {"tertiary", 1, 3.25f, true, false, 5},       {"tertiary_link", 1, 3.25f, true, false, 4},
    {"unclassified", 1, 3.0f, false, false, 3},   {"residential", 1, 3.0f, true, false, 3},
    {"living_street", 1, 2.75f, false, false, 2}, {"service", 1, 2.75f, false, false, 1},
    {"road", 1, 3.0f, false, false, 2},           {"track", 1, 2.5f, false, false, 0},
};

constexpr int kMostLanes = 6;         // per direction
// Only motorway, motorway_link and trunk reach this rank; a two-way trunk_link, with 7, gets a
// double line instead.
constexpr int kMedianRank = 8;        // from here on a median divides the directions
constexpr int kDoubleCentreRank = 6;  // from here on the centre line is double
constexpr float kKerb = 0.15f;        // m

// Reads the leading number: "2;3" gives 2. Empty text or a word leaves the 0, which laneCounts
// takes as untagged.
int count(const std::string& text) {
    int value = 0;
    std::from_chars(text.data(), text.data() + text.size(), value);
    return value;
}

struct LaneCounts {
    int forward, backward;
};

// The first rule that fits wins. A one-way road looks at the total alone. Elsewhere the total
// counts only if a directional tag is lacking, and its odd lane goes forward: 3 gives 2 and 1. A
// two-way total of 1 cannot be split and falls back to the class.
LaneCounts laneCounts(const OsmWay& way, const OsmClass& roadClass, bool oneway) {
    const int total = count(way.lanes), forward = count(way.lanesForward), backward = count(way.lanesBackward);
    LaneCounts lanes{roadClass.lanes, roadClass.lanes};
    if (oneway)
        lanes = {total >= 1 ? total : roadClass.lanes, 0};
    else if (forward >= 1 && backward >= 1)
        lanes = {forward, backward};
    else if (total >= 2)
        lanes = {total / 2 + total % 2, total / 2};
    // A two-way total of 14 gives 7 and 7, cut to 6 each.
    return {std::min(lanes.forward, kMostLanes), std::min(lanes.backward, kMostLanes)};
}

// Appends a lane with the marking on its left boundary.
void addLane(Profile& profile, LaneType type, float width, int dir, float height, Marking left) {
    Lane lane;
    lane.type = type;
    lane.width = width;
    lane.dir = dir;
    lane.height = height;
    profile.lanes.push_back(lane);
    profile.marks.push_back(left);
}

}  // namespace

// The result points into kClasses, so it stays valid for the whole run.
const OsmClass* classOf(std::string_view highway, bool minorRoads) {
    if (!minorRoads && (highway == "track" || highway == "living_street" || highway == "service")) return nullptr;
    const auto found =
        std::find_if(std::begin(kClasses), std::end(kClasses), [&](const OsmClass& row) { return row.highway == highway; });
    return found != std::end(kClasses) ? found : nullptr;
}

Profile makeProfile(const OsmWay& way, const OsmClass& roadClass, bool oneway, const CountryProfile& country) {
    const LaneCounts lanes = laneCounts(way, roadClass, oneway);
    // Only a missing tag falls back to the class: a value such as "no" leaves both sides bare.
    const bool usual = way.sidewalk.empty() && roadClass.sidewalks;
    bool sidewalkLeft = usual || way.sidewalk == "left" || way.sidewalk == "both";
    bool sidewalkRight = usual || way.sidewalk == "right" || way.sidewalk == "both";
    const bool turned = way.oneway == "-1";  // its road runs with the traffic, and the tags keep to the way
    // Turning and mirroring each exchange the sides, so both together need no swap. For an
    // unturned way with left-hand traffic, sidewalk=left is built on the right, and the mirror
    // brings it to the left.
    if (turned != country.drivesLeft) std::swap(sidewalkLeft, sidewalkRight);  // built for the right, and mirrored at last
    const bool median = lanes.backward > 0 && lanes.forward > 0 && roadClass.rank >= kMedianRank;
    const Marking edge = roadClass.shoulders ? Marking::SolidWhite : Marking::None;  // a kerb needs no line
    const Marking besideMedian = country.yellowCentre ? Marking::SolidYellow : Marking::SolidWhite;
    const Marking dashedCentre = country.yellowCentre ? Marking::DashedYellow : Marking::DashedWhite;
    // Without a median, secondary (6) gets the double line and tertiary (5) the dashed one.
    const Marking centre = median ? besideMedian : roadClass.rank >= kDoubleCentreRank ? doubleLine(country) : dashedCentre;

    Profile profile;
    profile.name = "OSM " + way.highway;
    if (sidewalkLeft) addLane(profile, LaneType::Sidewalk, 2, 0, kKerb, Marking::None);
    if (roadClass.shoulders) addLane(profile, LaneType::Shoulder, 1, 0, 0, Marking::None);
    // These run from the outer edge inwards, so the first carries the edge line.
    for (int i = 0; i < lanes.backward; ++i)
        addLane(profile, LaneType::Driving, roadClass.laneWidth, -1, 0, i == 0 ? edge : Marking::DashedWhite);
    if (median) addLane(profile, LaneType::Median, 2, 0, kKerb, besideMedian);
    for (int i = 0; i < lanes.forward; ++i) {
        // On a one-way road nothing lies to the left of the forward lanes but the edge; otherwise
        // this mark is the centre line or the far side of the median.
        const Marking first = lanes.backward > 0 ? centre : edge;
        addLane(profile, LaneType::Driving, roadClass.laneWidth, 1, 0, i == 0 ? first : Marking::DashedWhite);
    }
    // Its left mark is the edge line of the outermost forward lane.
    if (roadClass.shoulders) addLane(profile, LaneType::Shoulder, 1, 0, 0, Marking::SolidWhite);
    if (sidewalkRight) addLane(profile, LaneType::Sidewalk, 2, 0, kKerb, Marking::None);
    // Closes the right side of the last lane: a two-way residential street without further tags
    // has four lanes and five marks.
    profile.marks.push_back(Marking::None);
    profile.fixup();
    if (country.drivesLeft) {
        profile.mirror();
        for (Lane& lane : profile.lanes) lane.dir = -lane.dir;
    }
    return profile;
}
