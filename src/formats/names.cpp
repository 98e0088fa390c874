#include "formats/names.h"

#include <algorithm>
#include <filesystem>

std::string plainName(std::string name) {
    const auto isPlain = [](char c) {
        return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '-' || c == '_';
    };
    std::replace_if(
        name.begin(), name.end(), [&](char c) { return !isPlain(c); }, '_');
    return name;
}

std::string UniqueNames::take(const std::string& name, const std::string& ending) {
    std::string unique = name + ending;
    for (int n = 2; !taken_.insert(unique).second; ++n) unique = name + "_" + std::to_string(n) + ending;
    return unique;
}

std::string stemOf(const std::string& path) { return std::filesystem::path(path).stem().string(); }
