#pragma once
// Exports scenarios as OpenSCENARIO files, into a folder of the test's own.

#include <gtest/gtest.h>

#include <filesystem>
#include <string>

#include "formats/openscenario/osc_export.h"
#include "support/osc_document.h"
#include "support/stage.h"

struct OpenScenario : testing::Test {
    const std::filesystem::path folder = std::filesystem::path(testing::TempDir()) / "korvantis_openscenario_test";

    OpenScenario() { std::filesystem::remove_all(folder); }
    ~OpenScenario() override { std::filesystem::remove_all(folder); }

    OscDocument written(const Stage& stage, const Scenario& scenario, const OscOptions& options = {}) const {
        const std::string path = (folder / "run.xosc").string();
        std::string error;
        EXPECT_TRUE(exportScenario(stage.map, stage.geo, scenario, path, &error, options)) << error;
        OscDocument document(path);
        EXPECT_EQ("", document.faults());
        return document;
    }

    std::string failure(const Stage& stage, const Scenario& scenario) const {
        std::string error;
        EXPECT_FALSE(exportScenario(stage.map, stage.geo, scenario, (folder / "run.xosc").string(), &error));
        EXPECT_FALSE(std::filesystem::exists(folder)) << error;
        return error;
    }
};

// Ego and a second car 30 m ahead of it, eastwards.
inline Scenario twoCars(const Network& map) {
    Scenario scenario;
    scenario.actors = {actorAt(map.roads[0], 1, 40, 10), actorAt(map.roads[0], 1, 70, 8)};
    scenario.actors[0].name = "Ego";
    scenario.actors[0].ego = true;
    scenario.actors[1].name = "Lead & <Co>";
    return scenario;
}
