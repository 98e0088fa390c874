#pragma once
// Copies and renames maps and projects on the disk. The system's reason comes back in `error`.

#include <string>

struct StartItem;

// "Town copy" beside "Town". Never overwrites anything.
bool duplicateItem(const StartItem& item, std::string& error);

std::string renamedPath(const std::string& path, bool project, const std::string& name);
bool renameItem(const std::string& path, const std::string& target, bool project, std::string& error);
