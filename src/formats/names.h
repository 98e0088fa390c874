#pragma once
// Names that other programs accept.

#include <string>
#include <unordered_set>
#include <vector>

// Every byte that is no ASCII letter, digit, "-" or "_" becomes "_".
std::string plainName(std::string name);

// Hands out each name once: a second "road" becomes "road_2".
class UniqueNames {
public:
    std::string take(const std::string& name, const std::string& ending = "");

private:
    std::unordered_set<std::string> taken_;
};

// The file name of a path, without its last ending.
std::string stemOf(const std::string& path);
