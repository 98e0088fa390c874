#pragma once
// Copies and renames maps and projects on the disk. The system's reason comes back in `error`.

#include <string>

struct StartItem;

// "Town copy" beside "Town". Never overwrites anything.
bool duplicateItem(const StartItem& item, std::string& error);

std::string renamedPath(const std::string& path, bool project, const std::string& name);
// Copies the map beside the project's other maps. The map file itself goes to the Trash, so that there is only one; when it
// stays, `error` says so though the map is in the project.
bool moveIntoProject(const std::string& map, const std::string& project, std::string& error);
bool renameItem(const std::string& path, const std::string& target, bool project, std::string& error);
