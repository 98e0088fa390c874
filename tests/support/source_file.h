#pragma once

#include <string>

// A file or folder of the source tree, by its path there.
std::string sourceFile(const std::string& path);
