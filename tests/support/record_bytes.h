#pragma once
// Map records as bytes, every field that is saved: equal bytes mean that nothing has changed.

#include <string>

#include "model/network.h"

std::string bytesOf(const Node& node);
std::string bytesOf(const Road& road);
std::string bytesOf(const Decal& decal);
std::string bytesOf(const Sign& sign);
std::string bytesOf(const Prop& prop);
std::string bytesOf(const Pier& pier);
std::string bytesOf(const Tunnel& tunnel);
std::string bytesOf(const Barrier& barrier);
std::string bytesOf(const Area& area);
