#include "formats/terrain/wkt.h"

#include <algorithm>
#include <cctype>
#include <charconv>

// By hand: regular expressions of the standard library overflow the stack on long numbers.

namespace {

// A number at the start of `text`, which moves on past it. False when there is none or it is no code.
bool takeNumber(std::string_view& text, int& number) {
    const auto [end, code] = std::from_chars(text.data(), text.data() + text.size(), number);
    if (code != std::errc() || number < 0) return false;
    text.remove_prefix(size_t(end - text.data()));
    return true;
}

bool take(std::string_view& text, std::string_view start) {
    if (!text.starts_with(start)) return false;
    text.remove_prefix(start.size());
    return true;
}

}  // namespace

int epsgOfWkt(std::string_view text) {
    constexpr std::string_view kAuthority = "AUTHORITY[\"EPSG\",";
    // The last code is that of the whole system. Heights may follow with a system of their own.
    text = text.substr(0, text.find("VERT_CS["));
    int epsg = 0;
    for (size_t at = text.find(kAuthority); at != text.npos; at = text.find(kAuthority)) {
        text.remove_prefix(at + kAuthority.size());
        take(text, "\"");
        int code = 0;
        if (!takeNumber(text, code)) continue;
        take(text, "\"");
        if (take(text, "]")) epsg = code;
    }
    return epsg;
}

int epsgOfUtmName(std::string_view text) {
    constexpr std::string_view kName = "utm zone ";
    constexpr int kNorth = 32600, kSouth = 32700;
    const auto same = [](char found, char wanted) {
        return std::tolower(uint8_t(found)) == wanted || (wanted == ' ' && found == '_');
    };
    for (;;) {
        const auto at = std::search(text.begin(), text.end(), kName.begin(), kName.end(), same);
        if (at == text.end()) return 0;
        text.remove_prefix(size_t(at - text.begin()) + kName.size());
        int zone = 0;
        if (!takeNumber(text, zone) || text.empty()) continue;
        const int side = std::tolower(uint8_t(text.front()));
        if ((side == 'n' || side == 's') && zone <= 60) return (side == 's' ? kSouth : kNorth) + zone;
    }
}
