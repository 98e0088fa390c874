#include "services/text.h"

#include <algorithm>

std::string shortLine(std::string text, size_t mostBytes) {
    const std::string ellipsis = "...";
    if (text.size() > mostBytes) {
        size_t end = mostBytes - std::min(mostBytes, ellipsis.size());
        while (end > 0 && (text[end] & 0xC0) == 0x80) --end;
        text = text.substr(0, end) + ellipsis;
    }
    std::replace_if(
        text.begin(), text.end(), [](char c) { return c == '\n' || c == '\r'; }, ' ');
    return text;
}
