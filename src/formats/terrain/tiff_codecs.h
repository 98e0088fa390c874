#pragma once
// How the blocks of TIFF files are packed. Each decoder stops when `out`, which the caller has filled with zeros, is full; what
// the data does not reach stays 0.

#include <cstdint>
#include <span>

bool lzwDecode(std::span<const uint8_t> data, std::span<uint8_t> out);
bool deflateDecode(std::span<const uint8_t> data, std::span<uint8_t> out);
void packBitsDecode(std::span<const uint8_t> data, std::span<uint8_t> out);

// What encoders do to a row of samples so that it packs better, taken back. Samples are `bytes` long, in the machine's order.
void undoDifferences(std::span<uint8_t> row, int samplesPerPixel, int bytes);
void undoFloatPlanes(std::span<uint8_t> row, int samplesPerPixel, int bytes);
