#pragma once
// Two elements under one id: only the first would be found. Private to this folder.

#include "document/map_file.h"

// Gives each its own. The first one keeps what it had, and what refers to the others goes with them as far as the file tells.
DuplicateIds separateDuplicateIds(Network& map);
