#include <gtest/gtest.h>

#include <algorithm>
#include <set>

#include "model/sign_catalogue.h"
#include "support/maps.h"
#include "support/odr_document.h"

namespace {

constexpr const char* kJunctionSigns = "//signal[@type='205' or @type='206' or starts-with(@type,'1000')]";

// "Give way" twice is "2 Give way".
std::string tally(std::vector<std::string> names) {
    std::sort(names.begin(), names.end());
    std::string text;
    for (auto name = names.begin(); name != names.end();) {
        const auto next = std::upper_bound(name, names.end(), *name);
        text += (text.empty() ? "" : ", ") + std::to_string(next - name) + " " + *name;
        name = next;
    }
    return text;
}

Sign& addSign(Network& map, const char* kind, float s) {
    Sign& sign = map.signs.emplace_back();
    sign.id = map.nextId++;
    sign.road = map.roads.front().id;
    sign.kind = signIndex(kind);
    sign.s = s;
    sign.lateral = 4;
    return sign;
}

}  // namespace

TEST(OdrSignals, ApproachesShowTheirRightOfWay) {
    using enum JunctionControl;
    const struct {
        JunctionControl control;
        Node::Rule firstArm;  // set by hand
        const char* signs;
    } cases[] = {
        {Priority, Node::Rule::None, "2 Give way"}, {Priority, Node::Rule::Stop, "1 Give way, 1 Stop"},
        {Yield, Node::Rule::None, "4 Give way"},    {Yield, Node::Rule::Priority, "3 Give way"},
        {AllWayStop, Node::Rule::None, "4 Stop"},   {Signals, Node::Rule::None, "4 Traffic light"},
        {Uncontrolled, Node::Rule::None, ""},       {Roundabout, Node::Rule::None, "4 Give way"},
    };
    for (const auto& c : cases) {
        Network map = crossingMap();
        map.nodes[0].control = c.control;
        if (c.firstArm != Node::Rule::None) map.nodes[0].rules = {{map.roads[1].id, c.firstArm}};
        const OdrDocument document(map);
        EXPECT_EQ(tally(document.values(std::string(kJunctionSigns) + "/@name")), c.signs) << junctionControlName(c.control);
    }
}

TEST(OdrSignals, LimitsAreInTheUnitOfTheCountry) {
    for (const auto& [country, unit] : {std::pair("DE", "km/h"), {"GB", "mph"}}) {
        Network map = crossingMap();
        map.country = country;
        addSign(map, "speed_limit", 50).value = 30;
        const OdrDocument document(map);
        EXPECT_EQ(document.values("//signal[@type='274']/@value"), std::vector<std::string>{"30"});
        EXPECT_EQ(document.values("//signal[@type='274']/@unit"), std::vector<std::string>{unit});
    }
}

TEST(OdrSignals, ASignOfTheMapStandsForTheAutomaticOne) {
    const struct {
        const char* kind;
        float s;
        int facing;
        const char* signs;
    } cases[] = {
        {"give_way", 90, 1, "4 Give way"},      {"give_way", 90, -1, "5 Give way"},  // for who leaves the junction
        {"give_way", 20, 1, "5 Give way"},                                           // far before it
        {"stop", 90, 1, "3 Give way, 1 Stop"},                                       // nobody puts up both
        {"stop", 90, -1, "4 Give way, 1 Stop"},
    };
    for (const auto& c : cases) {
        Network map = crossingMap();
        map.nodes[0].control = JunctionControl::Yield;
        addSign(map, c.kind, c.s).facing = c.facing;
        const OdrDocument document(map);
        EXPECT_EQ(tally(document.values(std::string(kJunctionSigns) + "/@name")), c.signs) << c.kind << c.s << c.facing;
        std::set<std::string> ids;
        for (const std::string& id : document.values("//signal/@id")) EXPECT_TRUE(id != "0" && ids.insert(id).second) << id;
    }
}

