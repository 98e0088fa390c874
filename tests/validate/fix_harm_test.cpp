// Fixes that mend one thing and spoil another. `tools/audits/fix_harm.cpp` looks at many more maps.

#include "support/fix_harm.h"

#include <gtest/gtest.h>

#include "model/profile.h"
#include "support/maps.h"

namespace {

// A toll plaza: an island beside each booth.
Profile booths() {
    Profile profile = lanesProfile({1, 0, 1, 0, 1});
    profile.name = "booths";
    for (const int island : {1, 3}) profile.lanes[island].type = LaneType::Median;
    profile.marks.assign(profile.marks.size(), Marking::SolidWhite);
    return profile;
}

Profile openLanes() {
    Profile profile = lanesProfile({1, 1, 1});
    profile.name = "open lanes";
    profile.marks[1] = profile.marks[2] = Marking::DashedWhite;
    return profile;
}

}  // namespace

// However two streets differ: no lane is led into an oncoming one, none is parted from the others by a parking lane or a
// sidewalk, a bus lane that ends or begins can be left or entered, and so can a toll booth.
TEST(FixHarm, EasingIntoLineTakesNobodysWay) {
    std::vector<Profile> sections = builtinProfiles();
    sections.insert(sections.end(), {booths(), openLanes()});
    int eased = 0, booth = 0;
    for (const Profile& west : sections)
        for (const Profile& east : sections)
            for (const bool turned : {false, true}) {
                Network map = joinedRoads(west, east, false, 150);
                if (turned) map.reverseRoad(map.roads[1].id);
                const auto isEase = [](const DiagFix& fix) { return fix.type == DiagFix::kEaseJoin; };
                tryFixes(map, true, isEase, [&](const TriedFix& tried) {
                    ++eased;
                    booth += west.name == "booths" && east.name == "open lanes";
                    for (const FixHarm& harm : tried.harm)
                        ADD_FAILURE() << west.name << " > " << east.name << (turned ? ", turned: " : ": ") << tried.fix.label
                                      << ": " << nameOf(harm.kind) << ": " << harm.text;
                });
            }
    EXPECT_GT(eased, 500);
    EXPECT_EQ(4, booth) << "either road, drawn either way";
}
