#pragma once
// Whole files at once.

#include <string>

bool readFile(const std::string& path, std::string& text);

// Writes beside the old file and renames over it, so that a reader or a crash never meets half a file.
// A file that changes many times a second need not be `durable`: a power cut may then bring back the text before.
bool replaceFile(const std::string& path, const std::string& text, std::string* error = nullptr, bool durable = true);

// `base`, or the first of "base 2", "base 3" ... that nothing in the folder is called with that extension.
std::string uniqueName(const std::string& folder, const std::string& base, const std::string& extension);

std::string lowerExtension(const std::string& path);  // ".tif" of "Scan.TIF"
