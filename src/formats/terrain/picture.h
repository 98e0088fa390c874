#pragma once
// Pictures through stb_image, kept clear of what it does wrong with some of them.

#include <cstdint>
#include <string>
#include <vector>

// To be called before anything is decoded. Returns why a picture must not be, or "".
std::string preparePicture(std::vector<uint8_t>& bytes);

// Its grey values, 0 to 65535. False when it cannot be decoded: `stbi_failure_reason` says why.
bool decodeGrey(const std::vector<uint8_t>& prepared, int& width, int& height, std::vector<uint16_t>& grey);
