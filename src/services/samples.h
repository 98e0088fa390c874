#pragma once
// The maps that ship with the program: there to be opened and copied, never to be changed.

#include <string>

bool isSample(const std::string& root, const std::string& path);  // `root` is the installation
