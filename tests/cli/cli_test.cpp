#include "cli/cli.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <nlohmann/json.hpp>

#include "document/map_file.h"
#include "model/network.h"
#include "services/platform.h"
#include "services/process.h"
#include "support/maps.h"

using nlohmann::json;

namespace {

// The program itself, as a script on a machine without a display runs it.
ProcessResult korvantis(std::vector<std::string> arguments) {
    arguments.insert(arguments.begin(), {"env", "-u", "DISPLAY", "-u", "WAYLAND_DISPLAY", executableFolder() + "/korvantis"});
    return runProcess(arguments);
}

}  // namespace

TEST(Cli, WrongUsageShowsTheCommandsAndEndsWithTwo) {
    const std::vector<std::vector<std::string>> cases = {
        {"--help-cli", "more"}, {"--info"}, {"--fix"}, {"--critical"}, {"--exprot", "town.json", "town.xodr"},
        {"--HELP-CLI"},         {"-h"},
    };
    for (const auto& arguments : cases) {
        const ProcessResult run = korvantis(arguments);
        EXPECT_EQ(2, run.code) << arguments[0];
        EXPECT_EQ("", run.output) << arguments[0];
        EXPECT_TRUE(run.errors.starts_with("korvantis commands (no window):\n  --export <map.json>")) << arguments[0];
    }
}

TEST(Cli, PresetsAreTheBuiltInProfiles) {
    const ProcessResult run = korvantis({"--presets", "ignored"});
    ASSERT_EQ(0, run.code) << run.errors;
    EXPECT_TRUE(run.output.starts_with("[\n {\n  \"lanes\": [\n")) << run.output.substr(0, 80);
    const json presets = json::parse(run.output);
    const std::vector<Profile> profiles = builtinProfiles();
    ASSERT_EQ(profiles.size(), presets.size());
    for (size_t i = 0; i < profiles.size(); ++i) {
        EXPECT_EQ(profiles[i].name, presets[i]["name"]);
        EXPECT_EQ(profiles[i].lanes.size(), presets[i]["lanes"].size());
        EXPECT_EQ(profiles[i].name, presets[i]["profile"]["name"]);
    }
}

TEST(Cli, InfoSumsUpAMap) {
    Network map = crossingMap(3);
    map.addNode({500, 0, 0});  // no junction
    map.geoOrigin = {.set = true, .lat = 43.7, .lon = 7.4};
    const std::string file = std::string(std::getenv("KORVANTIS_HOME")) + "/three arms.json";
    std::string error;
    std::filesystem::create_directories(std::getenv("KORVANTIS_HOME"));
    ASSERT_TRUE(saveNetwork(map, file, &error)) << error;

    const ProcessResult run = korvantis({"--info", file});
    ASSERT_EQ(0, run.code) << run.errors;
    const json info = json::parse(run.output);
    ASSERT_EQ(3, info["roads"].size());
    EXPECT_EQ(map.roads[1].id, info["roads"][1]["id"]);
    EXPECT_NEAR(100, info["roads"][1]["length"].get<double>(), 0.01);
    ASSERT_EQ(1, info["junctions"].size());
    EXPECT_EQ(map.nodes[0].id, info["junctions"][0]["id"]);
    EXPECT_EQ(3, info["junctions"][0]["roads"].size());
    EXPECT_EQ(json({{"lat", 43.7}, {"lon", 7.4}}), info["origin"]);
    EXPECT_EQ(json({1024, 1024}), info["size"]);
}

TEST(Cli, AnUnreadableMapFailsBeforeUsageIsJudged) {
    for (const char* command : {"--info", "--fix", "--critical"}) {
        const ProcessResult run = korvantis({command, "/no such map.json"});
        EXPECT_EQ(1, run.code);
        EXPECT_EQ("cannot load /no such map.json: cannot open /no such map.json\n", run.errors);
    }
}

TEST(Cli, AResultThatCannotBeWrittenIsAFailure) {
    const std::string command = "\"$0\" --presets >/dev/full";
    EXPECT_EQ(1, runProcess({"sh", "-c", command, executableFolder() + "/korvantis"}).code);
}

TEST(Cli, OptionsAreWholeWordsAfterThePositionalArguments) {
    const char* words[] = {"korvantis", "--fix", "map.json", "--code", "out", "--code", "gap", "--json", "--simulator"};
    char** argv = const_cast<char**>(words);
    const int argc = std::size(words);
    EXPECT_EQ("gap", flag(argc, argv, 4, "--code", ""));
    EXPECT_EQ("generic", flag(argc, argv, 3, "--simulator", "generic"));  // its value is missing
    EXPECT_TRUE(has(argc, argv, 4, "--json"));
    EXPECT_FALSE(has(argc, argv, 8, "--json"));
    EXPECT_FALSE(has(argc, argv, 3, "--JSON"));
}

TEST(Cli, FixLeavesNothingToComplainAbout) {
    Network map;
    const auto street = [&](const glm::vec3& from, const glm::vec3& to) {
        const uint32_t a = map.addNode(from);
        map.addRoad(a, map.addNode(to), lanesProfile({-1, 1}));
    };
    street({-100, 0, 0}, {100, 0, 0});
    street({0, 0, -100}, {0, 0, 100});
    const std::string folder = std::getenv("KORVANTIS_HOME"), broken = folder + "/crossing.json", fixed = folder + "/fixed.json";
    std::filesystem::create_directories(folder);
    ASSERT_TRUE(saveNetwork(map, broken, nullptr));

    const ProcessResult before = korvantis({"--validate", broken, "--json"});
    EXPECT_EQ(1, before.code);
    EXPECT_EQ("crossing-no-junction", json::parse(before.output)["findings"][0]["code"]);
    // Whether roads should meet is for the user to say, and so it is done only when asked for.
    EXPECT_NE(std::string::npos, korvantis({"--fix", broken, fixed}).output.find("0 fix(es) applied"));
    const ProcessResult fix = korvantis({"--fix", broken, fixed, "--code", "crossing-no-junction"});
    EXPECT_EQ(0, fix.code) << fix.errors;
    EXPECT_NE(std::string::npos, fix.output.find("1 fix(es) applied; saved " + fixed)) << fix.output;
    EXPECT_EQ(0, korvantis({"--validate", fixed}).code);
    EXPECT_EQ(1, korvantis({"--fix", broken, folder + "/no folder/fixed.json"}).code);
}

TEST(Cli, AForgottenOutputIsNoFileCalledCode) {
    const std::string file = std::string(std::getenv("KORVANTIS_HOME")) + "/fixed.json";
    ASSERT_TRUE(saveNetwork(crossingMap(), file, nullptr));
    EXPECT_EQ(2, korvantis({"--fix", file, "--code", "join"}).code);
    EXPECT_FALSE(std::filesystem::exists("--code"));
}
