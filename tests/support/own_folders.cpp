// No test reads or writes the folders of the person who runs it, nor the temporary files of another test beside it; and none
// shows speeds in the unit of a country that an earlier one looked at.

#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>

#include "editor/shown_speed.h"

namespace {

class OwnFolders : public testing::Environment {
    std::string folder_ = testing::TempDir() + "korvantis-tests-" + std::to_string(getpid());

    void SetUp() override {
        std::filesystem::create_directories(folder_ + "/tmp");
        setenv("KORVANTIS_HOME", folder_.c_str(), 1);
        setenv("TMPDIR", (folder_ + "/tmp").c_str(), 1);
    }
    void TearDown() override { std::filesystem::remove_all(folder_); }
};

[[maybe_unused]] testing::Environment* const gFolders = testing::AddGlobalTestEnvironment(new OwnFolders);

class NoCountry : public testing::EmptyTestEventListener {
    void OnTestStart(const testing::TestInfo&) override { setShownCountry(""); }
};

[[maybe_unused]] const bool gNoCountry = [] {
    testing::UnitTest::GetInstance()->listeners().Append(new NoCountry);
    return true;
}();

}  // namespace
