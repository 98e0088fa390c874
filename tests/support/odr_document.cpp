#include "support/odr_document.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "support/geometry_checks.h"

OdrDocument::OdrDocument(const Network& map) {
    const GeoCache cache = builtFrom(map);
    const std::string path = testing::TempDir() + "/" + testing::UnitTest::GetInstance()->current_test_info()->name() + ".xodr";
    std::string error;
    EXPECT_TRUE(exportOpenDrive(map, cache, path, &error, &stats)) << error;
    EXPECT_TRUE(xml.load_file(path.c_str()));
    std::filesystem::remove(path);
}

std::vector<pugi::xml_node> OdrDocument::all(const std::string& path) const {
    std::vector<pugi::xml_node> nodes;
    for (const pugi::xpath_node& node : xml.select_nodes(path.c_str())) nodes.push_back(node.node());
    return nodes;
}

std::vector<std::string> OdrDocument::values(const std::string& path) const {
    std::vector<std::string> found;
    for (const pugi::xpath_node& node : xml.select_nodes(path.c_str())) found.push_back(node.attribute().value());
    return found;
}
