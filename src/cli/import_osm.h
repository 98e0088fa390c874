#pragma once

#include <string>

// korvantis --import-osm <in.osm> <out.json>: reads its arguments from argv[2] on. Returns the exit code: 0 done, 1 failed,
// 2 usage.
int importOsmCommand(int argc, char** argv, const std::string& root);
