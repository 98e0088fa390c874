#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

std::string b64encode(const uint8_t* data, size_t length);
std::vector<uint8_t> b64decode(const std::string& text);  // skips whatever is no base64 character
