#pragma once
// Commands that look at the map as a whole. Each returns the program's exit code.

#include <nlohmann/json_fwd.hpp>

struct MapCall;

int printJson(const nlohmann::json& value);  // returns 0, for commands that can't fail

int presetsCommand();
int infoCommand(const MapCall& call);
