#include "geometry/prop_transform.h"

#include <gtest/gtest.h>

#include <glm/geometric.hpp>

TEST(PropTransform, TurnsAboutTheVertical) {
    Prop prop;
    prop.pos = {5, 1, 2};
    prop.yaw = 90;
    prop.scale = 2;
    const glm::vec3 east = propTransform(prop) * glm::vec4(1, 0, 0, 1);
    EXPECT_LT(glm::distance(east, glm::vec3(5, 1, 0)), 0.001f);
}
