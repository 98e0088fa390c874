#pragma once
// Whole files at once.

#include <string>

bool readFile(const std::string& path, std::string& text);

// Writes beside the old file and renames over it, so that a reader or a crash never meets half a file.
bool replaceFile(const std::string& path, const std::string& text, std::string* error = nullptr);