TEST(OdrSignals, SignsStandBesideArrivingTrafficAlsoWhereItKeepsLeft) {
    for (const JunctionControl control : {JunctionControl::Yield, JunctionControl::Signals, JunctionControl::Roundabout}) {
        Network map = crossingMap();
        map.nodes[0].control = control;
        map.reverseRoad(map.roads[2].id);
        const OdrDocument right(map), left(mirrored(map));
        EXPECT_EQ(right.stats.signals, left.stats.signals);

        const auto signs = right.all(kJunctionSigns), mirrorSigns = left.all(kJunctionSigns);
        ASSERT_EQ(signs.size(), 4);
        ASSERT_EQ(mirrorSigns.size(), 4);
        for (size_t i = 0; i < signs.size(); ++i) {
            const bool atStart = signs[i].attribute("orientation").value() == std::string("-");
            EXPECT_EQ(atStart, i == 2);
            EXPECT_NEAR(signs[i].attribute("t").as_double(), (atStart ? 1 : -1) * (3.5 + 2.5 - 0.6), 1e-4);
            EXPECT_GT(signs[i].attribute("zOffset").as_double(), 1.8) << "on the sidewalk";
            EXPECT_NEAR(mirrorSigns[i].attribute("t").as_double(), -signs[i].attribute("t").as_double(), 1e-4);
            EXPECT_NEAR(mirrorSigns[i].attribute("s").as_double(), signs[i].attribute("s").as_double(), 1e-4);
        }
    }
}

// Map stations are measured on the slope, the file's in plan. Readers refuse signals that lie past the end of their road.
TEST(OdrSignals, SignsOnSteepRoadsKeepTheirPlaceAndStayOnTheRoad) {
    Network map;
    const uint32_t foot = map.addNode({0, 0, 0}), top = map.addNode({100, 50, 0});
    const uint32_t road = map.addRoad(foot, top, lanesProfile({-1, 1}));
    const float length = map.roadCurve(*map.road(road)).length;
    ASSERT_GT(length, 105);
    for (const float share : {0.0f, 0.5f, 1.0f, 1.2f}) addSign(map, "stop", share * length);

    const OdrDocument document(map);
    const double end = document.all("//road").front().attribute("length").as_double();
    const auto signs = document.all("//signal");
    ASSERT_EQ(signs.size(), 4);
    EXPECT_EQ(signs[0].attribute("s").as_double(), 0);
    EXPECT_NEAR(signs[1].attribute("s").as_double(), end / 2, 0.1);
    EXPECT_EQ(signs[2].attribute("s").as_double(), end);
    EXPECT_EQ(signs[3].attribute("s").as_double(), end);
}

TEST(OdrSignals, SpeedSignsShowTheirLimit) {
    Network map = crossingMap();
    addSign(map, "speed_limit", 20).value = 30;
    map.signs.back().facing = -1;
    const OdrDocument document(map);
    const auto signs = document.all("//signal[@type='274']");
    ASSERT_EQ(signs.size(), 1);
    EXPECT_STREQ(signs[0].attribute("value").value(), "30");
    EXPECT_STREQ(signs[0].attribute("unit").value(), "km/h");
    EXPECT_STREQ(signs[0].attribute("orientation").value(), "-");
    EXPECT_DOUBLE_EQ(signs[0].attribute("t").as_double(), -4);
}

TEST(OdrSignals, PaintAtTheEndOfARoadIsReadOnTheWayOut) {
    Network map = crossingMap();
    map.reverseRoad(map.roads[1].id);
    for (const Road& road : map.roads) map.nodes[0].rules.push_back({road.id, Node::Rule::Stop});
    map.roads[0].profile.lanes[2].turns = kTurnStraight | kTurnRight;
    const OdrDocument document(map);
    EXPECT_EQ(document.values("//signal[@name='Stop line']/@orientation"), (std::vector<std::string>{"+", "-", "+", "+"}));
    const auto arrow = document.all("//road[1]/signals/signal[@type='297']");
    ASSERT_EQ(arrow.size(), 1);
    EXPECT_STREQ(arrow[0].attribute("name").value(), "Arrow straight right");
    EXPECT_STREQ(arrow[0].attribute("text").value(), "SR");
    EXPECT_STREQ(arrow[0].child("validity").attribute("fromLane").value(), "-1");

    const std::vector<std::string> ids = document.values("//signal/@id");
    EXPECT_EQ(std::set<std::string>(ids.begin(), ids.end()).size(), ids.size());
    EXPECT_EQ(int(ids.size()), document.stats.signals);
}

