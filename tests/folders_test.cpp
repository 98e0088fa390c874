// The folders of the source tree include each other only downwards.

#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <string>
#include <vector>

#include "support/source_file.h"

namespace {

struct Folder {
    std::string name;
    std::vector<std::string> mayInclude;  // "*" = every folder further up in the table
};

// From the ground up.
const std::vector<Folder> kHouse = {
    {"services", {}},
    {"ui", {"services"}},
    {"model", {}},
    {"document", {"model", "services"}},
    {"geometry", {"model"}},
    {"topology", {"model", "geometry"}},
    {"scenario", {"model", "geometry", "topology"}},
    {"drive", {"model", "geometry", "topology", "scenario"}},
    {"render", {"model", "geometry", "services"}},
    {"formats", {"*"}},
    {"validate", {"*"}},
    {"project", {"*"}},
    {"startmenu", {"*"}},
    {"editor", {"*"}},
    {"cli", {"*"}},
    {"selftest", {"*"}},
    {"app", {"*"}},
};

size_t floorOf(const std::string& folder) { return size_t(std::ranges::find(kHouse, folder, &Folder::name) - kHouse.begin()); }

bool allowed(const std::string& from, const std::string& to) {
    const size_t floor = floorOf(from);
    if (from == to) return floor < kHouse.size();
    if (floor == kHouse.size() || floorOf(to) >= floor) return false;
    const std::vector<std::string>& list = kHouse[floor].mayInclude;
    return std::ranges::count(list, "*") || std::ranges::count(list, to);
}

}  // namespace

TEST(Folders, IncludeOnlyWhatStandsBelowThem) {
    const std::filesystem::path top = sourceFile("src");
    const std::string start = "#include \"";
    int seen = 0;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(top)) {
        if (!entry.is_regular_file()) continue;
        const std::string file = entry.path().lexically_relative(top).string();
        std::ifstream in(entry.path());
        std::string line;
        for (int number = 1; std::getline(in, line); ++number) {
            if (!line.starts_with(start)) continue;
            ++seen;
            const std::string path = line.substr(start.size(), line.rfind('"') - start.size());
            EXPECT_TRUE(allowed(file.substr(0, file.find('/')), path.substr(0, path.find('/'))))
                << "src/" << file << ":" << number << ": " << line;
        }
    }
    EXPECT_GT(seen, 1000);
}
