#pragma once
// A project's folder and its "project.json", as far as one can tell without reading the maps.

#include <string>

inline constexpr char kProjectFile[] = "project.json";

// Other programs keep files of that name, too, and so may a map.
bool isProjectFolder(const std::string& folder);

std::string projectName(const std::string& folder);                       // the folder's own where the file has none
void setProjectName(const std::string& folder, const std::string& name);  // a file that cannot be changed keeps the old one

// No map may be called so, or its folder would look like a project.
inline constexpr const char* kProjectStem = "project";
inline constexpr const char* kProjectNameRefused = "A map can't be called \"project\": that name is kept for projects.";
