#pragma once
// Numbers as they stand in binary files.

#include <algorithm>
#include <bit>
#include <cstdint>
#include <cstring>

enum class ByteOrder { Little, Big };

// The caller has checked that `sizeof(T)` bytes are there.
template <class T>
T numberAt(const uint8_t* at, ByteOrder order = ByteOrder::Little) {
    uint8_t bytes[sizeof(T)];
    std::memcpy(bytes, at, sizeof(T));
    if ((order == ByteOrder::Little) != (std::endian::native == std::endian::little)) std::reverse(bytes, bytes + sizeof(T));
    T value;
    std::memcpy(&value, bytes, sizeof(T));
    return value;
}
