// The models in assets/starter-pack, which every map falls back on.

#include <gtest/gtest.h>

#include <algorithm>
#include <glm/common.hpp>
#include <glm/geometric.hpp>

#include "model/catalog.h"
#include "model/semantics.h"
#include "model/vocabulary.h"
#include "render/model_data.h"
#include "support/source_file.h"

namespace {

class StarterPack : public testing::Test {
protected:
    void SetUp() override { initCatalog(sourceFile("assets")); }
    void TearDown() override { initCatalog(""); }
};

ModelData load(int model) {
    ModelData data;
    std::string error;
    EXPECT_TRUE(loadModelData(catalogRoot() + "/" + catalog()[model].file, "", data, &error)) << error;
    return data;
}

struct Bounds {
    glm::vec3 low{1e9f}, high{-1e9f};
    glm::vec3 size() const { return high - low; }
};

Bounds boundsOf(int model) {
    const ModelData data = load(model);
    Bounds bounds;
    for (const ModelPart& part : data.parts)
        for (const ModelVertex& vertex : part.vertices) {
            bounds.low = glm::min(bounds.low, vertex.pos);
            bounds.high = glm::max(bounds.high, vertex.pos);
        }
    return bounds;
}

TEST_F(StarterPack, HoldsWhatRoadsArePlantedAndLitWith) {
    for (const char* light : kLightModels) {
        const int model = catalogIndex(light);
        ASSERT_GE(model, 0) << light;
        EXPECT_EQ(modelSemClass(model), SemClass::Pole) << light;
        const Bounds bounds = boundsOf(model);
        EXPECT_LT(bounds.low.z, -1) << light << " reaches over the road";
        EXPECT_GT(bounds.high.y, 4.5f) << light << " lets lorries pass";
    }
    for (const char* tree : kTreeModels) {
        const int model = catalogIndex(tree);
        ASSERT_GE(model, 0) << tree;
        EXPECT_EQ(modelSemClass(model), SemClass::Vegetation) << tree;
    }
}

TEST_F(StarterPack, StandsInForModelsOfMissingPacks) {
    const struct {
        const char* key;
        SemClass value;
        glm::vec3 size;  // m: width, height, length
    } cases[] = {
        {"traffic-light", SemClass::TrafficLight, {0.5f, 3.3f, 0.35f}},
        {"korvantis-car/car-body", SemClass::Car, {2, 1.6f, 4.7f}},
        {"korvantis-car/car-wheel", SemClass::Car, {0.25f, 0.8f, 0.8f}},
        {"quarro_car-kit/sedan", SemClass::Car, {1.9f, 1.5f, 4.6f}},
        {"quarro_car-kit/suv", SemClass::Car, {2, 1.8f, 4.8f}},
        {"quarro_car-kit/van", SemClass::Car, {2, 2.3f, 5.2f}},
        {"quarro_car-kit/taxi", SemClass::Car, {1.9f, 1.6f, 4.6f}},
        {"quarro_car-kit/police", SemClass::Car, {1.9f, 1.6f, 4.8f}},
        {"quarro_car-kit/ambulance", SemClass::Car, {2, 2.4f, 5.4f}},
        {"quarro_car-kit/truck", SemClass::Truck, {2.5f, 3.5f, 10}},
        {"quarro_car-kit/firetruck", SemClass::Truck, {2.5f, 3.1f, 9}},
        {"quarro_car-kit/delivery", SemClass::Car, {2.3f, 3, 7}},
        {"quarro_car-kit/cone", SemClass::Static, {0.35f, 0.7f, 0.35f}},
        {"quarro_car-kit/box", SemClass::Static, {0.8f, 0.6f, 0.8f}},
        {"quarro_car-kit/debris-tire", SemClass::Static, {0.7f, 0.3f, 0.7f}},
    };
    for (const auto& c : cases) {
        const int model = catalogIndex(c.key);
        ASSERT_GE(model, 0) << c.key;
        EXPECT_EQ(modelSemClass(model), c.value) << c.key;
        const glm::vec3 off = glm::abs(boundsOf(model).size() - c.size);
        EXPECT_LT(std::max({off.x, off.y, off.z}), 0.35f) << c.key;
    }
}

// Junctions and actors turn the models by these sides.
TEST_F(StarterPack, LampsAreOnTheSideThatTheGeometryExpects) {
    const struct {
        const char *model, *lamp;
        glm::vec3 side;
    } cases[] = {
        {"traffic-light", "light-red", {-1, 0, 0}}, {"sedan", "headlight", {0, 0, 1}},    {"van", "headlight", {0, 0, 1}},
        {"truck", "headlight", {0, 0, 1}},          {"car-body", "headlight", {0, 0, 1}}, {"car-body", "taillight", {0, 0, -1}},
    };
    for (const auto& c : cases) {
        const ModelData data = load(catalogIndex(c.model));
        int found = 0;
        for (const ModelPart& part : data.parts) {
            if (part.material != c.lamp) continue;
            for (const ModelVertex& vertex : part.vertices) EXPECT_GT(glm::dot(vertex.pos, c.side), 0.1f) << c.model;
            ++found;
        }
        EXPECT_GT(found, 0) << c.model;
    }
}

TEST_F(StarterPack, EveryModelLoadsAndStandsOnTheGround) {
    ASSERT_GT(catalog().size(), 40u);
    for (int i = 0; i < int(catalog().size()); ++i) {
        const std::string& name = catalog()[i].name;
        if (name == "car-wheel" || name == "wheel-default") continue;  // centred on their axle
        const float foot = boundsOf(i).low.y;
        EXPECT_LT(foot, 0.21f) << name;  // car bodies come without wheels
        EXPECT_GT(foot, -0.3f) << name;  // roots may reach into a slope
    }
}

}  // namespace
