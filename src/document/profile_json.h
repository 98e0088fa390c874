#pragma once

#include <string>

#include "model/profile.h"

// A cross-section as one line of JSON, in the form of the map file. Two profiles are the same when their texts are.
std::string profileToString(const Profile& profile);
