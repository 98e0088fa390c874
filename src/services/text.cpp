#include "services/text.h"

#include <algorithm>

namespace {

// As many whole letters as fit.
std::string beginning(const std::string& text, size_t mostBytes) {
    if (text.size() <= mostBytes) return text;
    while (mostBytes > 0 && (text[mostBytes] & 0xC0) == 0x80) --mostBytes;
    return text.substr(0, mostBytes);
}

}  // namespace

std::string shortLine(std::string text, size_t mostBytes) {
    const std::string ellipsis = "...";
    if (text.size() > mostBytes) text = beginning(text, mostBytes - std::min(mostBytes, ellipsis.size())) + ellipsis;
    std::replace_if(
        text.begin(), text.end(), [](char c) { return c == '\n' || c == '\r'; }, ' ');
    return text;
}

std::string shortFileName(const std::string& name) { return beginning(name, kLongestFileName); }

std::string parseProblem(const std::string& document, const std::string& failure) {
    const std::string mark = "<<<<<<< ";
    const bool unmerged = document.starts_with(mark) || document.find('\n' + mark) != document.npos;
    return unmerged ? "a merge left two versions of it in the file: choose one of them first" : failure;
}
