// No test ever reads or writes the folders of the person who runs it.

#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>

namespace {

class OwnUserFolders : public testing::Environment {
    std::string home_ = testing::TempDir() + "korvantis-tests-" + std::to_string(getpid());

    void SetUp() override { setenv("KORVANTIS_HOME", home_.c_str(), 1); }
    void TearDown() override { std::filesystem::remove_all(home_); }
};

[[maybe_unused]] testing::Environment* const gFolders = testing::AddGlobalTestEnvironment(new OwnUserFolders);

}  // namespace
