#include "document/base64.h"

#include <algorithm>
#include <array>
#include <string_view>

namespace {

constexpr std::string_view kAlphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

constexpr std::array<int8_t, 256> kSextets = [] {
    std::array<int8_t, 256> sextets{};
    sextets.fill(-1);
    for (size_t i = 0; i < kAlphabet.size(); ++i) sextets[uint8_t(kAlphabet[i])] = int8_t(i);
    return sextets;
}();

}  // namespace

std::string b64encode(const uint8_t* data, size_t length) {
    std::string text;
    text.reserve((length + 2) / 3 * 4);
    for (size_t i = 0; i < length; i += 3) {
        const size_t bytes = std::min<size_t>(length - i, 3);
        uint32_t group = data[i] << 16;
        if (bytes > 1) group |= data[i + 1] << 8;
        if (bytes > 2) group |= data[i + 2];
        for (size_t k = 0; k < 4; ++k) text += k <= bytes ? kAlphabet[group >> (18 - 6 * k) & 63] : '=';
    }
    return text;
}

std::vector<uint8_t> b64decode(const std::string& text) {
    std::vector<uint8_t> data;
    data.reserve(text.size() / 4 * 3 + 3);
    uint32_t pending = 0;
    int bits = 0;
    for (const char c : text) {
        const int sextet = kSextets[uint8_t(c)];
        if (sextet < 0) continue;
        pending = pending << 6 | uint32_t(sextet);
        bits += 6;
        if (bits < 8) continue;
        bits -= 8;
        data.push_back(uint8_t(pending >> bits));
    }
    return data;
}
