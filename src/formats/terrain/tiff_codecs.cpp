#include "formats/terrain/tiff_codecs.h"

#include <zlib.h>

#include <algorithm>
#include <bit>
#include <cstring>
#include <vector>

namespace {

template <class T>
void addUp(std::span<uint8_t> row, size_t samplesPerPixel) {
    const size_t count = row.size() / sizeof(T);
    const auto at = [&](size_t i) { return row.data() + i * sizeof(T); };
    for (size_t i = samplesPerPixel; i < count; ++i) {
        T before, value;
        std::memcpy(&before, at(i - samplesPerPixel), sizeof(T));
        std::memcpy(&value, at(i), sizeof(T));
        value = T(value + before);
        std::memcpy(at(i), &value, sizeof(T));
    }
}

}  // namespace

// Every string in the table is one that was written before, followed by the first letter of the next: so the table only keeps
// where it stands in the output.
bool lzwDecode(std::span<const uint8_t> data, std::span<uint8_t> out) {
    constexpr unsigned kClear = 256, kEnd = 257, kFirstFree = 258, kMostCodes = 4096;
    constexpr int kShortestCode = 9, kLongestCode = 12;
    struct Piece {
        size_t at, length;
    };
    std::vector<Piece> table(kMostCodes);
    unsigned known = kFirstFree;
    int width = kShortestCode;
    Piece previous{0, 0};
    size_t written = 0;

    const size_t bits = data.size() * 8;
    for (size_t bit = 0; bit + width <= bits && written < out.size();) {
        uint32_t window = 0;
        for (size_t i = 0; i < 3; ++i) window = window << 8 | (bit / 8 + i < data.size() ? data[bit / 8 + i] : 0);
        const unsigned code = window >> (24 - bit % 8 - width) & ((1u << width) - 1);
        bit += width;
        if (code == kEnd) break;
        if (code == kClear) {
            known = kFirstFree;
            width = kShortestCode;
            previous = {0, 0};
            continue;
        }

        Piece piece{written, 1};
        if (code < kClear) {
            out[written] = uint8_t(code);
        } else {
            if (code > known || (code == known && !previous.length)) return false;
            const Piece from = code < known ? table[code] : Piece{previous.at, previous.length + 1};
            piece.length = std::min(from.length, out.size() - written);
            // Byte by byte: the string may reach into what is being written.
            for (size_t i = 0; i < piece.length; ++i) out[written + i] = out[from.at + i];
        }
        written += piece.length;
        if (previous.length && known < kMostCodes) table[known++] = {previous.at, previous.length + 1};
        previous = piece;
        if (width < kLongestCode && known + 1 >= 1u << width) ++width;
    }
    return true;
}

bool deflateDecode(std::span<const uint8_t> data, std::span<uint8_t> out) {
    z_stream stream{};
    if (inflateInit(&stream) != Z_OK) return false;
    stream.next_in = const_cast<uint8_t*>(data.data());
    stream.next_out = out.data();
    int result = Z_OK;
    for (size_t read = 0, written = 0; result == Z_OK && written < out.size();) {  // zlib counts in 32 bits
        constexpr size_t kMostAtOnce = 1 << 30;
        stream.avail_in = uInt(std::min(data.size() - read, kMostAtOnce));
        stream.avail_out = uInt(std::min(out.size() - written, kMostAtOnce));
        result = inflate(&stream, Z_NO_FLUSH);
        read = size_t(stream.next_in - data.data());
        written = size_t(stream.next_out - out.data());
    }
    const bool full = stream.next_out == out.data() + out.size();
    inflateEnd(&stream);
    return full || result == Z_STREAM_END;
}

void packBitsDecode(std::span<const uint8_t> data, std::span<uint8_t> out) {
    for (size_t read = 0, written = 0; read < data.size() && written < out.size();) {
        const int header = int8_t(data[read++]);
        const size_t room = out.size() - written;
        if (header >= 0) {
            const size_t count = std::min({size_t(header) + 1, data.size() - read, room});
            std::copy_n(data.begin() + read, count, out.begin() + written);
            read += count;
            written += count;
        } else if (header != -128 && read < data.size()) {
            const size_t count = std::min(size_t(1 - header), room);
            std::fill_n(out.begin() + written, count, data[read++]);
            written += count;
        }
    }
}

void undoDifferences(std::span<uint8_t> row, int samplesPerPixel, int bytes) {
    switch (bytes) {
        case 1:
            return addUp<uint8_t>(row, samplesPerPixel);
        case 2:
            return addUp<uint16_t>(row, samplesPerPixel);
        case 4:
            return addUp<uint32_t>(row, samplesPerPixel);
        case 8:
            return addUp<uint64_t>(row, samplesPerPixel);
    }
}

// The row holds the highest byte of every sample, then the next one of every sample, and so on.
void undoFloatPlanes(std::span<uint8_t> row, int samplesPerPixel, int bytes) {
    addUp<uint8_t>(row, samplesPerPixel);
    const std::vector<uint8_t> planes(row.begin(), row.end());
    const size_t count = row.size() / bytes;
    for (int plane = 0; plane < bytes; ++plane) {
        const int place = std::endian::native == std::endian::little ? bytes - 1 - plane : plane;
        for (size_t i = 0; i < count; ++i) row[i * bytes + place] = planes[plane * count + i];
    }
}
