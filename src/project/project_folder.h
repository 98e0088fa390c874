#pragma once
// Telling projects from other folders. Other programs keep files called "project.json", too, and so may a map.

#include <string>

bool isProjectFolder(const std::string& folder);

// No map may be called so, or its folder would look like a project.
inline constexpr const char* kProjectStem = "project";
inline constexpr const char* kProjectNameRefused = "A map can't be called \"project\": that name is kept for projects.";
