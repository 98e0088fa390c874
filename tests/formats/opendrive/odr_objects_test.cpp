#include <gtest/gtest.h>

#include "support/maps.h"
#include "support/odr_document.h"

namespace {

template <class Element>
Element& place(Network& map, std::vector<Element>& list, float s0, float s1) {
    Element& element = list.emplace_back();
    element.id = map.nextId++;
    element.road = map.roads[0].id;
    element.s0 = s0;
    element.s1 = s1;
    return element;
}

double number(const pugi::xml_node& node, const char* name) { return node.attribute(name).as_double(); }

}  // namespace

TEST(OdrObjects, CrosswalksLieBeforeTheJunction) {
    const OdrDocument document(crossingMap());
    const auto crosswalks = document.all("//object[@type='crosswalk']");
    ASSERT_EQ(crosswalks.size(), 4);
    const pugi::xml_node road = crosswalks[0].parent().parent();
    EXPECT_NEAR(number(crosswalks[0], "length"), 3, 1e-4);
    EXPECT_NEAR(number(crosswalks[0], "s"), number(road, "length") - 0.6 - 1.5, 1e-3);
    EXPECT_NEAR(number(crosswalks[0], "t"), 0, 1e-4);
    EXPECT_GT(number(crosswalks[0].child("userData").child("stripes"), "width"), 0);
}

TEST(OdrObjects, IslandsAndPaintedAreasKeepTheirOutline) {
    Network map = crossingMap();
    for (const Area::Kind kind : {Area::Kind::Painted, Area::Kind::Island}) {
        Area& area = map.areas.emplace_back();
        area.id = map.nextId++;
        area.road = map.roads[0].id;
        area.kind = kind;
        area.pts = {{40, 1}, {50, 1}, {50, 3}};
    }
    map.areas.push_back(map.areas[0]);
    map.areas.back().pts = {{500, 1}, {510, 1}, {510, 3}};  // off the road

    const OdrDocument document(map);
    EXPECT_EQ(document.values("//outline/@fillType"), (std::vector<std::string>{"asphalt", "grass"}));
    const auto corners = document.all("//object[@type='trafficIsland']//cornerRoad");
    ASSERT_EQ(corners.size(), 3);
    EXPECT_NEAR(number(corners[2], "s"), 50, 1e-3);
    EXPECT_NEAR(number(corners[2], "t"), -3, 1e-6);
    EXPECT_NEAR(number(corners[2], "height"), 0.15, 1e-6);
}

TEST(OdrObjects, BarriersFollowAWideningRoadInPieces) {
    Network map = crossingMap();
    place(map, map.barriers, 70, 20);
    EXPECT_EQ(OdrDocument(map).count("//object[@type='barrier']"), 1);

    Profile& profile = map.roads[0].profile;
    profile.addRamp(3, 4, 20, 50, 0, 2, TaperShape::Straight);
    const OdrDocument document(map);
    const auto repeats = document.all("//object[@type='barrier']/repeat");
    ASSERT_EQ(repeats.size(), 3);
    for (size_t i = 0; i + 1 < repeats.size(); ++i) {
        EXPECT_NEAR(number(repeats[i], "s") + number(repeats[i], "length"), number(repeats[i + 1], "s"), 1e-3);
        EXPECT_NEAR(number(repeats[i], "tEnd"), number(repeats[i + 1], "tStart"), 1e-3);
    }
    EXPECT_NEAR(number(repeats[0], "tStart") - number(repeats[2], "tEnd"), 2, 0.01);
}

TEST(OdrObjects, TunnelsAreTakenInEitherDirection) {
    Network map = crossingMap();
    place(map, map.tunnels, 70, 30);
    place(map, map.tunnels, 400, 500);  // off the road
    const OdrDocument document(map);
    const auto tunnels = document.all("//tunnel");
    ASSERT_EQ(tunnels.size(), 1);
    EXPECT_NEAR(number(tunnels[0], "s"), 30, 1e-3);
    EXPECT_NEAR(number(tunnels[0], "length"), 40, 1e-3);
}
