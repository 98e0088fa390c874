#pragma once
// Copies and renames maps and projects on the disk. The system's reason comes back in `error`.

#include <string>

struct StartItem;

// "Town copy" beside "Town", or in the folder `into`. Never overwrites anything.
bool duplicateItem(const StartItem& item, std::string& error, const std::string& into = "", std::string* made = nullptr);

std::string renamedPath(const std::string& path, bool project, const std::string& name);
// Copies the map beside the project's other maps. The map file itself goes to the Trash, so that there is only one; when it
// cannot, `error` says so though the map is in the project. A sample stays where it is.
bool moveIntoProject(const std::string& map, const std::string& project, bool sample, std::string& error);
bool renameItem(const std::string& path, const std::string& target, bool project, std::string& error);
