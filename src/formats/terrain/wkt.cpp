#include "formats/terrain/wkt.h"

#include <algorithm>
#include <cctype>
#include <charconv>
#include <cmath>
#include <initializer_list>

#include "geometry/projection.h"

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

// Of the first edition of WKT, and of the second.
constexpr std::string_view kProjected[] = {"PROJCS[", "PROJCRS["}, kGeographic[] = {"GEOGCS[", "GEOGCRS["};

// Goes on behind the first of the keywords that is there.
bool enter(std::string_view& text, const std::string_view (&keywords)[2]) {
    for (const std::string_view keyword : keywords)
        if (const size_t found = text.find(keyword); found != text.npos) {
            text.remove_prefix(found + keyword.size());
            return true;
        }
    return false;
}

// The number behind the name in `keyword["name",number`. NaN when it isn't there.
double numberIn(std::string_view text, std::string_view keyword) {
    const size_t found = text.find(keyword), name = text.find('"', found);
    const size_t comma = name == text.npos ? name : text.find(',', text.find('"', name + 1));
    if (found == text.npos || comma == text.npos) return NAN;
    text.remove_prefix(std::min(text.find_first_not_of(", \t\r\n", comma), text.size()));
    double number = NAN;
    std::from_chars(text.data(), text.data() + text.size(), number);
    return number;
}

// Zones of one name are drawn on many ellipsoids, and lie hundreds of metres apart.
bool onOtherEllipsoid(std::string_view text) {
    for (const char* keyword : {"SPHEROID[", "ELLIPSOID["})
        if (const double axis = numberIn(text, keyword); !std::isnan(axis)) return axis != kWgs84Axis;
    return false;
}

// Moves on to the first of the keywords that belongs to the coordinate system entered, not to one of its parts: these have codes
// and units, too.
bool findOwn(std::string_view& text, std::initializer_list<std::string_view> keywords) {
    bool quoted = false;
    for (int depth = 1; depth > 0 && !text.empty(); text.remove_prefix(1)) {
        const auto here = [&](std::string_view keyword) { return text.starts_with(keyword); };
        if (!quoted && depth == 1 && std::ranges::any_of(keywords, here)) return true;
        const char c = text.front();
        if (c == '"') quoted = !quoted;
        if (!quoted) depth += (c == '[') - (c == ']');
    }
    return false;
}

}  // namespace

int epsgOfWkt(std::string_view text) {
    constexpr std::string_view kFirst = "AUTHORITY[\"EPSG\",", kSecond = "ID[\"EPSG\",";
    if (!enter(text, kProjected) && !enter(text, kGeographic)) return 0;
    if (!findOwn(text, {kFirst, kSecond})) return 0;
    if (!take(text, kFirst)) take(text, kSecond);
    take(text, "\"");
    int code = 0;
    return takeNumber(text, code) && (take(text, "\"]") || take(text, "]")) ? code : 0;
}

// The second edition has the unit in the axes, or behind them.
double planeUnitOfWkt(std::string_view text) {
    if (!enter(text, kProjected) || !findOwn(text, {"UNIT[", "LENGTHUNIT[", "AXIS["})) return 0;
    const double unit = numberIn(text, "UNIT[");
    return unit > 0 ? unit : 0;
}

double heightUnitOfWkt(std::string_view text) {
    for (const char* keyword : {"VERT_CS[", "VERTCS[", "VERTCRS["})
        if (const size_t found = text.find(keyword); found != text.npos) {
            const double unit = numberIn(text.substr(found), "UNIT[");
            if (unit > 0) return unit;
        }
    return 0;
}

int epsgOfUtmName(std::string_view text) {
    if (onOtherEllipsoid(text)) return 0;
    constexpr std::string_view kName = "utm zone ";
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
        if ((side == 'n' || side == 's') && zone <= kUtmZones) return epsgOfUtm(zone, side == 's');
    }
}

int epsgOfDescription(std::string_view text) {
    if (const int code = epsgOfWkt(text)) return code;
    if (const int code = epsgOfUtmName(text)) return code;
    // Some programs write no codes at all.
    if (onOtherEllipsoid(text)) return 0;
    if (enter(text, kProjected)) return text.starts_with("\"WGS_1984_Web_Mercator") ? kWebMercatorEpsg : 0;
    return enter(text, kGeographic) ? kDegreesEpsg : 0;
}