// Its waiting line lies nearer to the other end.
TEST(OdrSignals, PaintOnAShortRoadIsReadOnTheWayOut) {
    Network map = crossingMap();
    map.node(map.roads[0].a)->pos.x = -14;
    for (const Road& road : map.roads) map.nodes[0].rules.push_back({road.id, Node::Rule::Stop});
    for (const char* orientation : {"+", "-"}) {
        const OdrDocument document(map);
        const auto lines = document.all("//road[1]//signal[@name='Stop line']");
        ASSERT_EQ(lines.size(), 1);
        EXPECT_STREQ(lines[0].attribute("orientation").value(), orientation);
        map.reverseRoad(map.roads[0].id);
    }
}

TEST(OdrSignals, SymbolsInTheMiddleOfARoadFaceTheTrafficOfTheirLane) {
    Profile profile = lanesProfile({-1, -1, 1, 1, 1});
    profile.lanes.front().type = profile.lanes.back().type = LaneType::Bike;
    profile.lanes[2].type = LaneType::CentreTurn;
    Network map;
    map.addRoad(map.addNode({0, 0, 0}), map.addNode({150, 0, 0}), profile);
    for (const bool left : {false, true}) {
        const OdrDocument document(left ? mirrored(map) : map);
        const auto bicycles = document.all("//object[@name='bicycle symbol']");
        EXPECT_GT(bicycles.size(), 5);
        for (const pugi::xml_node& symbol : bicycles)
            EXPECT_EQ(symbol.attribute("orientation").value() == std::string("-"),
                      (symbol.attribute("t").as_double() > 0) != left);
        EXPECT_EQ(document.values("//signal[@type='297']/@orientation"), (std::vector<std::string>{"-", "+", "-", "+"}));
    }
}

TEST(OdrSignals, ProgramLightsFaceWhomTheyServe) {
    Network map = crossingMap();
    map.roads[0].profile = lanesProfile({-1, 1, 1, 1});
    Node& node = map.nodes[0];
    node.control = JunctionControl::Signals;
    node.program.enabled = true;
    using Kind = SignalGroup::Kind;
    node.program.groups = {{"ahead", Kind::Vehicles, {map.roads[0].id}, kTurnStraight},
                           {"right", Kind::Vehicles, {map.roads[0].id}, kTurnRight},
                           {"", Kind::Vehicles, {map.roads[1].id}, 0},
                           {"walk", Kind::Pedestrians, {map.roads[0].id}, 0}};
    node.program.stages.emplace_back();
    const OdrDocument document(map);

    const auto lanes = [&](const char* name) {
        return document.values("//signal[@name='" + std::string(name) + "']/validity/@fromLane");
    };
    EXPECT_EQ(lanes("Traffic light (right)"), std::vector<std::string>{"-3"});
    EXPECT_EQ(lanes("Traffic light (ahead)"), std::vector<std::string>()) << "applies to all three lanes";
    EXPECT_EQ(document.count("//road[2]//signal[@name='Traffic light']"), 1);

    const auto walk = document.all("//signal[@type='1000002']");
    ASSERT_EQ(walk.size(), 2);
    EXPECT_STREQ(walk[0].attribute("orientation").value(), "+");
    EXPECT_STREQ(walk[1].attribute("orientation").value(), "-");
    EXPECT_NEAR(walk[1].attribute("t").as_double() - walk[0].attribute("t").as_double(), 4 * 3.5 + 1.2, 1e-4);
}
