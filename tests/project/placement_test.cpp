// Maps laid out on the project's plane.

#include <gtest/gtest.h>

#include "model/network.h"
#include "project/project.h"

namespace {

ProjectWorld world(const glm::vec2& size, const glm::vec2& corner = {0, 0}) {
    ProjectWorld world;
    world.network = std::make_shared<Network>();
    world.network->terrain.originX = world.network->terrain.originZ = 0;
    world.network->terrain.setSize(size.x, size.y);
    world.offset = corner;
    return world;
}

Project projectOf(std::vector<ProjectWorld> worlds) {
    Project project;
    project.worlds = std::move(worlds);
    return project;
}

void expectRect(const Rect2& expected, const Rect2& rect) {
    EXPECT_EQ(expected.min, rect.min);
    EXPECT_EQ(expected.max, rect.max);
}

}  // namespace

TEST(Placement, ATurnedMapKeepsItsCentre) {
    const Rect2 turned[] = {{{0, 0}, {100, 50}}, {{-50, 0}, {0, 100}}, {{-100, -50}, {0, 0}}, {{0, -100}, {50, 0}}};
    Project project = projectOf({world({100, 50}, {30, 40})});
    for (int turns = 0; turns < 4; ++turns) {
        expectRect(turned[turns], project.worlds[0].rectWith({0, 0}, turns));
        EXPECT_EQ(glm::vec2(80, 65), project.worlds[0].rect().centre());
        project.rotate(0, true);
    }
    EXPECT_EQ(0, project.worlds[0].rotation);
    EXPECT_EQ(glm::vec2(30, 40), project.worlds[0].offset);
}

TEST(Placement, EdgesThatTouchDoNotOverlap) {
    const struct {
        float x;
        bool overlaps;
    } cases[] = {{100, false}, {99.995f, false}, {99.98f, true}, {-100, false}, {-99, true}};
    for (const auto& c : cases)
        EXPECT_EQ(c.overlaps, projectOf({world({100, 100}), world({100, 100}, {c.x, 30})}).overlapsOthers(0)) << c.x;
}

TEST(Placement, NewMapsGoWhereThereIsRoom) {
    EXPECT_EQ(glm::vec2(-512, -256), Project().freeSpotFor({1024, 512}));
    const Project project = projectOf({world({100, 100}), world({200, 100}, {500, -300})});
    EXPECT_EQ(glm::vec2(700, -300), project.freeSpotFor({50, 50}));

    const struct {
        glm::vec2 at;
        Rect2 free;
    } cases[] = {{{1000, 1000}, {{950, 950}, {1050, 1050}}},
                 {{-20, 50}, {{-70, 0}, {0, 100}}},
                 {{120, 50}, {{100, 0}, {170, 100}}},
                 {{100, 50}, {}}};
    for (const auto& c : cases) expectRect(c.free, project.freeRectAt(c.at, {100, 100}));
}

TEST(Placement, EdgesSnapWithinReach) {
    const Project project = projectOf({world({100, 100}), world({100, 100})});
    const struct {
        glm::vec2 to, snapped;
    } cases[] = {{{-103, 2}, {-100, 0}}, {{103, 40}, {100, 40}}, {{-103, 200}, {-103, 200}}, {{-103, 104}, {-100, 100}}};
    for (const auto& c : cases) EXPECT_EQ(c.snapped, project.snapOffset(1, c.to, 5)) << c.to.x;
    EXPECT_EQ(glm::vec2(-103, 40), project.snapOffset(1, {-103, 40}, 2));
}
