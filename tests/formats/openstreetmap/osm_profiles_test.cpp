#include "formats/openstreetmap/osm_profiles.h"

#include <gtest/gtest.h>

#include <tuple>

namespace {

// One letter per lane: s sidewalk, h shoulder, m median, < and > traffic against and with the way.
std::string lanesOf(const Profile& profile) {
    std::string text;
    for (const Lane& lane : profile.lanes)
        text += lane.type == LaneType::Sidewalk   ? 's'
                : lane.type == LaneType::Shoulder ? 'h'
                : lane.type == LaneType::Median   ? 'm'
                : lane.dir < 0                    ? '<'
                                                  : '>';
    return text;
}

OsmWay tagged(const std::string& highway, const std::string& lanes = {}, const std::string& forward = {},
              const std::string& backward = {}, const std::string& sidewalk = {}) {
    OsmWay way;
    way.highway = highway;
    way.lanes = lanes;
    way.lanesForward = forward;
    way.lanesBackward = backward;
    way.sidewalk = sidewalk;
    return way;
}

TEST(OsmProfiles, TagsDecideTheLanes) {
    const struct {
        OsmWay way;
        bool oneway;
        const char* lanes;
    } cases[] = {
        {tagged("residential"), false, "s<>s"},
        {tagged("residential", "1"), false, "s<>s"},
        {tagged("unclassified", "5"), false, "<<>>>"},
        {tagged("unclassified", "4", "3", "1"), false, "<>>>"},
        {tagged("unclassified", "4", "3"), false, "<<>>"},
        {tagged("service", "20"), true, ">>>>>>"},
        {tagged("service", "2;3"), true, ">>"},
        {tagged("motorway", "3"), true, "h>>>h"},
        {tagged("trunk", "4"), false, "h<<m>>h"},
        {tagged("residential", "", "", "", "separate"), false, "<>"},
        {tagged("motorway", "", "", "", "left"), true, "sh>>h"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(lanesOf(makeProfile(c.way, *classOf(c.way.highway, true), c.oneway)), c.lanes)
            << c.way.highway << ' ' << c.way.lanes << ' ' << c.way.sidewalk;
}

// The road of a one-way street runs with its traffic, whichever way the street was drawn.
TEST(OsmProfiles, TheSidewalkLiesOnTheTaggedSide) {
    for (const char* country : {"", "GB"})
        for (const auto& [oneway, side, lanes] :
             {std::tuple{"yes", "left", "s>"}, {"yes", "right", ">s"}, {"-1", "left", ">s"}, {"-1", "right", "s>"}}) {
            OsmWay way = tagged("residential", "", "", "", side);
            way.oneway = oneway;
            EXPECT_EQ(lanesOf(makeProfile(way, *classOf(way.highway, true), true, countryProfile(country))), lanes)
                << oneway << ' ' << side << ", country " << country;
        }
}

TEST(OsmProfiles, LinesFollowTheClass) {
    using enum Marking;
    const struct {
        const char* highway;
        bool oneway;
        std::vector<Marking> marks;
        const char* country = "";
    } cases[] = {
        {"residential", false, {None, None, DashedWhite, None, None}},
        {"residential", true, {None, None, None, None}},
        {"primary", false, {None, None, DoubleWhite, None, None}},
        {"living_street", false, {None, DashedWhite, None}},
        {"motorway", true, {None, SolidWhite, DashedWhite, SolidWhite, None}},
        {"trunk", false, {None, SolidWhite, DashedWhite, SolidWhite, SolidWhite, DashedWhite, SolidWhite, None}},
        {"residential", false, {None, None, DashedYellow, None, None}, "US"},
        {"primary", false, {None, None, DoubleYellow, None, None}, "US"},
        {"motorway", true, {None, SolidWhite, DashedWhite, SolidWhite, None}, "US"},
        {"trunk", false, {None, SolidWhite, DashedWhite, SolidYellow, SolidYellow, DashedWhite, SolidWhite, None}, "US"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(makeProfile(tagged(c.highway), *classOf(c.highway, true), c.oneway, countryProfile(c.country)).marks, c.marks)
            << c.highway << " " << c.country;
}

TEST(OsmProfiles, OnlyCarsMakeRoads) {
    for (const char* highway : {"footway", "cycleway", "steps", "construction", "Primary", ""})
        EXPECT_FALSE(classOf(highway, true));
    for (const char* highway : {"service", "track", "living_street"}) {
        EXPECT_TRUE(classOf(highway, true));
        EXPECT_FALSE(classOf(highway, false));
    }
}

}  // namespace
